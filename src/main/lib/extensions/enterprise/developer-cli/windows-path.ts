import * as z from 'zod';
import { toPowerShellArguments } from '#main/lib/system/platform/powershell.ts';
import { readProgramOutput } from '#main/lib/system/program-output.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface RegistryDeps {
  run: RunProgram;
  log: CategoryLogger;
}

const environmentKey = String.raw`HKCU\Environment`;
const options = { timeout: 10_000 };

/** The registry tool prints in an old code page, which loses the letters of many folder names. */
const readPathScript = String.raw`
[Console]::OutputEncoding = [Text.Encoding]::UTF8
$key = Get-Item 'HKCU:\Environment'
@{ path = $key.GetValue('Path', $null, 'DoNotExpandEnvironmentNames') } | ConvertTo-Json -Compress`;

const pathSchema = z.object({ path: z.string().nullable() });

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

/**
 * Returns undefined only if the user has no PATH of their own. Any other failure throws, because writing a new value
 * would then lose the old one.
 */
async function readUserPath(run: RunProgram): Promise<string | undefined> {
  const args = toPowerShellArguments(readPathScript, {});
  const output = await readProgramOutput(run, resolvePowerShellExecutable(), args);
  return pathSchema.parse(JSON.parse(output.trim())).path ?? undefined;
}
