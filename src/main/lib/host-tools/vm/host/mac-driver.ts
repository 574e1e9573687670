import type { RunProgram } from '#main/lib/system/run-program.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { VmLayout } from '../vm-layout.ts';
import type { SpawnInTerminal, TerminalChild } from './pseudo-terminal.ts';
import { systemToolTimeoutMs, type VmDriver, type VmLaunch } from './vm-driver.ts';

interface Deps {
  layout: VmLayout;
  runProgram: RunProgram;
  spawnInTerminal: SpawnInTerminal;
  kill: (pid: number, signal: NodeJS.Signals) => void;
  delay: (milliseconds: number) => Promise<void>;
  log: CategoryLogger;
}

const terminationGraceMs = 2000;

/** Runs the VM program as a child process. The guest's console needs a pseudo-terminal. */
export class MacVmDriver implements VmDriver {
  readonly #deps: Deps;
  #child: TerminalChild | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async launch({ args, onOutput }: VmLaunch): Promise<void> {
    const { layout, spawnInTerminal } = this.#deps;
    const program = layout.getProgramPath();
    const child = await spawnInTerminal(program, ['run', ...args], layout.getVirtualhostDir());
    this.#child = child;
    let partial = '';
    child.onData((text) => {
      const lines = (partial + text).split(/\r?\n/);
      partial = lines.pop() ?? '';
      for (const line of lines) onOutput(line);
    });
    child.onExit(() => {
      if (partial) onOutput(partial);
      if (this.#child === child) this.#child = undefined;
    });
  }

  async isVirtualHostRunning(): Promise<boolean> {
    return this.#child !== undefined || (await this.#findProcesses()).length > 0;
  }

  stop(): Promise<void> {
    return this.#stopRirodMac();
  }

  /** Also ends a machine that an earlier run of the application has left behind. */
  async #stopRirodMac(): Promise<void> {
    this.#child?.kill();
    this.#child = undefined;
    if (await this.#signalAll('SIGTERM')) {
      await this.#deps.delay(terminationGraceMs);
      await this.#signalAll('SIGKILL');
    }
    this.#deps.log.info('rirod stopped');
  }

  /** Returns whether there was a process to signal. */
  async #signalAll(signal: NodeJS.Signals): Promise<boolean> {
    const pids = await this.#findProcesses();
    for (const pid of pids) {
      try {
        this.#deps.kill(pid, signal);
      } catch (error) {
        this.#deps.log.debug('Failed to signal rirod', { pid, error: errorMessage(error) });
      }
    }
    return pids.length > 0;
  }

  /** Compares executables, because a match on command lines would also hit programs that merely name the file. */
  async #findProcesses(): Promise<number[]> {
    const { layout, runProgram } = this.#deps;
    const options = { timeout: systemToolTimeoutMs };
    const { stdout } = await runProgram('/bin/ps', ['-axww', '-o', 'pid=,comm='], options);
    return Array.from(stdout.matchAll(/^ *(\d+) +(.+)$/gm))
      .filter(([, , executable]) => executable === layout.getProgramPath())
      .map(([, pid]) => Number(pid));
  }
}
