import { existsSync } from 'node:fs';
import { rmdir } from 'node:fs/promises';
import path from 'node:path';

/** Creates the folders of a managed workspace. After a failure it leaves none of those that it created. */
export async function prepareWorkspace(
  directory: string,
  includeOutputs: boolean,
  createDirectory: (directory: string) => Promise<unknown>,
): Promise<{ paths: { path: string; existed: boolean }[] }> {
  const names = includeOutputs ? ['uploads', 'outputs'] : ['uploads'];
  const folders = names.map((name) => path.join(directory, name));
  const paths = [directory, ...folders].map((at) => ({ path: at, existed: existsSync(at) }));
  const results = await Promise.allSettled(folders.map(async (folder) => createDirectory(folder)));
  const failure = results.find((result) => result.status === 'rejected');
  if (!failure) return { paths };
  for (const created of paths.filter(({ existed }) => !existed).reverse()) {
    // A folder that somebody has filled meanwhile stays.
    await rmdir(created.path).catch(() => {});
  }
  throw failure.reason;
}
