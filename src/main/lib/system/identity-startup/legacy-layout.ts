import path from 'node:path';
import * as z from 'zod';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFileSync } from '../claim-files/bounded-read.ts';
import { IdentityClaimError } from '../claim-files/identity-claim-error.ts';
import { assertClaimRegularFile } from '../claim-files/regular-file.ts';

const selectionSchema = () =>
  z.strictObject({
    version: z.literal(1),
    kind: z.enum(['legacy', 'identity', 'empty']),
    database: z.string(),
  });

/**
 * Returns whether the device started with the first release that had identities and had no older data to claim.
 * Its identity directories then stay in that release's layout.
 */
export function hasLegacyFreshIdentitySource(userData: string): boolean {
  const claimDirectory = path.join(userData, 'identity-claim', 'v1');
  const selectionFile = path.join(claimDirectory, 'source-selection.json');
  if (!assertClaimRegularFile(selectionFile, true)) return false;
  const { path: database, markerPath } = PathManager.identityDatabase(userData);
  const signs = [database, markerPath, path.join(claimDirectory, 'bootstrap.json')];
  if (!signs.some((file) => assertClaimRegularFile(file, true))) return false;
  const selection = selectionSchema().parse(
    JSON.parse(readBoundedFileSync(selectionFile).toString()),
  );
  if (selection.kind !== 'empty') return false;
  if (path.resolve(selection.database) !== path.join(claimDirectory, 'empty-source.sqlite')) {
    throw new IdentityClaimError('CLAIM_SOURCE_SELECTION_CHANGED');
  }
  return true;
}
