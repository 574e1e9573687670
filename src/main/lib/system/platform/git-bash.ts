import { win32 } from 'node:path';
import { errorCode } from '#shared/errors.ts';
import { type HostSystem, thisHost } from './host-system.ts';

export interface GitBashOptions {
  requireMsysCompatibility?: boolean;
  allowCandidate?: (bashPath: string) => boolean;
  /** Called for a candidate that failed the MSYS probe. */
  onIncompatible?: (bashPath: string) => void;
}

const WELL_KNOWN_BASH_PATHS = [
  String.raw`C:\Program Files\Git\bin\bash.exe`,
  String.raw`C:\Program Files (x86)\Git\bin\bash.exe`,
];
const probeScript = 'case "$OSTYPE" in msys*) ;; *) exit 1 ;; esac; test -f "$1"';
const probeTimeoutMs = 2000;
const verdictLifetimeMs = 30_000;
const maxCachedVerdicts = 64;

const compatibilityCache = new Map<
  string,
  { signature: string; compatible: boolean; checkedAt: number }
>();

let findManagedBash: (() => string | null) | undefined;

/** Names the function that finds the Git Bash which the application has installed itself. */
export function registerManagedGitBash(find: () => string | null): void {
  findManagedBash = find;
}

/** Returns the Git Bash in which the agent's commands run: the user's own, or else that of the application. */
export function findWorkspaceGitBashPath(host: HostSystem): string | null {
  return (
    findSystemGitBashPath({ requireMsysCompatibility: true }, host) ?? findManagedBash?.() ?? null
  );
}

/** Returns the path of an acceptable Git Bash on Windows, or null. It blocks while helper programs run. */
export function findSystemGitBashPath(
  options: GitBashOptions = {},
  host = thisHost,
): string | null {
  for (const candidate of listCandidates(host)) {
    if (acceptsCandidate(candidate, options, host)) return candidate;
  }
  return null;
}

/** Yields the candidates lazily, so that `where.exe` runs only when the usual places have none. */
function* listCandidates(host: HostSystem): Generator<string> {
  const { NUVIKWORK_GIT_BASH_PATH: configured, GIT_HOME: gitHome } = host.environment;
  if (configured) yield configured;
  if (gitHome) yield* listBashUnderGitRoot(gitHome);
  yield* WELL_KNOWN_BASH_PATHS;
  for (const git of where('git', host)) yield* listBashUnderGitRoot(win32.join(git, '..', '..'));
  yield* where('bash', host);
}

function listBashUnderGitRoot(root: string): string[] {
  return [win32.join(root, 'bin', 'bash.exe'), win32.join(root, 'usr', 'bin', 'bash.exe')];
}

function where(program: string, host: HostSystem): string[] {
  try {
    const lines = host.runSync('where.exe', [program]).split('\n');
    return lines.map((line) => line.trim()).filter(Boolean);
  } catch {
    // The tool also fails when it finds nothing.
    return [];
  }
}

function acceptsCandidate(bashPath: string, options: GitBashOptions, host: HostSystem): boolean {
  if (isUnsupportedWindowsBashPath(bashPath) || !host.stat(bashPath)) return false;
  if (options.allowCandidate?.(bashPath) === false) return false;
  return !options.requireMsysCompatibility || isMsysCompatible(bashPath, options, host);
}

/** Returns whether the path is a launcher of the Linux subsystem, which cannot see Windows paths. */
function isUnsupportedWindowsBashPath(bashPath: string): boolean {
  return /[\\/](?:system32|sysnative|syswow64|windowsapps)[\\/]/i.test(bashPath);
}

/** Returns whether the program is an MSYS bash that sees its own file under its MSYS path. */
export function isMsysCompatible(
  bashPath: string,
  { onIncompatible }: GitBashOptions = {},
  host = thisHost,
): boolean {
  const [, drive, rest] = /^([a-z]):(\/.*)$/i.exec(bashPath.replaceAll('\\', '/')) ?? [];
  if (!drive || isUnsupportedWindowsBashPath(bashPath)) return false;
  const status = host.stat(bashPath);
  if (!status) return false;
  const signature = `${status.size}:${status.mtimeMs}:${status.ctimeMs}`;
  const known = compatibilityCache.get(bashPath);
  if (known?.signature === signature && host.now() - known.checkedAt < verdictLifetimeMs) {
    return known.compatible;
  }
  const compatible = runProbe(bashPath, `/${drive.toLowerCase()}${rest}`, host);
  if (!compatible) onIncompatible?.(bashPath);
  if (compatibilityCache.size >= maxCachedVerdicts) compatibilityCache.clear();
  compatibilityCache.set(bashPath, { signature, compatible, checkedAt: host.now() });
  return compatible;
}

function runProbe(bashPath: string, msysPath: string, host: HostSystem, isRetry = false): boolean {
  // An inherited OSTYPE would make any bash pass.
  const inherited = Object.entries(host.environment).filter(
    ([name]) => name.toUpperCase() !== 'OSTYPE',
  );
  const env = { ...Object.fromEntries(inherited), BASH_ENV: '', ENV: '' };
  const args = ['--noprofile', '--norc', '-c', probeScript, 'vzx-bash-compatibility', msysPath];
  try {
    host.runSync(bashPath, args, { env, timeout: probeTimeoutMs });
    return true;
  } catch (error) {
    // The first start after a boot takes long. Without this bash, another one would be downloaded.
    const isSlow = !isRetry && errorCode(error) === 'ETIMEDOUT';
    return isSlow && runProbe(bashPath, msysPath, host, true);
  }
}
