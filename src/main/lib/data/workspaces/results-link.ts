import { lstat, mkdir, readlink, rm, symlink } from 'node:fs/promises';
import path from 'node:path';

/** The name under which users find the results of their tasks among their documents, in every language. */
const linkName = 'NuvikWork';

/**
 * Links the folder with an identity's results from the user's documents, where people look for them. Anything else of
 * that name stays as it is.
 */
export async function linkResults(documents: string, results: string): Promise<void> {
  const link = path.join(documents, linkName);
  const isThere = await lstat(link).catch(() => undefined);
  if (isThere) {
    const target = path.resolve(documents, await readlink(link).catch(() => ''));
    const isOfOtherIdentity = target !== results && twoAbove(target) === twoAbove(results);
    if (!isOfOtherIdentity) return;
    await rm(link);
  }
  await mkdir(documents, { recursive: true });
  // On Windows, only a junction needs no special right.
  await symlink(results, link, 'junction');
}

function twoAbove(folder: string): string {
  return path.dirname(path.dirname(folder));
}
