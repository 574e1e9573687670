import { existsSync } from 'node:fs';
import path from 'node:path';
import { VZX_PROTECTED_WORKSPACE_METADATA_NAMES } from '../build-policy.ts';
import type { SandboxRequest } from '../../shell/sandbox-backend.ts';
import {
  containsRealPath,
  getPathAccess,
  listPathRules,
  type SandboxPolicy,
} from '../../shell/sandbox-policy.ts';
import {
  collectProtectedDirectoryAnchors,
  isVzxSeatbeltCreatableDirectoryPath,
  isVzxSeatbeltCreatableProtectedMetadataPath,
  isVzxSeatbeltManagedAuthorizationPath,
  listProtectedEntries,
  type ProductDirectories,
} from './protected-paths.ts';
import {
  collectVzxSeatbeltReadableLinks,
  normalizeVzxSeatbeltReadableRoot,
  normalizeVzxSeatbeltWritableRoot,
  type WritableRoot,
} from './seatbelt-paths.ts';
import type { DeniedRoot, SeatbeltPolicy, WriteRoot } from './seatbelt-profile.ts';

const systemRoots = [
  '/System/Library',
  '/System/Volumes/Preboot/Cryptexes',
  '/usr',
  '/bin',
  '/sbin',
  '/opt',
  '/Library',
  '/Applications',
  '/private/etc',
  '/private/var/db/timezone',
  '/private/var/select',
];
const systemSecrets = ['/Library/Keychains', '/private/etc/ssh'];

interface Host {
  directories: ProductDirectories;
  temporaryRoots: WritableRoot[];
}

/** Translates one command's policy into the terms of the macOS sandbox. */
export function toSeatbeltPolicy(
  request: SandboxRequest,
  { directories, temporaryRoots }: Host,
): SeatbeltPolicy {
  const { policy: given, workspace } = request;
  const granted = listWriteRoots(given, directories);
  const state = normalizeVzxSeatbeltReadableRoot(request.stateDirectory);
  const scratch = [...temporaryRoots, { path: state, match: 'subpath' as const }];
  const writeRoots = [
    ...granted,
    ...scratch.map((root) => ({ ...root, protectedMetadataNames: [] })),
  ];
  const runtimes = ['python', 'node'].map((kind) => path.join(directories.data, 'bin', kind));
  const policy = {
    ...given,
    readwritePaths: writeRoots.map((root) => root.path),
    readonlyPaths: [
      ...systemRoots,
      ...runtimes,
      ...given.readonlyPaths,
      // A ".git" file may point anywhere, so it protects its target but never makes one readable.
      ...listProtectedEntries(granted, given.readwritePaths).filter((entry) =>
        isWritable(given, entry),
      ),
    ],
    sensitivePaths: [...systemSecrets, ...given.sensitivePaths],
  };
  return {
    strictReadControl: policy.strictReadControl,
    readRoots: [...new Set([...policy.readonlyPaths, ...policy.readwritePaths])],
    readableLinkPaths: collectVzxSeatbeltReadableLinks(workspace),
    writeRoots,
    protectedDirectoryAnchors: collectProtectedDirectoryAnchors(granted, given.readwritePaths),
    deniedRoots: listDeniedRoots(policy),
    stateDirectory: state,
    allowOutboundNetwork: !request.managedNetwork,
  };
}

function isWritable(policy: SandboxPolicy, file: string): boolean {
  return getPathAccess(policy, file) === 'readwrite';
}

function listWriteRoots(
  { readwritePaths: roots, homeDirectory }: SandboxPolicy,
  directories: ProductDirectories,
): WriteRoot[] {
  const isUsable = (root: string): boolean =>
    existsSync(root) ||
    isVzxSeatbeltCreatableDirectoryPath(root) ||
    isVzxSeatbeltCreatableProtectedMetadataPath(root, roots);
  return roots
    .filter((root) => isUsable(root) && !isVzxSeatbeltManagedAuthorizationPath(root, directories))
    .map((root) => ({
      ...normalizeVzxSeatbeltWritableRoot(root, homeDirectory),
      protectedMetadataNames: VZX_PROTECTED_WORKSPACE_METADATA_NAMES,
    }));
}

/** Denials come last in a profile, so each one exempts the wider rules that are nested in it. */
function listDeniedRoots(policy: SandboxPolicy): DeniedRoot[] {
  const rules = listPathRules(policy);
  const nested = (root: string, ...accesses: string[]): string[] =>
    rules
      .filter((rule) => accesses.includes(rule.access) && containsRealPath(root, rule.path))
      .map((rule) => rule.path);
  const closed = rules.flatMap(({ path: root, access }): DeniedRoot[] => {
    if (access === 'sensitive')
      return [{ path: root, exceptions: nested(root, 'readonly', 'readwrite') }];
    const isExposed =
      access === 'readonly' && policy.readwritePaths.some((outer) => containsRealPath(outer, root));
    return isExposed
      ? [{ path: root, isReadable: true, exceptions: nested(root, 'readwrite') }]
      : [];
  });
  return [...closed, ...policy.deniedPaths.map((root) => ({ path: root, exceptions: [] }))];
}
