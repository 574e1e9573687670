import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram, type RunProgram } from '#main/lib/system/run-program.ts';
import { resolvePowerShellExecutable } from '#platform/system/powershell.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  platform: string;
  runProgram: RunProgram;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

const timeout = 10_000;
const louder = 'set volume output volume ((output volume of (get volume settings)) + 6)';
/** 175 is the virtual key that raises the volume. */
const pressVolumeUp = '(New-Object -ComObject WScript.Shell).SendKeys([char]175)';

/** Raises the volume of the system by one step. Never rejects. Does nothing on other systems than macOS and Windows. */
export async function simulateVolumeUp(
  deps: Deps = {
    platform: process.platform,
    runProgram,
    log: createCategoryLogger('ZuzMic'),
  },
): Promise<void> {
  const run = async (file: string, args: string[], failure: string): Promise<void> => {
    const { exitCode, stderr } = await deps.runProgram(file, args, { timeout });
    if (exitCode !== 0) deps.log.warn(failure, { exitCode, error: stderr.trim() });
  };
  if (deps.platform === 'darwin') {
    const failure = 'Failed to simulate VolumeUp via osascript';
    await run('/usr/bin/osascript', ['-e', louder], failure);
  } else if (deps.platform === 'win32') {
    deps.log.info('Simulating VolumeUp on Windows via PowerShell SendKeys');
    const args = ['-NoProfile', '-Command', pressVolumeUp];
    const failure = 'Failed to simulate VolumeUp via PowerShell';
    await run(resolvePowerShellExecutable(), args, failure);
  }
}
