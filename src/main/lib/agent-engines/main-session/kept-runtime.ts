import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { QueryRuntime } from './query-runtime.ts';

const idleLimit = 30 * 60_000;

/** An agent that stays ready between its turns, until nobody has needed it for long. */
export class KeptRuntime {
  readonly runtime: QueryRuntime;
  readonly #onIdle: () => void;
  readonly #log: CategoryLogger;
  #idleTimer: NodeJS.Timeout | undefined;
  #needsPluginReload = false;

  constructor(runtime: QueryRuntime, { onIdle, log }: { onIdle: () => void; log: CategoryLogger }) {
    this.runtime = runtime;
    this.#onIdle = onIdle;
    this.#log = log;
    this.rest();
  }

  /** What has waited for the end of a turn can happen now. */
  rest(): void {
    this.#reloadChangedPlugins();
    clearTimeout(this.#idleTimer);
    this.#idleTimer = setTimeout(() => {
      const { hasRunningTurn, hasBackgroundTasks } = this.runtime;
      if (!hasRunningTurn && !hasBackgroundTasks) this.#onIdle();
    }, idleLimit).unref();
  }

  /** An agent at work hears of them when it is done. */
  reloadPlugins(): void {
    this.#needsPluginReload = true;
    this.#reloadChangedPlugins();
  }

  dispose(): void {
    clearTimeout(this.#idleTimer);
  }

  #reloadChangedPlugins(): void {
    const { runtime } = this;
    if (!this.#needsPluginReload || runtime.isClosed || runtime.hasRunningTurn) return;
    this.#needsPluginReload = false;
    runtime.reloadPlugins().catch((error: unknown) => {
      const facts = { subChat: runtime.subChatId.slice(-8), error: errorMessage(error) };
      this.#log.warn('Main session plugin reload failed', facts);
    });
  }
}
