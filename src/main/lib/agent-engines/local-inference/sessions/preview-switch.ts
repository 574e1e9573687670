import path from 'node:path';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  platform?: string;
  environment?: NodeJS.ProcessEnv;
  runProgram?: RunProgram;
  log?: Pick<CategoryLogger, 'debug'>;
}

const previewKey = String.raw`HKLM\SOFTWARE\NuvikWork\LocalModelPreview`;

/** Returns whether an administrator has switched on the model on this device before its general release. */
export async function isWindowsLocalModelRegistryEnabled({
  platform = process.platform,
  environment = process.env,
  runProgram: run = runProgram,
  log = createCategoryLogger('LocalInference'),
}: Deps = {}): Promise<boolean> {
  const root = environment.SystemRoot ?? environment.windir;
  if (platform !== 'win32' || !root) return false;
  const program = path.win32.join(root, 'System32', 'reg.exe');
  const args = ['query', previewKey, '/v', 'enable', '/reg:64'];
  try {
    const { exitCode, stdout, stderr } = await run(program, args, {
      timeout: 3000,
      maxOutput: 64 * 1024,
    });
    if (exitCode === 0) {
      const [, value] = /^[ \t]*enable[ \t]+REG_SZ[ \t]+(.*)$/im.exec(stdout) ?? [];
      return value?.trim() === '1';
    }
    log.debug('Local model preview registry value unavailable', { error: stderr.trim() });
  } catch (error) {
    log.debug('Failed to query local model preview registry value', { error: errorMessage(error) });
  }
  return false;
}
