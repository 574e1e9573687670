import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { CodedError } from '#shared/errors.ts';
import { normalizeLocalWindowsDirectory } from '../artifacts/windows-paths.ts';

export interface WindowsCommandDeps {
  environment: NodeJS.ProcessEnv;
  runProgram: RunProgram;
  isRegularFile: (file: string) => Promise<boolean>;
}

const thisComputer: WindowsCommandDeps = {
  environment: process.env,
  runProgram,
  async isRegularFile(file) {
    const status = await lstat(file).catch(() => undefined);
    return status?.isFile() ?? false;
  },
};

const defaultTimeoutMs = 5000;
const maxOutput = 8 * 1024 * 1024;

/** Returns the system's own programs by their full paths, so that no program of that name on the search path runs. */
export function trustedWindowsExecutables(environment = process.env): {
  powershell: string;
  /** Where the driver may have installed the tool. */
  nvidiaSmi: readonly string[];
} {
  const { win32 } = path;
  const root = systemRoot(environment);
  return {
    powershell: win32.join(root, 'System32', 'WindowsPowerShell', 'v1.0', 'powershell.exe'),
    nvidiaSmi: [
      win32.join(root, 'System32', 'nvidia-smi.exe'),
      win32.join(
        win32.parse(root).root,
        'Program Files',
        'NVIDIA Corporation',
        'NVSMI',
        'nvidia-smi.exe',
      ),
    ],
  };
}

/** Runs the system's PowerShell without a shell or a window. Throws if it fails, takes too long or writes too much. */
export async function runStandaloneWindowsCommand(
  args: readonly string[],
  timeout = defaultTimeoutMs,
  deps = thisComputer,
): Promise<{ stdout: string; stderr: string }> {
  const root = normalizeLocalWindowsDirectory(systemRoot(deps.environment), 'Windows system root');
  const { powershell } = trustedWindowsExecutables({ SystemRoot: root });
  if (!(await deps.isRegularFile(powershell))) {
    throw failure('Windows PowerShell is not a regular local file');
  }
  const result = await deps.runProgram(powershell, [...args], { timeout, maxOutput });
  const { exitCode, timedOut, truncated, stdout, stderr } = result;
  if (timedOut) throw failure(`Windows PowerShell did not finish within ${timeout} ms`);
  if (truncated) throw failure('Windows PowerShell wrote more than 8 MiB');
  if (exitCode !== 0) {
    throw failure(`Windows PowerShell failed with exit code ${exitCode}: ${stderr.trim()}`);
  }
  return { stdout, stderr };
}

function systemRoot({ SystemRoot, WINDIR }: NodeJS.ProcessEnv): string {
  return SystemRoot || WINDIR || String.raw`C:\Windows`;
}

function failure(message: string): CodedError {
  return new CodedError('WINDOWS_COMMAND_FAILED', { message });
}
