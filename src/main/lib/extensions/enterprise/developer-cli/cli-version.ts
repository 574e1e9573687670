import type { RunProgram } from '#main/lib/system/run-program.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';

interface CliVersionCheck {
  binary: string;
  /** The command that prints the version, for example "xepo --version". */
  readyCheck?: string;
  minVersion?: string;
  run: RunProgram;
  env?: NodeJS.ProcessEnv;
}

const versionPattern = /(?<!\d)\d+\.\d+(?:\.\d+)?(?:-[\dA-Za-z.-]+)?/;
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
