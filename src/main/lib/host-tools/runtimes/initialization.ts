import { untilAborted } from '#shared/async/abort.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ShellExecutionEnvironment } from '../shell/execution-environment.ts';
import type { HostRuntimes } from './host-runtimes.ts';
import type { HostRuntimeStatus } from './preparation-service.ts';

interface Deps {
  runtimes: Omit<HostRuntimes, 'findManagedPythonDirectory'>;
  readShellEnvironment: () => Promise<{ PATH?: string }>;
  log: CategoryLogger;
}

/** Prepares the runtimes once, in the background. A failure never blocks a turn. */
export class HostRuntimeInitialization {
  readonly #deps: Deps;
  #initialization: Promise<string[]> | undefined;
  #running = false;
  #startupFailure: string | undefined;
  /** Ends the wait for the sidebar, which never appears in a start without a window. */
  #startNow: (() => void) | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Begins once the sidebar is ready or a command needs the runtimes, so that the first screen loads first. */
  startHostRuntimeInitialization(sidebarReady?: Promise<unknown>): Promise<string[]> {
    this.#initialization ??= this.#initialize(sidebarReady);
    return this.#initialization;
  }

  getHostRuntimeInitializationStatus(): HostRuntimeStatus {
    const status = this.#readPreparationStatus();
    if (status.phase === 'ready' || status.phase === 'unsupported') return status;
    if (this.#running) return { ...status, phase: 'preparing', canRetry: false };
    if (this.#startupFailure) return { ...status, phase: 'failed', error: this.#startupFailure };
    return this.#initialization && status.phase === 'idle'
      ? { ...status, phase: 'failed' }
      : status;
  }

  /** Prepares again what has failed. Commands do not wait for it, and get each runtime once it is there. */
  async retryHostRuntimePreparation(): Promise<HostRuntimeStatus> {
    const { phase, canRetry } = this.getHostRuntimeInitializationStatus();
    if (phase === 'failed' && canRetry) await this.#initialize();
    return this.getHostRuntimeInitializationStatus();
  }

  /** Aborting ends the wait, but not the initialisation. */
  async waitForHostRuntimeInitialization(
    environment: ShellExecutionEnvironment,
    signal?: AbortSignal,
  ): Promise<string[]> {
    if (environment !== 'local' && environment !== 'vzx') return [];
    try {
      signal?.throwIfAborted();
      this.#startNow?.();
      if (this.#initialization) await untilAborted(this.#initialization, signal);
      return this.#readPreparedPaths();
    } catch (reason) {
      throw reason ?? new Error('会话已取消');
    }
  }

  async #initialize(sidebarReady?: Promise<unknown>): Promise<string[]> {
    const { runtimes, readShellEnvironment, log } = this.#deps;
    this.#running = true;
    this.#startupFailure = undefined;
    try {
      if (sidebarReady) {
        await Promise.race([
          sidebarReady,
          new Promise<void>((resolve) => (this.#startNow = resolve)),
        ]);
      }
      const { phase, canRetry } = runtimes.getHostRuntimePreparationStatus();
      if (phase === 'unsupported') return [];
      if (phase !== 'ready' && canRetry) {
        return await runtimes.prepareHostRuntimes((await readShellEnvironment()).PATH ?? '');
      }
      await runtimes.ensurePreparedHostRuntimeCommandAliases();
      return runtimes.getPreparedHostRuntimePaths();
    } catch (error) {
      this.#startupFailure = errorMessage(error);
      log.warn('后台环境初始化失败', { error });
      return this.#readPreparedPaths();
    } finally {
      this.#running = false;
    }
  }

  #readPreparationStatus(): HostRuntimeStatus {
    try {
      return this.#deps.runtimes.getHostRuntimePreparationStatus();
    } catch (error) {
      return { phase: 'failed', canRetry: false, error: errorMessage(error) };
    }
  }

  #readPreparedPaths(): string[] {
    try {
      return this.#deps.runtimes.getPreparedHostRuntimePaths();
    } catch {
      // There is no release for this processor, which the initialisation reports.
      return [];
    }
  }
}

let current: HostRuntimeInitialization | undefined;

export function registerHostRuntimeInitialization(
  initialization: HostRuntimeInitialization,
): Dispose {
  current = initialization;
  return () => (current = undefined);
}

/** Returns undefined on a system for which the application supplies no runtimes. */
export function findHostRuntimeInitialization(): HostRuntimeInitialization | undefined {
  return current;
}
