import { existsSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import { disarmRepository, setAside } from './disarm-repository.ts';
import { findRepositories, isGitName, isRepository } from './find-repositories.ts';

/** What the user's Git may use when a command starts. */
interface KnownRepositories {
  repositories: string[];
  /** Git would use these if they existed. */
  missingFiles: string[];
}

/** Returns the policy with everything read-only that the user's Git runs or takes settings from. */
export async function protectRepositories(
  policy: SandboxPolicy,
): Promise<{ policy: SandboxPolicy; known: KnownRepositories }> {
  const repositories = await findRepositories(policy.readwritePaths);
  const named = (await Promise.all(repositories.map(findNamedFiles))).flat();
  const readonlyPaths = [...policy.readonlyPaths, ...repositories, ...named.flatMap(findExisting)];
  const missingFiles = named.map(({ file }) => file).filter((file) => !existsSync(file));
  return { policy: { ...policy, readonlyPaths }, known: { repositories, missingFiles } };
}

/**
 * Disarms what a command has created where the user's Git would run it or take settings from it. Returns explanations for
 * the agent.
 */
export async function disarmNewRepositories(
  { readwritePaths }: SandboxPolicy,
  { repositories, missingFiles }: KnownRepositories,
): Promise<string[]> {
  const explanations: string[] = [];
  const disarm = async (file: string, work: () => Promise<string[]>): Promise<void> => {
    try {
      const disarmed = await work();
      if (disarmed.length === 0) return;
      const names = disarmed.join(', ');
      explanations.push(
        `[Sandbox] Git would run programs because of these in ${file}, so they were switched off: ${names}. Only the user can switch them on again.`,
      );
    } catch (error) {
      explanations.push(
        `[Sandbox] ${file} could not be checked (${errorMessage(error)}). Tell the user to open it in Git only if they know what it runs.`,
      );
    }
  };
  for (const repository of await findRepositories(readwritePaths)) {
    if (repositories.includes(repository)) continue;
    await disarm(repository, () => disarmRepository(repository));
  }
  for (const file of missingFiles.filter(existsSync)) {
    await disarm(path.dirname(file), async () => {
      await setAside(file);
      return [path.basename(file)];
    });
  }
  return explanations;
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
    if (named.some((entry) => isPathInside(entry.file, file))) return true;
  }
  return false;
}

interface NamedFile {
  /** It need not exist. */
  file: string;
  workingTree: string;
}

/** Returns what a repository's configuration names in its working tree, such as a folder of shared hooks. */
async function findNamedFiles(repository: string): Promise<NamedFile[]> {
  const workingTree = path.dirname(repository);
  const config = await readFile(path.join(repository, 'config'), 'utf8').catch(() => '');
  const settings = config.matchAll(
    /^\s*(?:hooksPath|path|fsmonitor|clean|smudge|process|textconv|command|driver)\s*=(.*)/gim,
  );
  const words = Array.from(settings, ([, value = '']) => value.split(/[\s"';]+/)).flat();
  // Included files are named from the repository, everything else from the working tree.
  const files = words.flatMap((word) => [
    path.resolve(workingTree, word),
    path.resolve(repository, word),
  ]);
  return files
    .filter((file) => file !== workingTree && isPathInside(workingTree, file))
    .filter((file) => !isPathInside(repository, file))
    .map((file) => ({ file, workingTree }));
}

/** Returns the file, or the innermost folder below the working tree in which it could be created. */
function findExisting({ file, workingTree }: NamedFile): string[] {
  let existing = file;
  while (existing !== workingTree && !existsSync(existing)) existing = path.dirname(existing);
  return existing === workingTree ? [] : [existing];
}
