import type { GlobalKeyEvent, GlobalShortcuts } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

interface Deps {
  watchKeys: GlobalShortcuts['watchKeys'];
  log: CategoryLogger;
}

/** Shares one system-wide key watch between its consumers, on Windows and Linux. */
export class GlobalInputHook {
  readonly #deps: Deps;
  readonly #keys = new Emitter<GlobalKeyEvent>();
  readonly #consumers = new Set<string>();
  readonly #starting = new SingleFlight<string, boolean>();
  #stop: Dispose | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly onKey = this.#keys.on;

  /** Starts the watch at most once per process. Resolves to false if the system does not offer it. */
  async ensureGlobalInputHookStarted(consumer: string): Promise<boolean> {
    const { log } = this.#deps;
    if (this.#stop) log.debug('Global input hook reused', { consumer });
    const isStarted =
      this.#stop !== undefined || (await this.#starting.run('', () => this.#start(consumer)));
    if (isStarted) this.#consumers.add(consumer);
    return isStarted;
  }

  /** The watch itself keeps running, because some systems cannot start it twice. */
  release(consumer: string): void {
    this.#consumers.delete(consumer);
  }

  dispose(): void {
    this.#stop?.();
    this.#stop = undefined;
    this.#consumers.clear();
  }

  async #start(consumer: string): Promise<boolean> {
    const { watchKeys, log } = this.#deps;
    try {
      const stop = await watchKeys((event) => {
        if (this.#consumers.size > 0) this.#keys.emit(event);
      });
      if (!stop) throw new Error('The system does not report keys');
      this.#stop = stop;
      log.info('Global input hook started', { consumer });
      return true;
    } catch (error) {
      log.warn('Failed to start the global input hook', { consumer, error: errorMessage(error) });
      return false;
    }
  }
}
