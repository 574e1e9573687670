import path from 'node:path';
import { prepareSocketDirectory } from '#main/lib/mcp/gateway/ipc-endpoint.ts';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { mkdir } from 'node:fs/promises';

export interface DirectoryEnvironment {
  platform: NodeJS.Platform;
  runProgram: RunProgram;
  /** The Windows folder, from the environment. */
  systemRoot: string | undefined;
}

/** Creates the directory of the control interface, which only the current user may enter. */
export async function prepareControlDirectory(
  directory: string,
  environment: DirectoryEnvironment,
): Promise<void> {
  if (environment.platform !== 'win32') {
    await prepareSocketDirectory(path.join(directory, 'control.sock'));
    return;
  }
  await mkdir(directory, { recursive: true });
  await secureWindowsControlDirectory(directory, environment);
}

/** Leaves the directory to the current user of Windows. Throws if that fails. */
export async function secureWindowsControlDirectory(
  directory: string,
  { runProgram, systemRoot }: Omit<DirectoryEnvironment, 'platform'>,
): Promise<void> {
  if (!systemRoot) throw new Error('Windows system directory is unavailable');
  const inSystem = (name: string): string => path.win32.join(systemRoot, 'System32', name);
  const limits = { timeout: 5000, maxOutput: 65_536 };
  const user = await runProgram(inSystem('whoami.exe'), ['/user', '/fo', 'csv', '/nh'], limits);
  const sid = /S-1-\d+(?:-\d+)*/.exec(user.exitCode === 0 ? user.stdout : '')?.[0];
  if (!sid) throw new Error('Current Windows user SID is unavailable');
  const args = [directory, '/inheritance:r', '/grant:r', `*${sid}:(OI)(CI)F`];
  const { exitCode, stderr } = await runProgram(inSystem('icacls.exe'), args, limits);
  if (exitCode !== 0) throw new Error(`Failed to secure the control directory: ${stderr.trim()}`);
}
