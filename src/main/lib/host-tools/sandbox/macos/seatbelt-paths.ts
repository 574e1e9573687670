import { lstatSync, realpathSync, type Stats } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import { isPathInside } from '#platform/system/path-inside.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { attempt, listAncestors } from '../file-checks.ts';

export interface WritableRoot {
  path: string;
  match: 'subpath' | 'literal';
}

/** The system links these to their counterparts in /private. */
const topLevelAlias = /^\/(?:tmp|var|etc)(?=\/|$)/;

/** Returns the path as the kernel reports it. Throws if a link or the home directory makes it unsafe. */
export function normalizeVzxSeatbeltWritableRoot(root: string, home = homedir()): WritableRoot {
  const link = findNestedSymlinkComponent(root);
  if (link) throw new Error(`Sandbox writable root contains a symbolic link component: ${link}`);
  const file = mapTopLevelAlias(root);
  assertSafeWritableBoundary(file, home);
  const isTree = inspect(file, 'writable root')?.isDirectory() ?? true;
  return { path: file, match: isTree ? 'subpath' : 'literal' };
}

export function normalizeVzxSeatbeltReadableRoot(root: string): string {
  try {
    return realpathSync.native(root);
  } catch (cause) {
    if (errorCode(cause) === 'ENOENT') return mapTopLevelAlias(root);
    throw inspectionFailure('readable root', root, cause);
  }
}

/** Returns the links that a process must be able to read in order to follow the path. */
export function collectVzxSeatbeltReadableLinks(file: string): string[] {
  return listLinks(mapTopLevelAlias(file));
}

/** Returns the real path of a workspace and, if it was named through a link, that alias. */
export function bindVzxSeatbeltWorkspace(
  cwd: string,
  home = homedir(),
): { path: string; alias?: { path: string; target: string } } {
  const requested = path.resolve(cwd);
  if (!findNestedSymlinkComponent(requested)) return { path: requested };
  assertSafeWritableBoundary(requested, home);
  const resolved = path.join(
    realpathSync.native(path.dirname(requested)),
    path.basename(requested),
  );
  const candidate = normalizeVzxSeatbeltWritableRoot(resolved, home).path;
  const before = lstatSync(candidate, { bigint: true });
  const real = realpathSync.native(candidate);
  const after = lstatSync(real, { bigint: true });
  if (before.isSymbolicLink() || before.dev !== after.dev || before.ino !== after.ino) {
    throw new Error('Sandbox workspace root changed while resolving its real path');
  }
  const target = normalizeVzxSeatbeltWritableRoot(real, home).path;
  return { path: target, alias: { path: requested, target } };
}

/** Returns the temporary directories that exist and may be written. */
export function collectWritableTempRoots(
  request: { env?: NodeJS.ProcessEnv },
  environment: NodeJS.ProcessEnv,
  home = homedir(),
): WritableRoot[] {
  const roots = ['/tmp', request.env?.TMPDIR, environment.TMPDIR].flatMap((directory = '') => {
    const root =
      path.isAbsolute(directory) &&
      attempt(() => normalizeVzxSeatbeltWritableRoot(directory, home));
    if (!root || !isDirectory(root.path)) return [];
    const alias = { ...root, path: root.path.slice('/private'.length) };
    return root.path.startsWith('/private/var/') ? [root, alias] : [root];
  });
  return [...new Map(roots.map((root) => [root.path, root])).values()];
}

export function isDirectory(file: string): boolean {
  return attempt(() => lstatSync(file).isDirectory()) ?? false;
}

function findNestedSymlinkComponent(file: string): string | undefined {
  return listLinks(path.resolve(file)).find((link) => path.dirname(link) !== '/');
}

function assertSafeWritableBoundary(root: string, home: string): void {
  if (path.dirname(root) === root)
    throw new Error(`Sandbox writable root cannot be a filesystem root: ${root}`);
  if (isPathInside(root, home))
    throw new Error(`Sandbox writable root cannot contain the user home directory: ${root}`);
}

function listLinks(file: string): string[] {
  return [...listAncestors(file), file].filter((entry) => inspect(entry, 'path')?.isSymbolicLink());
}

function mapTopLevelAlias(file: string): string {
  return path
    .resolve(file)
    .replace(topLevelAlias, (alias) => attempt(() => realpathSync.native(alias)) ?? alias);
}

function inspect(file: string, role: string): Stats | undefined {
  try {
    return lstatSync(file, { throwIfNoEntry: false });
  } catch (cause) {
    throw inspectionFailure(role, file, cause);
  }
}

function inspectionFailure(role: string, file: string, cause: unknown): Error {
  return new Error(`Failed to inspect sandbox ${role} ${file}: ${errorMessage(cause)}`, { cause });
}
