import { readdir } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { isSafeVadavorId } from '#main/lib/embedded/workbenches/packages/paths.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFile } from '#main/lib/system/claim-files/bounded-read.ts';
import { errorCode } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { IdentityClaim, OpenClaimComponent } from '../component.ts';
import { openOptionalFolders } from '../folders/claimed-folder.ts';

const manifestSchema = z.object({ id: z.string(), name: z.string(), version: z.string() });

const sharedDirectory = (sdkRoot: string): string =>
  PathManager.sharedSdkResourceDirectory(sdkRoot, 'rovodize');

/** Copies the installed workbenches. */
export const openComponentKits: OpenClaimComponent = async (claim) => {
  const source = sharedDirectory(claim.source.roots.sdkRoot);
  const target = claim.directory('rovodize');
  const kits = await listComponentKits(claim);
  return openOptionalFolders(
    claim,
    'settings',
    kits.map((id) => ({
      sourceKey: `rovodize/${id}`,
      source: path.join(source, id),
      target: path.join(target, id),
    })),
  );
};

/** Returns the ids of the valid workbenches that all accounts shared. */
export async function listComponentKits({
  source,
  assertCurrent,
}: Pick<IdentityClaim, 'source' | 'assertCurrent'>): Promise<string[]> {
  const directory = sharedDirectory(source.roots.sdkRoot);
  const kits: string[] = [];
  for (const name of (await listNames(directory)).filter(isSafeVadavorId).toSorted()) {
    assertCurrent();
    const { data } = manifestSchema.safeParse(
      await readManifest(path.join(directory, name, 'manifest.json'), assertCurrent),
    );
    if (data?.id === name) kits.push(name);
  }
  return kits;
}

/** Returns the workbenches that were switched off. Earlier versions kept a switch for each, under one of two names. */
export function listDisabledKits(
  switches: { vadavorEnabledMap?: unknown; toolkitEnabledMap?: unknown },
  installed: readonly string[],
): string[] {
  const { vadavorEnabledMap: newer, toolkitEnabledMap: older } = switches;
  const map = isRecord(newer) ? newer : isRecord(older) ? older : {};
  return installed.filter((id) => map[id] === false);
}

async function listNames(directory: string): Promise<string[]> {
  try {
    return await readdir(directory);
  } catch (error) {
    if (['ENOENT', 'ENOTDIR'].includes(errorCode(error) ?? '')) return [];
    throw error;
  }
}

async function readManifest(file: string, assertCurrent: () => void): Promise<unknown> {
  try {
    return parseJson((await readBoundedFile(file, undefined, assertCurrent)).toString('utf8'));
  } catch (error) {
    assertCurrent();
    // Something that cannot be read is no workbench either.
    if (errorCode(error) !== undefined) return undefined;
    throw error;
  }
}
