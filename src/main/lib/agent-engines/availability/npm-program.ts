import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import type { EngineLaunchConfig } from './engine-manifest.ts';

/** Matches the last command of the batch file, which passes all arguments to the package's file. */
const startedFile = /"%(?:~dp0|dp0%)\\([^"]+)"\s+%\*/;

/**
 * Returns what the batch file of a globally installed npm package starts. On Windows npm installs no ".exe" for it, and
 * Node starts batch files only through a shell.
 */
export function readNpmProgram(
  batchFile: string,
): Pick<EngineLaunchConfig, 'binaryPath' | 'args'> | undefined {
  const text = existsSync(batchFile) ? readFileSync(batchFile, 'utf8') : '';
  const [, target] = startedFile.exec(text) ?? [];
  const file = target && path.join(path.dirname(batchFile), ...target.split('\\'));
  if (!file || !existsSync(file)) return undefined;
  if (/\.exe$/i.test(file)) return { binaryPath: file, args: [] };
  return { binaryPath: process.execPath, args: [file] };
}
