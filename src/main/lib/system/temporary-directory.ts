import { accessSync, constants } from 'node:fs';
import { mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

const longestUseMs = 60 * 60_000;

let parent: string | undefined;

/** Has this process and its children use the usual directory if they cannot write to the one that `TMPDIR` names. */
export function ensureTemporaryDirectory(): void {
  try {
    accessSync(tmpdir(), constants.W_OK | constants.X_OK);
  } catch {
    // After "su", it can be that of another user.
    process.env.TMPDIR = '/tmp';
  }
}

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
