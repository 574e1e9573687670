import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { findRepositories, isGitName, isRepository } from './find-repositories.ts';

/** Returns the policy with everything read-only that the user's Git runs or takes settings from, and the repositories. */
export async function protectRepositories(
  policy: SandboxPolicy,
): Promise<{ policy: SandboxPolicy; repositories: string[] }> {
  const repositories = await findRepositories(policy.readwritePaths);
  const programs = (await Promise.all(repositories.map(findNamedFiles))).flat();
  const readonlyPaths = [...policy.readonlyPaths, ...repositories, ...programs];
  return { policy: { ...policy, readonlyPaths }, repositories };
}

/** Returns whether the user's Git would run or take settings from a file, which need not exist yet. */
export async function isUsedByGit(file: string, roots: readonly string[]): Promise<boolean> {
  const isBelowRoot = (place: string): boolean =>
    roots.some((root) => place !== root && isPathInside(root, place));
  for (let child = file; isBelowRoot(child); child = path.dirname(child)) {
    const folder = path.dirname(child);
    const names = await readdir(folder).catch((): string[] => []);
    if (isRepository([...names, path.basename(child)])) return true;
    const repository = names.find(isGitName);
    if (repository === undefined) continue;
    const named = await findNamedFiles(path.join(folder, repository));
    if (named.some((entry) => isPathInside(entry, file))) return true;
  }
  return false;
}

/** Returns what a repository's configuration names in its working tree, such as a folder of shared hooks. */
async function findNamedFiles(repository: string): Promise<string[]> {
  const workingTree = path.dirname(repository);
  const config = await readFile(path.join(repository, 'config'), 'utf8').catch(() => '');
  const settings = config.matchAll(
    /^\s*(?:hooksPath|path|fsmonitor|clean|smudge|process|textconv|command|driver)\s*=(.*)/gim,
  );
  const words = Array.from(settings, ([, value = '']) => value.split(/[\s"';]+/)).flat();
  return words.flatMap((word) => {
    // Included files are named from the repository, everything else from the working tree.
    const named = [workingTree, repository].map((folder) => path.resolve(folder, word));
    return named.flatMap((file) => findExisting(file, workingTree) ?? []);
  });
}

/** Returns the file, or the innermost folder of the working tree in which it could be created. */
function findExisting(file: string, workingTree: string): string | undefined {
  let existing = file;
  while (existing.length > workingTree.length && !existsSync(existing)) {
    existing = path.dirname(existing);
  }
  const isInTree = existing !== workingTree && isPathInside(workingTree, existing);
  return isInTree ? existing : undefined;
}
