import { lstatSync, readdirSync, realpathSync } from 'node:fs';
import path from 'node:path';
import { isPathInside, withoutNested } from '#platform/system/path-inside.ts';
import type { AccessGrant } from './access/grant-store.ts';
import type { SandboxPolicy } from '../shell/sandbox-policy.ts';

/** Other programs run what these hold, so they are read-only inside a writable folder. */
export const VZX_PROTECTED_WORKSPACE_METADATA_NAMES = ['.git'];

/** Besides these, every hidden entry of the home directory is sensitive. */
const sensitiveInHome = ['snap', 'Library', 'AppData'];
/** macOS keeps the folders of OneDrive, Dropbox and iCloud Drive here, which hold the user's documents. */
const documentsInLibrary = ['Library/CloudStorage', 'Library/Mobile Documents'];
const sensitiveOnLinux = [
  '/boot',
  '/root',
  '/run',
  '/var',
  '/etc/shadow',
  '/etc/shadow-',
  '/etc/gshadow',
  '/etc/gshadow-',
  '/etc/security/opasswd',
  '/etc/krb5.keytab',
  '/etc/ssh',
  '/etc/ssl/private',
  '/etc/pki/tls/private',
  '/etc/letsencrypt',
  '/etc/wireguard',
  '/etc/NetworkManager/system-connections',
];

/** These hold programs, libraries and fonts, without which commands would not work. */
const programsInHome = [
  '.bun/bin',
  '.cargo/bin',
  '.fonts',
  '.local/bin',
  '.local/lib',
  '.local/share/fonts',
  '.local/share/uv/python',
  '.nvm',
  '.pyenv',
  '.rustup',
  '.volta',
];
const programsOnLinux = [
  '/usr',
  '/bin',
  '/sbin',
  '/lib',
  '/lib32',
  '/lib64',
  '/etc',
  '/opt',
  '/nix/store',
  '/var/cache/fontconfig',
  '/var/lib/dpkg',
  '/var/lib/ghostscript',
  '/var/lib/libreoffice',
  '/var/lib/texmf',
  '/var/spool/libreoffice',
];

export interface PolicyInput {
  platform: NodeJS.Platform;
  homeDirectory: string;
  strictReadControl: boolean;
  /** The task's own folders. */
  writableRoots: readonly string[];
  /** Skills and stored tool results. */
  readableRoots: readonly string[];
  /** The documents that the user has attached. */
  attachedFiles?: readonly string[];
  /** The directories that hold the application's database, credentials and other tasks. */
  applicationData: readonly string[];
  grants: readonly Pick<AccessGrant, 'path' | 'access'>[];
}

/** Assembles the policy from what exists on disk now. */
export function buildSandboxPolicy(input: PolicyInput): SandboxPolicy {
  const { strictReadControl, grants } = input;
  const isLinux = input.platform === 'linux';
  const [home = input.homeDirectory] = toRealPaths([input.homeDirectory]);
  const inHome = (name: string): string => path.join(home, name);
  const containsHome = (root: string): boolean => isPathInside(root, home);
  const granted = (access: AccessGrant['access']): string[] =>
    grants.filter((grant) => grant.access === access).map((grant) => grant.path);

  const roots = toRealPaths(withoutNested(input.writableRoots));
  // Whoever can write to the home directory can plant a start-up file that later runs unconfined.
  const writable = [...roots, ...granted('readwrite')].filter((root) => !containsHome(root));
  const sensitive = toRealPaths([
    ...input.applicationData,
    ...[...listHiddenEntries(home), ...sensitiveInHome].map(inHome),
    ...(isLinux ? sensitiveOnLinux : []),
  ]);
  const programs = toRealPaths([
    ...(isLinux ? programsOnLinux : []),
    ...programsInHome.map(inHome),
    ...input.readableRoots,
  ]);
  const opened = [...granted('readonly'), ...(input.attachedFiles ?? [])].filter(
    (entry) => !programs.includes(entry) && !writable.some((root) => isPathInside(root, entry)),
  );
  return {
    strictReadControl,
    homeDirectory: home,
    readwritePaths: writable,
    readonlyPaths: [
      ...programs,
      ...(strictReadControl ? [] : toRealPaths([home, ...documentsInLibrary.map(inHome)])),
      ...roots.filter(containsHome),
      ...opened,
      ...writable.flatMap(findProtectedMetadata),
    ],
    openedPaths: opened,
    sensitivePaths: sensitive.filter((entry) => entry !== home),
    deniedPaths: isLinux ? ['/proc', '/sys', '/dev'] : [],
  };
}

function findProtectedMetadata(root: string): string[] {
  const entries = VZX_PROTECTED_WORKSPACE_METADATA_NAMES.map((name) => path.join(root, name));
  return entries.filter((entry) => toRealPaths([entry])[0] === entry);
}

function listHiddenEntries(home: string): string[] {
  if (!lstatSync(home, { throwIfNoEntry: false })) return [];
  return readdirSync(home).filter((name) => name.startsWith('.'));
}

/** Leaves out paths that are missing or unreachable; a command cannot reach those either. */
function toRealPaths(paths: readonly string[]): string[] {
  return paths.flatMap((entry) => {
    try {
      return realpathSync.native(entry);
    } catch {
      return [];
    }
  });
}
