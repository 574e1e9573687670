import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { lstat, readdir, realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { readSmallFile } from '#main/lib/system/read-small-file.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { getPathAccess, type SandboxPolicy } from '../../shell/sandbox-policy.ts';
import { errorMessage } from '#shared/errors.ts';
import { disarmRepository, maxConfigBytes, setAside } from './disarm-repository.ts';
import { findRepositories, isGitName, isRepository } from './find-repositories.ts';

/** Checking many more would take longer than the command. */
const maxNamedFiles = 1000;

/** Git LFS writes such calls into the settings of all its users. Their words name no files, but a folder can be called "clean". */
const lfsCall = /^\s*git-lfs (?:clean|smudge|filter-process)\b/;

/** What the user's Git may use when a command starts. */
export interface KnownRepositories {
  /** Maps each repository to its Git directory, which is another one if it is a file or link. */
  repositories: ReadonlyMap<string, string>;
  /** Maps what their settings name to where it leads. Some of it may be missing. */
  namedFiles: ReadonlyMap<string, string>;
}

/** Returns the policy with everything read-only that the user's Git runs or takes settings from. */
export async function protectRepositories(
  policy: SandboxPolicy,
): Promise<{ policy: SandboxPolicy; known: KnownRepositories }> {
  const repositories = await mapRepositories(policy.readwritePaths);
  const naming = Array.from(repositories.keys(), (repository) => findNamedFiles(repository));
  const named = (await Promise.all(naming)).flat();
  const readonlyPaths = [
    ...policy.readonlyPaths,
    ...Array.from(repositories.keys()).filter((repository) => !isLink(repository)),
    // Elsewhere, a link would open what is hidden.
    ...named
      .flatMap(findExisting)
      .map(toRealPath)
      .filter((file) => getPathAccess(policy, file) === 'readwrite'),
  ];
  const namedFiles = new Map(named.map(({ file }) => [file, toRealPath(file)]));
  return { policy: { ...policy, readonlyPaths }, known: { repositories, namedFiles } };
}

/**
 * Disarms what a command has created where the user's Git would run it or take settings from it. Returns explanations for
 * the agent.
 */
export async function disarmNewRepositories(
  policy: SandboxPolicy,
  { repositories, namedFiles }: KnownRepositories,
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
  const switchOff = async (file: string): Promise<void> => {
    // A link on the way may lead to the user's other files.
    const folder = toRealPath(path.dirname(file));
    if (getPathAccess(policy, folder) !== 'readwrite') return;
    const name = path.basename(file);
    await disarm(folder, async () => {
      await setAside(path.join(folder, name));
      return [name];
    });
  };
  const found = Array.from(await mapRepositories(policy.readwritePaths));
  const created = found.filter(([place, directory]) => repositories.get(place) !== directory);
  const isOpen = (directory: string): boolean =>
    created.some(([place]) => isPathInside(place, directory)) ||
    getPathAccess(policy, directory) === 'readwrite';
  for (const [repository, directory] of created) {
    if (directory === repository) {
      await disarm(repository, () => disarmRepository(repository));
    } else if (!isOpen(directory)) {
      // An older repository would run the hooks of this folder.
      await switchOff(repository);
      continue;
    }
    // A disarmed repository names nothing, but the user's own settings may.
    for (const { file } of await findNamedFiles(repository, { isDisarmed: true })) {
      if (existsSync(file)) await switchOff(file);
    }
  }
  for (const [file, target] of namedFiles) {
    if (existsSync(file) && toRealPath(file) !== target) await switchOff(file);
  }
  return explanations;
}

async function mapRepositories(folders: readonly string[]): Promise<Map<string, string>> {
  const repositories = await findRepositories(folders);
  return new Map(
    await Promise.all(
      repositories.map(async (place) => [place, await resolveRepository(place)] as const),
    ),
  );
}

/** Follows a ".git" that is a link or names a directory. Returns an empty string if that is missing. */
async function resolveRepository(repository: string): Promise<string> {
  const stats = await lstat(repository).catch(() => undefined);
  if (!stats || stats.isDirectory()) return repository;
  const target = await realpath(repository).catch(() => '');
  const text = await readSmallFile(target, maxConfigBytes);
  if (text === undefined) return target;
  const [, named = ''] = /^gitdir: (.*?)(?<![\r\n])[\r\n]*$/s.exec(text) ?? [];
  return realpath(path.resolve(path.dirname(repository), named)).catch(() => '');
}

/** Returns an empty string for what is missing. */
function toRealPath(file: string): string {
  return existsSync(file) ? realpathSync.native(file) : '';
}

function isLink(file: string): boolean {
  return lstatSync(file, { throwIfNoEntry: false })?.isSymbolicLink() === true;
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

/** Lists the files with the settings for all of the user's repositories. */
function listUserSettings(): string[] {
  const { GIT_CONFIG_GLOBAL: chosen, XDG_CONFIG_HOME } = process.env;
  const directory = XDG_CONFIG_HOME || path.join(homedir(), '.config');
  const usual = [path.join(directory, 'git/config'), path.join(homedir(), '.gitconfig')];
  return ['/etc/gitconfig', ...(chosen === undefined ? usual : [chosen])];
}

/** Returns what the configuration of a repository and its user names in the working tree, such as a folder of shared hooks. */
async function findNamedFiles(
  repository: string,
  { isDisarmed = false } = {},
): Promise<NamedFile[]> {
  const workingTree = path.dirname(repository);
  const ownDirectory = await resolveRepository(repository);
  // A linked working tree has the configuration of its repository.
  const shared = await readSmallFile(path.join(ownDirectory, 'commondir'), maxConfigBytes);
  const directory = path.resolve(ownDirectory, shared?.trim() ?? '');
  const own = isDisarmed ? [] : [path.join(directory, 'config')];
  const configs = [...own, ...listUserSettings()].map(async (config) => {
    const file = await realpath(config).catch(() => '');
    return (await readSmallFile(file, maxConfigBytes)) ?? '';
  });
  const settings = (await Promise.all(configs))
    .join('\n')
    .matchAll(
      /^[ \t]*(?:hooksPath|path|fsmonitor|clean|smudge|process|textconv|command|driver)\s*=(.*)/gim,
    );
  const words = new Set(
    Array.from(settings, ([, value = '']) => value.replace(lfsCall, '').split(/[\s"';]+/)).flat(),
  );
  if (words.size > maxNamedFiles) {
    throw new Error(
      `The configuration of ${repository} names more files than can be protected, so nothing was done. Ask the user whether they trust this repository.`,
    );
  }
  // Included files are named from the repository, everything else from the working tree.
  const files = Array.from(words).flatMap((word) => [
    path.resolve(workingTree, word),
    path.resolve(directory, word),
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
