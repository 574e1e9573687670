import {
  existsSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { posix } from 'node:path';
import { errorMessage } from '#shared/errors.ts';
import {
  containsRealPath,
  findPathRule,
  listPathRules,
  outermostFirst,
  type PathRule,
  type SandboxPolicy,
} from '../../shell/sandbox-policy.ts';
import { VzxLinuxError } from './linux-error.ts';
import type { PinnedMounts } from './pinned-mounts.ts';

interface Mount {
  /** The real path on the host. */
  source: string;
  target: string;
  access: 'readonly' | 'readwrite';
  purpose: string;
}

interface MountFileSystem {
  pathExists: (file: string) => boolean;
  realpath: (file: string) => string;
}

const baseMounts = [
  ['--dev', '/dev'],
  ['--proc', '/proc'],
  // Root could otherwise change the host's kernel settings.
  ['--ro-bind', '/proc/sys', '/proc/sys'],
  ['--tmpfs', '/tmp'],
];

export const hostFileSystem: MountFileSystem = {
  pathExists: existsSync,
  realpath: realpathSync.native,
};

/** Returns the mount of a host path, or undefined if the path does not exist. */
export function resolveMount(
  hostPath: string,
  access: Mount['access'],
  purpose: string,
  fileSystem: MountFileSystem,
  targetPath = hostPath,
): Mount | undefined {
  const file = posix.normalize(hostPath);
  if (!fileSystem.pathExists(file)) return undefined;
  try {
    const source = fileSystem.realpath(file);
    return { source, target: posix.normalize(targetPath), access, purpose };
  } catch (error) {
    const message = `Linux VZX could not resolve ${file}: ${errorMessage(error)}`;
    throw new VzxLinuxError('VZX_LINUX_PATH_ESCAPE', { phase: 'policy', message });
  }
}

export function toBindArguments(mount: Mount | undefined): string[] {
  if (!mount) return [];
  return [mount.access === 'readwrite' ? '--bind' : '--ro-bind', mount.source, mount.target];
}

/**
 * Returns the Bubblewrap options that build the policy's view of the file system, with `extra` on top. `pinned` holds what
 * other commands could replace before it is mounted. Versions of Bubblewrap before 0.10 take only paths.
 */
export function buildMountArguments(
  policy: SandboxPolicy,
  extra: string[],
  pinned?: Pick<PinnedMounts, 'pin'>,
): string[] {
  const topLevel = readdirSync('/', { withFileTypes: true });
  const directories = topLevel.filter((entry) => entry.isDirectory()).map(({ name }) => `/${name}`);
  const links = topLevel.filter((entry) => entry.isSymbolicLink()).map(({ name }) => `/${name}`);
  const rules = planMounts(policy, directories);
  const masks = rules.filter(
    (rule) => !isBound(rule) && isCrossed(rule, rules) && isDirectory(rule.path),
  );
  return [
    ...links.flatMap((link) => ['--symlink', readlinkSync(link), link]),
    ...baseMounts.flat(),
    ...rules.flatMap((rule) => toMountArguments(rule, rules, pinned)),
    ...extra,
    // Writes to these would otherwise seem to succeed, and vanish with the command. The other masks refuse
    // them through their mode, which saves a slow remount for each.
    ...[...masks.map((mask) => mask.path), '/'].flatMap((mask) => ['--remount-ro', mask]),
  ];
}

/** Returns the binds and masks to mount, outermost first. */
function planMounts(policy: SandboxPolicy, topLevel: string[]): PathRule[] {
  const isReplaced = (file: string): boolean =>
    file === '/' ||
    file === '/tmp' ||
    policy.deniedPaths.some((root) => containsRealPath(root, file));
  const listed = listPathRules(policy);
  const readsAll = !policy.strictReadControl || policy.readonlyPaths.includes('/');
  const defaults: PathRule[] = [
    ...topLevel.map((file): PathRule => ({ path: file, access: readsAll ? 'readonly' : 'none' })),
    { path: policy.homeDirectory, access: 'none' },
    // The temporary directory holds the shell state and proxy sockets of other commands.
    { path: tmpdir(), access: 'none' },
  ];
  const rules = [
    ...defaults.filter((rule) => !listed.some(({ path }) => path === rule.path)),
    ...listed,
  ]
    .filter((rule) => !isReplaced(rule.path) && existsSync(rule.path))
    .sort(outermostFirst);
  const needed = rules.filter((rule, index) => {
    const outer = findPathRule(rules.slice(0, index), rule.path);
    if (isBound(rule)) return rule.access !== outer?.access;
    // Only the writable /tmp needs a mask where nothing is bound.
    return outer ? isBound(outer) : containsRealPath('/tmp', rule.path) && isDirectory(rule.path);
  });
  const sockets = listHostSockets()
    .filter((socket) => isBound(findPathRule(rules, socket)))
    .map((socket): PathRule => ({ path: socket, access: 'none' }));
  return withAnchors([...needed, ...sockets].sort(outermostFirst));
}

/**
 * Binds the directories between a writable folder and a mount inside it onto themselves. A mount point cannot be
 * renamed, so a command cannot move a masked path to where the next command would see it.
 */
function withAnchors(rules: PathRule[]): PathRule[] {
  const anchors = new Set<string>();
  for (const [index, rule] of rules.entries()) {
    const outer = findPathRule(rules.slice(0, index), rule.path);
    if (outer?.access !== 'readwrite') continue;
    for (let file = posix.dirname(rule.path); file.length > outer.path.length;) {
      anchors.add(file);
      file = posix.dirname(file);
    }
  }
  const added = Array.from(anchors, (file): PathRule => ({ path: file, access: 'readwrite' }));
  return [...rules, ...added].sort(outermostFirst);
}

function toMountArguments(
  rule: PathRule,
  rules: PathRule[],
  pinned: Pick<PinnedMounts, 'pin'> | undefined,
): string[] {
  const { path, access } = rule;
  if (access === 'readonly' || access === 'readwrite') {
    const mount = resolveMount(path, access, 'policy', hostFileSystem);
    if (!mount) return [];
    if (pinned && isReplaceable(path, rules)) {
      return [access === 'readwrite' ? '--bind-fd' : '--ro-bind-fd', `${pinned.pin(path)}`, path];
    }
    if (mount.source === path) return toBindArguments(mount);
    const message = `Linux VZX could not resolve ${path}: it has become a link`;
    throw new VzxLinuxError('VZX_LINUX_PATH_ESCAPE', { phase: 'policy', message });
  }
  if (!isDirectory(path)) return ['--ro-bind', '/dev/null', path];
  return ['--perms', isCrossed(rule, rules) ? '0111' : '0000', '--tmpfs', path];
}

function isReplaceable(file: string, rules: PathRule[]): boolean {
  return rules.some(
    ({ path, access }) => access === 'readwrite' && path !== file && containsRealPath(path, file),
  );
}

/** Returns whether a mask may lie on the way to another mount. Such a mask can be entered, but not listed. */
function isCrossed(mask: PathRule, rules: PathRule[]): boolean {
  return (
    mask.access === 'none' ||
    rules.some((other) => other !== mask && containsRealPath(mask.path, other.path))
  );
}

/** A read-only mount does not keep a command from connecting to a socket, so visible sockets are masked. */
function listHostSockets(): string[] {
  const table = readFileSync('/proc/net/unix', 'utf8');
  const names = new Set(Array.from(table.matchAll(/^(?:\S+ +){7}(\/.*)$/gm), (match) => match[1]!));
  const sockets = Array.from(names).flatMap((name) => {
    try {
      return statSync(name).isSocket() ? realpathSync.native(name) : [];
    } catch {
      // The socket was deleted, or belongs to another user or mount namespace.
      return [];
    }
  });
  return [...new Set(sockets)];
}

function isBound(rule: PathRule | undefined): boolean {
  return rule?.access === 'readonly' || rule?.access === 'readwrite';
}

function isDirectory(file: string): boolean {
  return statSync(file, { throwIfNoEntry: false })?.isDirectory() === true;
}
