import { mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

const longestUseMs = 60 * 60_000;

let parent: string | undefined;

/** Has all later temporary directories created in `directory`, which the next start removes after a crash. */
export function setTemporaryParent(directory: string): void {
  parent = directory;
}

/** Creates a new private directory, which the caller removes. */
export function createTemporaryDirectory(prefix: string): Promise<string> {
  return mkdtemp(path.join(parent ?? tmpdir(), prefix));
}

/** Runs `work` with a new private directory, which is removed whatever the outcome. */
export async function withTemporaryDirectory<Result>(
  prefix: string,
  work: (directory: string) => Promise<Result>,
): Promise<Result> {
  const directory = await createTemporaryDirectory(prefix);
  try {
    return await work(directory);
  } finally {
    await rm(directory, { recursive: true, force: true, maxRetries: 3 });
  }
}

/** Removes the temporary entries of `directory` whose owner has ended without cleaning up. Newer ones may be in use. */
export async function removeAbandoned(directory: string, prefix: string): Promise<void> {
  for (const name of await readdir(directory)) {
    if (!name.startsWith(prefix)) continue;
    const entry = path.join(directory, name);
    const { mtimeMs } = await stat(entry);
    if (Date.now() - mtimeMs < longestUseMs) continue;
    await rm(entry, { recursive: true, force: true, maxRetries: 3 });
  }
}
