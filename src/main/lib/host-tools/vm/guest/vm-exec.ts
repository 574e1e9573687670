import { quoteForBash } from '#main/lib/permissions/shell-commands/quote-for-bash.ts';
import type { RunOptions, RunProgram, RunResult } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmLayout } from '../vm-layout.ts';
import { getVmMountPath } from '../vm-paths.ts';

interface Deps {
  layout: VmLayout;
  runProgram: RunProgram;
  log: CategoryLogger;
}

const mountHelperPath = '/usr/local/bin/dovri-mount';
const mountTimeoutSeconds = 30;
/** The VM program gets this long to report a command's time-out itself. */
const exitGraceSeconds = 5;

/** Runs commands in the guest, and mounts the host's folders there. */
export class VmExec {
  readonly #deps: Deps;
  #mounts = new Map<string, { vmPath: string; mountedDirs: readonly string[]; readOnly?: true }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  buildExecArgs(command: string, timeoutSeconds: number): string[] {
    const socket = this.#deps.layout.getExecSocketPath();
    return ['exec', '--socket', socket, '--timeout', String(timeoutSeconds), command];
  }

  runRirod(args: string[], options: RunOptions): Promise<RunResult> {
    const { layout, runProgram } = this.#deps;
    const cwd = layout.getVirtualhostDir();
    return runProgram(layout.getProgramPath(), args, { cwd, ...options });
  }

  /** Returns the command's standard output. Throws unless it exits with 0. */
  async execInVm(command: string, timeoutSeconds: number): Promise<string> {
    const timeout = (timeoutSeconds + exitGraceSeconds) * 1000;
    const args = this.buildExecArgs(command, timeoutSeconds);
    const { exitCode, stdout, stderr } = await this.runRirod(args, { timeout });
    if (exitCode === 0) return stdout;
    throw new Error(`rirod exec exited with code ${exitCode}: ${stderr || stdout}`);
  }

  async isExecSocketConnectable(): Promise<boolean> {
    const args = this.buildExecArgs('echo ok', 5);
    const { exitCode, stdout } = await this.runRirod(args, { timeout: 8000 });
    return exitCode === 0 && stdout.trim() === 'ok';
  }

  /** Mounts the directories unless they are mounted, and returns the mount path. Returns undefined on failure. */
  async ensureVmMounts(
    cwd: string | undefined,
    additionalDirectories: readonly string[] = [],
    { readOnly }: { readOnly?: true } = {},
  ): Promise<string | undefined> {
    if (!cwd) return undefined;
    const { log } = this.#deps;
    // Holding on to this map keeps a mount that ends after a stop out of the next machine's cache.
    const mounts = this.#mounts;
    const cached = mounts.get(cwd);
    if (cached && (readOnly || !cached.readOnly)) {
      const added = additionalDirectories.filter((each) => !cached.mountedDirs.includes(each));
      if (added.length === 0) {
        log.debug('Mount cache hit', { cwd });
        return cached.vmPath;
      }
      log.info('Mount cache invalidated due to new additionalDirectories', { added });
    }
    const request = quoteForBash(JSON.stringify({ cwd, additionalDirectories, readOnly }));
    log.info('Triggering dynamic mount', { cwd });
    try {
      const command = `echo ${request} | ${mountHelperPath}`;
      const output = await this.execInVm(command, mountTimeoutSeconds);
      const vmPath = getVmMountPath(cwd);
      mounts.set(cwd, { vmPath, mountedDirs: [...additionalDirectories], readOnly });
      log.info('Dynamic mount completed', { vmPath, output: output.trim() });
      return vmPath;
    } catch (error) {
      log.warn('Dynamic mount failed (best-effort)', { cwd, error: errorMessage(error) });
      return undefined;
    }
  }

  clearMountCache(): void {
    this.#mounts = new Map();
  }
}
