import type { RunProgram } from '#main/lib/system/run-program.ts';

type Identifier = string | number;

interface CliVersionCheck {
  binary: string;
  /** The command that prints the version, for example "xepo --version". */
  readyCheck?: string;
  minVersion?: string;
  run: RunProgram;
  env?: NodeJS.ProcessEnv;
}

interface ParsedVersion {
  release: number[];
  prerelease: Identifier[];
}

const versionPattern = /(\d+)\.(\d+)(?:\.(\d+))?(?:-([\dA-Za-z.-]+))?/;
const checkTimeoutMs = 10_000;

/** Asks a tool for its version. `satisfied` is false if it does not run or is too old. */
export async function checkCliVersion(
  check: CliVersionCheck,
): Promise<{ satisfied: boolean; version?: string }> {
  const { binary, readyCheck = '', minVersion, run, env } = check;
  // The command is never given to a shell, so its first word only names the tool.
  const [, ...args] = readyCheck.trim().split(/\s+/);
  const options = { timeout: checkTimeoutMs, env };
  const { exitCode, stdout } = await run(binary, args.length > 0 ? args : ['--version'], options);
  const version = versionPattern.exec(stdout)?.[0];
  if (exitCode !== 0) return { satisfied: false };
  if (!minVersion) return { satisfied: true, version };
  return { satisfied: version !== undefined && compareVersions(version, minVersion) >= 0, version };
}

/** Returns a negative number if `a` is the older version. */
export function compareVersions(a: string, b: string): number {
  const [one, other] = [parseVersion(a), parseVersion(b)];
  for (const [index, part] of one.release.entries()) {
    const difference = part - other.release[index]!;
    if (difference !== 0) return difference;
  }
  return comparePrerelease(one.prerelease, other.prerelease);
}

/** Orders the prerelease identifiers of two versions by the rules of Semantic Versioning 2.0.0. */
export function comparePrerelease(a: readonly Identifier[], b: readonly Identifier[]): number {
  if (a.length === 0 || b.length === 0) return b.length - a.length;
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const [one, other] = [a[index], b[index]];
    if (one === undefined || other === undefined) return one === undefined ? -1 : 1;
    if (one === other) continue;
    if (typeof one === 'number' && typeof other === 'number') return one - other;
    if (typeof one === 'number') return -1;
    if (typeof other === 'number') return 1;
    return one < other ? -1 : 1;
  }
  return 0;
}

function parseVersion(text: string): ParsedVersion {
  const [, major = 0, minor = 0, patch = 0, prerelease] = versionPattern.exec(text) ?? [];
  return {
    release: [major, minor, patch].map(Number),
    prerelease: prerelease
      ? prerelease.split('.').map((part) => (/^\d+$/.test(part) ? Number(part) : part))
      : [],
  };
}
