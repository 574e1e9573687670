import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import { writeFileAtomic } from '#main/lib/system/atomic-file.ts';
import { errorCode } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';

const storedCatalog = z.object({
  schemaVersion: z.literal(1),
  fetchedAt: z.iso.datetime(),
  /** As the server sent it, so that a newer version of the application finds in it what it knows. */
  response: z.unknown(),
});

export type StoredCatalog = z.output<typeof storedCatalog>;

/** The last catalogue from the server; undefined when there is none that could be used. */
export async function readStoredCatalog(file: string): Promise<StoredCatalog | undefined> {
  try {
    return storedCatalog.safeParse(parseJson(await readFile(file, 'utf8'))).data;
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

export async function writeStoredCatalog(file: string, catalog: StoredCatalog): Promise<void> {
  await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
  await writeFileAtomic(file, JSON.stringify(catalog));
}
