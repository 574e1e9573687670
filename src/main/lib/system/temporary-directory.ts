import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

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
