import { existsSync } from 'node:fs';
import path from 'node:path';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface RegistryDeps {
  run: RunProgram;
  log: CategoryLogger;
}

const environmentKey = String.raw`HKCU\Environment`;
const options = { timeout: 10_000 };

/** Puts a directory in front of the user's PATH on Windows. Never throws. */
export async function addToWindowsPath(
  directory: string,
  { run, log }: RegistryDeps,
): Promise<void> {
  try {
    const current = await readUserPath(run);
    if (current === undefined) log.info('User PATH registry key not found, will create new');
    const elements = current?.split(';') ?? [];
    if (elements.some((element) => element.toLowerCase() === directory.toLowerCase())) {
      log.info(`${directory} is already in user PATH`);
      return;
    }
    const value = current ? `${directory};${current}` : directory;
    const entry = ['/v', 'Path', '/t', 'REG_EXPAND_SZ', '/d', value, '/f'];
    const written = await run('reg', ['add', environmentKey, ...entry], options);
    if (written.exitCode !== 0) throw new Error(written.stderr.trim() || 'reg add failed');
    log.info(`Added ${directory} to user PATH`);
  } catch (error) {
    log.warn(`Failed to update Windows PATH: ${errorMessage(error)}`);
  }
}

/** Returns the shell for commands on Windows, and nothing elsewhere. */
export function getWindowsShellOption({
  platform,
  environment,
  log,
  exists = existsSync,
}: {
  platform: NodeJS.Platform;
  environment: NodeJS.ProcessEnv;
  log: CategoryLogger;
  exists?: (file: string) => boolean;
}): { shell?: string } {
  if (platform !== 'win32') return {};
  const root = environment.SYSTEMROOT ?? environment.SystemRoot ?? String.raw`C:\Windows`;
  const powershell = path.win32.join(
    root,
    'System32',
    'WindowsPowerShell',
    'v1.0',
    'powershell.exe',
  );
  if (exists(powershell)) return { shell: 'powershell.exe' };
  log.info('PowerShell not available, falling back to cmd.exe');
  return { shell: 'cmd.exe' };
}

/**
 * Returns undefined only if the user has no PATH of their own. Any other failure throws, because writing a new value
 * would then lose the old one.
 */
async function readUserPath(run: RunProgram): Promise<string | undefined> {
  const answer = await run('reg', ['query', environmentKey, '/v', 'Path'], options);
  if (answer.exitCode === 0 && !answer.truncated) {
    const value = /^\s*Path\s+REG_(?:EXPAND_)?SZ(?:\s+(.*?))?\s*$/im.exec(answer.stdout);
    if (value) return value[1] ?? '';
    throw new Error('The user PATH cannot be read');
  }
  // The registry tool answers 1 for a missing value and for a missing permission, so the whole key is read.
  const all = await run('reg', ['query', environmentKey], options);
  const isMissing =
    answer.exitCode === 1 &&
    all.exitCode === 0 &&
    !all.truncated &&
    !/^\s*Path\s+REG_/im.test(all.stdout);
  if (isMissing) return undefined;
  throw new Error(answer.stderr.trim() || 'The user PATH cannot be read');
}
