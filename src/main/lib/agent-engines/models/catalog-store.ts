import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import { type ModelCatalogEnvelope, parseEnvelope } from './catalog-scope.ts';

/** The last catalogue from the server; undefined when there is none that could be used. */
export async function readStoredCatalog(file: string): Promise<ModelCatalogEnvelope | undefined> {
  try {
    return parseEnvelope(parseJson(await readFile(file, 'utf8')));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export async function writeStoredCatalog(
  file: string,
  envelope: ModelCatalogEnvelope,
): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFileAtomic(file, JSON.stringify(envelope));
}
