import { win32 } from 'node:path';
import { toWindowsPath } from '#platform/system/shell-paths.ts';
import { type HostProgramEntry, type HostProgramPlatform, pathRules } from './preferences.ts';

type Variables = Readonly<Record<string, string | undefined>>;

const drivePath = /^[a-z]:[\\/]/i;

/** Returns the enabled entries that match a resolved executable, path entries first. */
export function matchHostPrograms(
  entries: readonly HostProgramEntry[],
  platform: HostProgramPlatform,
  executablePath: string,
): HostProgramEntry[] {
  const file = normalize(executablePath, platform);
  return entries
    .filter((entry) => entry.enabled && entry.platform === platform)
    .filter((entry) =>
      entry.match === 'path'
        ? normalize(entry.executablePath, platform) === file
        : normalize(entry.executableName, platform) === pathRules(platform).basename(file),
    )
    .sort((a, b) => Number(b.match === 'path') - Number(a.match === 'path'));
}

/** Returns whether a command's program word may stand for a host program. Only the broker can be sure. */
export function namesHostProgram(
  entries: readonly HostProgramEntry[],
  platform: HostProgramPlatform,
  word: string,
): boolean {
  const rules = pathRules(platform);
  const file = normalize(toHostPath(word, platform), platform);
  const name = rules.basename(file);
  return entries.some((entry) => {
    if (!entry.enabled || entry.platform !== platform) return false;
    if (entry.match === 'name') {
      const wanted = normalize(entry.executableName, platform);
      return wanted === name || (platform === 'win32' && wanted === `${name}.exe`);
    }
    const wanted = normalize(entry.executablePath, platform);
    return rules.isAbsolute(file)
      ? wanted === file
      : !/[\\/]/.test(word) && rules.basename(wanted) === name;
  });
}

export function toHostPath(word: string, platform: HostProgramPlatform): string {
  return platform === 'win32' && word.startsWith('/') ? toWindowsPath(word) : word;
}

function getWindowsHostProgramRoots(env: Variables) {
  const programRoots = ['ProgramFiles', 'ProgramFiles(x86)', 'ProgramW6432']
    .map((name) => env[name] ?? '')
    .filter((root) => drivePath.test(root));
  const { SystemRoot: systemRoot = '' } = env;
  const systemDirectories = drivePath.test(systemRoot)
    ? ['System32', 'SysWOW64'].map((name) => win32.join(systemRoot, name))
    : [];
  return { programRoots, systemDirectories };
}

export function getBuiltinWindowsHostProgramPaths(
  id: string,
  env: Variables = process.env,
): string[] {
  const { programRoots, systemDirectories } = getWindowsHostProgramRoots(env);
  const below = (roots: string[], file: string): string[] =>
    roots.map((root) => win32.join(root, file));
  switch (id) {
    case 'curl-windows':
      return below(systemDirectories, 'curl.exe');
    case 'chrome-windows':
      return below(programRoots, 'Google/Chrome/Application/chrome.exe');
    case 'edge-windows':
      return below(programRoots, 'Microsoft/Edge/Application/msedge.exe');
    default:
      return [];
  }
}

/** Returns whether one of the matching entries vouches for the program, in a place that only administrators can change. */
export function isTrustedWindowsHostProgramTarget(
  target: string,
  entries: readonly HostProgramEntry[],
  env: Variables = process.env,
): boolean {
  if (win32.extname(target).toLowerCase() !== '.exe') return false;
  const { programRoots, systemDirectories } = getWindowsHostProgramRoots(env);
  const isInside = (root: string): boolean => {
    const relative = win32.relative(root, target);
    return relative !== '' && relative.split('\\')[0] !== '..' && !win32.isAbsolute(relative);
  };
  return entries.some((entry) => {
    if (entry.match === 'path') return [...programRoots, ...systemDirectories].some(isInside);
    const known =
      entry.source === 'builtin' ? getBuiltinWindowsHostProgramPaths(entry.id, env) : [];
    return known.some((file) => normalize(file, 'win32') === normalize(target, 'win32'));
  });
}

function normalize(file: string, platform: HostProgramPlatform): string {
  const normalized = pathRules(platform).normalize(file);
  return platform === 'win32' ? normalized.toLowerCase() : normalized;
}
