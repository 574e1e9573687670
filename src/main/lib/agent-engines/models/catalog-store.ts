import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { parseEnvelope } from './catalog-scope.ts';
import { createModelCatalogSnapshot, type ModelCatalogSnapshot } from './catalog-snapshot.ts';

/** Returns the stored snapshot, or undefined if the file is missing or invalid. */
export async function readStoredCatalog(file: string): Promise<ModelCatalogSnapshot | undefined> {
  const text = await readFile(file, 'utf8').catch((error: unknown) => {
    if (errorCode(error) !== 'ENOENT') throw error;
  });
  const envelope = text ? parseEnvelope(parseJson(text)) : undefined;
  if (!envelope) return undefined;
  const { scope, fetchedAt, confirmedAt, catalogVersion, rawSceneMap } = envelope;
  const { utilityRoutes: rawUtilityRoutes = [], subtaskModelKeys = {} } = envelope;
  return createModelCatalogSnapshot({
    normalized: { catalogVersion, rawSceneMap, rawUtilityRoutes, subtaskModelKeys, issues: [] },
    scope,
    fetchedAt,
    confirmedAt,
    source: 'last-known-good',
    stale: false,
  });
}

/** Stores the snapshot's envelope, unless `assertCurrent` throws. */
export async function writeStoredCatalog(
  file: string,
  snapshot: ModelCatalogSnapshot,
  assertCurrent: () => void,
): Promise<void> {
  const envelope = parseEnvelope({ ...snapshot, utilityRoutes: snapshot.rawUtilityRoutes });
  if (!envelope) throw new Error('Invalid model catalog envelope');
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  assertCurrent();
  await writeFileAtomic(file, JSON.stringify(envelope));
}
