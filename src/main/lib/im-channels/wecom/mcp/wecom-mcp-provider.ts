import { isIdentityHostScopeCurrent } from '#main/auth/identity/host-scope.ts';
import { isIdentityPaused, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { WecomPoolEntry } from './pool-entry.ts';
import { type ProviderGuard, WecomMcpServer } from './wecom-mcp-server.ts';

interface Deps {
  poolEntry: Pick<WecomPoolEntry, 'register' | 'remove'>;
  fetch: typeof globalThis.fetch;
  configEndpoint?: string;
  log: CategoryLogger;
}

interface RunningProvider {
  scope: LocalIdentityScope;
  register: () => Promise<boolean>;
  /** Resolves to whether the pool has the provider. */
  registered: Promise<boolean>;
  stop: () => Promise<void>;
}

/** Runs the provider of WeCom's tools for the bot that is connected. */
export class WecomMcpProviders {
  readonly #deps: Deps;
  #running: RunningProvider | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Returns the operation that stops the provider. `scopeRunner` runs a step as the channel's identity, and throws once
   * the channel has stopped.
   */
  startIdentityWecomMcpProvider(
    botId: string,
    secret: string,
    scopeRunner: ProviderGuard,
  ): () => Promise<void> {
    const { poolEntry, log } = this.#deps;
    const scope = scopeRunner(requireChatIdentityScope);
    let isStopped = false;
    const guard: ProviderGuard = (step) => {
      if (isStopped) throw new CodedError('IDENTITY_CHANNEL_GENERATION_STALE');
      return scopeRunner(step);
    };
    const server = new WecomMcpServer(botId, secret, guard, this.#deps);
    const register = async (): Promise<boolean> => {
      await new Promise(setImmediate);
      try {
        await guard(() => poolEntry.register(scope, server, guard));
        return true;
      } catch (error) {
        log.warn('Identity WeCom MCP registration failed', { error: errorMessage(error) });
        return false;
      }
    };
    const running: RunningProvider = {
      scope,
      register,
      registered: register(),
      stop: async () => {
        isStopped = true;
        if (this.#running === running) this.#running = undefined;
        try {
          await server.disconnect();
          await running.registered;
        } finally {
          if (isIdentityHostScopeCurrent(scope)) await poolEntry.remove(scope);
        }
      },
    };
    this.#running = running;
    return () => running.stop();
  }

  /** Registers the provider again if that has failed, for example because there was no network. */
  async refreshWecomMcpProvider(): Promise<void> {
    const running = this.#running;
    const earlier = running?.registered;
    if (!running || (await earlier) || this.#running !== running) return;
    // Another caller can have begun meanwhile.
    if (running.registered === earlier) running.registered = running.register();
    await running.registered;
  }

  /** Stops the provider of an identity that has left. That of the next one may be running already. */
  async teardownWecomMcpProvider(): Promise<void> {
    const running = this.#running;
    if (!running || isIdentityHostScopeCurrent(running.scope) || isIdentityPaused(running.scope))
      return;
    await running.stop();
  }
}
