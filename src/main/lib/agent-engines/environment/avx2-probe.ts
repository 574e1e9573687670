import { spawnSync } from 'node:child_process';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  /** Returns the program's output, or undefined if it could not be started. */
  runSync?: (file: string, args: string[]) => string | undefined;
  log: CategoryLogger;
}

/** PF_AVX2_INSTRUCTIONS_AVAILABLE of the Windows API. */
const featureId = 40;
const script = [
  `$type = Add-Type -PassThru -Name Cpu -MemberDefinition '[DllImport("kernel32.dll")] public static extern bool IsProcessorFeaturePresent(int feature);'`,
  `$type::IsProcessorFeaturePresent(${featureId})`,
].join('; ');
const args = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass', '-Command', script];

/** Finds out once whether the processor has AVX2, without which some engine programs crash on Windows. */
export class Avx2Probe {
  readonly #deps: Deps;
  #answer: boolean | null | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns null if Windows does not say. The first call blocks while PowerShell runs. */
  getWindowsAvx2Support(platform: string = process.platform): boolean | null {
    if (platform !== 'win32') return true;
    if (this.#answer === undefined) this.#answer = this.#probe();
    return this.#answer;
  }

  #probe(): boolean | null {
    const { runSync = runHidden, log } = this.#deps;
    for (const program of ['powershell.exe', 'pwsh.exe']) {
      const output = runSync(program, args)?.trim().toLowerCase();
      if (output === 'true' || output === 'false') return output === 'true';
    }
    log.warn('Unable to determine Windows AVX2 support', { featureId });
    return null;
  }
}

function runHidden(file: string, programArgs: string[]): string | undefined {
  const { error, stdout } = spawnSync(file, programArgs, {
    encoding: 'utf8',
    stdio: ['ignore', 'pipe', 'ignore'],
    windowsHide: true,
    timeout: 5000,
  });
  return error ? undefined : stdout;
}
