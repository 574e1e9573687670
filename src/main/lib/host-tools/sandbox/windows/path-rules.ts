import path from 'node:path';
import { CN_PRODUCT, PRODUCT } from '#shared/profile/product-identity.ts';
import { listAncestors } from '../file-checks.ts';
import {
  findRealPath,
  isDirectory,
  isSamePath,
  isVolumeRoot,
  isWithin,
  pathKey,
  uniquePaths,
} from './files.ts';

const sensitiveProfilePaths = [
  '.ssh',
  '.gnupg',
  '.aws',
  '.azure',
  '.kube',
  '.docker',
  '.git-credentials',
  '.netrc',
  '.npmrc',
  'AppData/Roaming/Microsoft/Credentials',
  'AppData/Roaming/Microsoft/Protect',
  'AppData/Local/Microsoft/Credentials',
];
const dataRootNames = [`.${PRODUCT}`, `.${CN_PRODUCT}`];
const sensitiveDataPaths = ['.env', 'connectors', 'mcp-adaptor.config'];
const accessRanks = { readonly: 1, readwrite: 2 };

export interface PathCapability {
  path: string;
  access: keyof typeof accessRanks;
  /** Says where the grant came from. */
  source: string;
  lifetime?: 'execution' | 'session';
}

/** Merges the grants for each path into the widest one, and drops those within an excluded root. */
export function resolveVzxPathCapabilities(
  capabilities: readonly PathCapability[],
  excludedRoots: readonly string[],
): Required<PathCapability>[] {
  const merged = new Map<string, Required<PathCapability>>();
  for (const { lifetime = 'execution', ...capability } of capabilities) {
    if (!capability.path || isWithin(excludedRoots, capability.path)) continue;
    const known = merged.get(pathKey(capability.path));
    if (known && accessRanks[known.access] >= accessRanks[capability.access]) continue;
    merged.set(pathKey(capability.path), {
      ...capability,
      path: path.resolve(capability.path),
      lifetime,
    });
  }
  return [...merged.values()];
}

/** Returns the directories whose metadata a process must read on its way to the paths. */
export function collectVzxAncestorMetadataPaths(
  paths: readonly string[],
  exclusions: readonly string[],
  home: string,
): string[] {
  const ancestors = paths.flatMap((file) => {
    const above = listAncestors(path.resolve(file)).slice(1);
    return isWithin([home], file)
      ? above.filter((directory) => isWithin([home], directory))
      : above;
  });
  return uniquePaths(ancestors).filter((directory) => !isWithin(exclusions, directory));
}

/** Returns whether a grant of the path would cover a whole volume or the whole home directory. */
export function isVzxUnsafeAuthorizationPath(file: string, home: string): boolean {
  return isVolumeRoot(file) || isWithin([file], home);
}

/** Returns the places that hold credentials, together with their real paths. */
export function getDefaultVzxDeniedPaths(
  home: string,
  env: NodeJS.ProcessEnv = process.env,
): string[] {
  const programData = env.ProgramData || env.ALLUSERSPROFILE;
  const paths = [
    ...sensitiveProfilePaths.map((entry) => path.join(home, entry)),
    ...dataRootNames.flatMap((root) =>
      sensitiveDataPaths.map((entry) => path.join(home, root, entry)),
    ),
    ...(programData ? [path.join(programData, PRODUCT, 'vzx')] : []),
  ];
  return uniquePaths([...paths, ...paths.flatMap((entry) => findRealPath(entry) ?? [])]);
}

/** Returns the entries that a sandboxed shell may keep on its `PATH`. */
export function filterVzxBashPathEntries(entries: readonly string[], home: string): string[] {
  const denied = getDefaultVzxDeniedPaths(home);
  return uniquePaths(
    entries.filter(
      (entry) =>
        path.isAbsolute(entry) &&
        !/^[\\/]{2}/.test(entry) &&
        !isVzxUnsafeAuthorizationPath(entry, home) &&
        !isWithin(denied, entry) &&
        isDirectory(entry),
    ),
  );
}

/** Returns a filter for `PATH` entries. Within the excluded root, only Git's and the allowed directories pass. */
export function createVzxWindowsExecutionPathFilter(
  excludedRoot: string,
  gitRoot: string,
  allowedDirectories: readonly string[],
  home: string,
): (entry: string) => boolean {
  const allowed = [...listGitProgramDirectories(gitRoot), ...allowedDirectories];
  return (entry) =>
    (!isWithin([excludedRoot], entry) ||
      allowed.some((directory) => isSamePath(directory, entry))) &&
    filterVzxBashPathEntries([entry], home).length > 0;
}

export function listGitProgramDirectories(gitRoot: string): string[] {
  return ['bin', 'cmd', 'usr/bin'].map((directory) => path.join(gitRoot, directory));
}

/** Returns the execution's own temporary directories, in which deleting needs no protection. */
export function getVzxSafeDeleteExemptPaths(
  { shellTempRoot = '', env }: { shellTempRoot?: string; env: NodeJS.ProcessEnv },
  home: string,
): string[] {
  const root = path.isAbsolute(shellTempRoot) && findRealPath(shellTempRoot);
  if (!root) return [];
  const directories = [env.TEMP, env.TMP, env.TMPDIR].flatMap(
    (entry) => (entry && findRealPath(entry)) || [],
  );
  return uniquePaths(directories).filter(
    (entry) =>
      isWithin([root], entry) &&
      !isSamePath(root, entry) &&
      !isVzxUnsafeAuthorizationPath(entry, home),
  );
}
