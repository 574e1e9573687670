import {
  assertLocalIdentityScope,
  requireChatIdentityScope,
  runWithChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import { errorMessage } from '#shared/errors.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { isAcpHostEnabled, setAcpHostConnectionScope } from '../gateway/remote-access.ts';
import type { AcpHostRuntime } from './acp-host-runtime.ts';

type Assemble = () => Promise<AcpHostRuntime>;

interface Deps {
  isEnabled: () => boolean;
  /** Names the account that other devices may connect to. */
  setConnectionScope: (scope: LocalIdentityScope | undefined) => void;
  log: CategoryLogger;
}

/** Runs the service that other devices connect to, while remote access is switched on. */
export class AcpHost {
  readonly #deps: Deps;
  #running: { runtime: AcpHostRuntime; scope: LocalIdentityScope } | undefined;
  #starting: Promise<AcpHostRuntime | undefined> | undefined;
  #stopping: Promise<void> | undefined;
  /** Increases when the host is stopped, so that a start in progress is discarded. */
  #generation = 0;
  #failureCode: string | undefined;
  #retry: NodeJS.Timeout | undefined;
  #retries = 0;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get runtime(): AcpHostRuntime | undefined {
    return this.#running?.runtime;
  }

  /** The message of the last start's failure. */
  get failureCode(): string | undefined {
    return this.#failureCode;
  }

  /**
   * Returns the running service, starting it if necessary. Returns undefined if it is off or cannot start. It then tries again
   * until it is stopped.
   */
  async start(assemble: Assemble): Promise<AcpHostRuntime | undefined> {
    clearTimeout(this.#retry);
    if (!this.#deps.isEnabled()) return undefined;
    const scope = requireChatIdentityScope();
    if (this.#running && !isSameIdentityScope(this.#running.scope, scope)) void this.stop();
    // Only one service can answer at a time.
    while (this.#stopping) await this.#stopping;
    if (this.#running) return this.#running.runtime;
    this.#starting ??= this.#start(assemble, scope).finally(() => (this.#starting = undefined));
    return this.#starting;
  }

  /** Ends the service. A start in progress is discarded. */
  stop(): Promise<void> {
    this.#generation += 1;
    clearTimeout(this.#retry);
    const running = this.#running;
    const stopping = Promise.all([
      this.#stopping,
      this.#starting,
      running && this.#dispose(running.runtime),
    ]).then(() => {
      if (this.#stopping === stopping) this.#stopping = undefined;
    });
    this.#running = undefined;
    this.#stopping = stopping;
    this.#deps.setConnectionScope(undefined);
    return stopping;
  }

  async #dispose(runtime: AcpHostRuntime): Promise<void> {
    try {
      await runtime.dispose();
    } catch (error) {
      this.#deps.log.error('Failed to stop ACP host', { error: errorMessage(error) });
    }
  }

  async #start(assemble: Assemble, scope: LocalIdentityScope): Promise<AcpHostRuntime | undefined> {
    const generation = this.#generation;
    const { log } = this.#deps;
    try {
      const runtime = await assemble();
      let isWanted = false;
      try {
        assertLocalIdentityScope(scope);
        isWanted = generation === this.#generation && this.#deps.isEnabled();
      } finally {
        if (!isWanted) await this.#dispose(runtime);
      }
      if (!isWanted) return undefined;
      this.#running = { runtime, scope };
      this.#failureCode = undefined;
      this.#retries = 0;
      this.#deps.setConnectionScope(scope);
      log.info('ACP host started', { runtimeId: runtime.runtimeId });
      return runtime;
    } catch (error) {
      log.error('Failed to start ACP host', { error: errorMessage(error) });
      if (generation !== this.#generation) return undefined;
      this.#failureCode = errorMessage(error);
      const startAgain = async (): Promise<void> => {
        await waitForChatIdentityScope(scope);
        if (generation !== this.#generation) return;
        await runWithChatIdentityScope(scope, () => this.start(assemble));
      };
      const delay = backoffDelay(this.#retries++, { firstMs: 1000, maxMs: 60_000 });
      this.#retry = setTimeout(() => {
        startAgain().catch((reason: unknown) =>
          log.debug('Gave up starting ACP host', { error: errorMessage(reason) }),
        );
      }, delay).unref();
      return undefined;
    }
  }
}

let host: AcpHost | undefined;

function getAcpHost(): AcpHost {
  host ??= new AcpHost({
    isEnabled: isAcpHostEnabled,
    setConnectionScope: setAcpHostConnectionScope,
    log: createCategoryLogger('SessionSdk'),
  });
  return host;
}

/** Starts the service for other devices if the user has switched remote access on. */
export function bootstrapAcpHostIfEnabled({
  assemble,
}: {
  assemble: Assemble;
}): Promise<AcpHostRuntime | undefined> {
  return getAcpHost().start(assemble);
}

export const stopAcpHost = (): Promise<void> => getAcpHost().stop();
export const getAcpHostRuntime = (): AcpHostRuntime | undefined => getAcpHost().runtime;
export const getAcpHostBootstrapFailureCode = (): string | undefined => getAcpHost().failureCode;
