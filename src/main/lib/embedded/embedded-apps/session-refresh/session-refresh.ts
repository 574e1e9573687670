import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { canonicalJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { OnlineTarget } from '../guests/online-targets.ts';
import type { CookieSnapshot } from './cookies-and-delays.ts';
import { reloadParamsSchema, startReloadStrategy } from './reload-strategy.ts';

/** What a strategy may use. */
export interface RefreshHost {
  logger: Pick<CategoryLogger, 'info' | 'warn'>;
  isEmbeddedAppsVisible: () => boolean;
  resolveTarget: (route: string) => OnlineTarget | null;
  resolveTargetByPath: (path: string) => OnlineTarget | null;
  /** Changes whenever another identity signs in. */
  readAuthGeneration: () => string;
  onIdentityChanged: (listener: () => void) => Dispose;
  /** Never fails. */
  readCookieSnapshot: (url: string, names: readonly string[]) => Promise<CookieSnapshot>;
  loadInHiddenWindow: (target: OnlineTarget) => Promise<void>;
  notifyRefreshed: (event: { embeddedAppId: string; refreshGeneration: number }) => void;
  track: (event: string, properties: Record<string, unknown>) => void;
  readLastSuccessAt: (url: string) => number | null;
  writeLastSuccessAt: (url: string, time: number) => void;
  now: () => number;
  setTimeout: (callback: () => void, ms: number) => unknown;
  /** Ignores a timer that is not there. */
  clearTimeout: (timer: unknown) => void;
}

export interface RunningStrategy {
  onAppActivated: () => void;
  onSystemResumed: () => void;
  stop: () => void;
}

/** What the product profile says. */
export interface RefreshPolicy {
  id: string;
  params?: Record<string, unknown>;
}

const defaultStrategyId = 'baseline';

/** Starts each strategy, or returns undefined if its parameters are invalid. */
const strategies: Readonly<
  Record<string, (params: unknown) => ((host: RefreshHost) => RunningStrategy) | undefined>
> = {
  reload: (params) => {
    const { data } = reloadParamsSchema.safeParse(params);
    return data && ((host) => startReloadStrategy(host, data));
  },
};

interface Deps {
  readPolicy: () => RefreshPolicy | undefined;
  createHost: () => RefreshHost;
  onAppActivated: (listener: () => void) => Dispose;
  onSystemResumed: (listener: () => void) => Dispose;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

/** Runs the strategy that the product profile has chosen to keep embedded applications signed in. */
export class SessionRefresh {
  readonly #deps: Deps;
  #active: { signature: string; disposals: Dispose[] } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Applies the current profile. Nothing is refreshed if its parameters are invalid. */
  applyConfiguration(): void {
    const { readPolicy, createHost, onAppActivated, onSystemResumed, log } = this.#deps;
    const { id, params = {} } = readPolicy() ?? { id: defaultStrategyId };
    const start = Object.hasOwn(strategies, id) ? strategies[id]!(params) : undefined;
    if (!start) {
      if (id !== defaultStrategyId && this.#active) {
        const message = 'Embedded app session refresh disabled: params invalid (fail-closed)';
        log.warn(message, { strategy: id });
      }
      this.stop();
      return;
    }
    const signature = canonicalJson([id, params]);
    if (this.#active?.signature === signature) return;
    this.stop();
    try {
      const running = start(createHost());
      const disposals: Dispose[] = [
        running.stop,
        onAppActivated(running.onAppActivated),
        onSystemResumed(running.onSystemResumed),
      ];
      this.#active = { signature, disposals };
      log.info('Embedded app session refresh enabled', { strategy: id });
    } catch (error) {
      const fields = { strategy: id, error: errorMessage(error) };
      log.warn('Failed to start session refresh strategy', fields);
    }
  }

  stop(): void {
    disposeAll(this.#active?.disposals ?? []);
    this.#active = undefined;
  }
}
