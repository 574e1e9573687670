import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { errorName } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelGateway } from './model-gateway.ts';
import {
  assertWorksWithoutProxy,
  type EngineModelConnection,
  type EngineRouteInput,
  resolveEngineProviderKind,
} from '../models/engine-model-connection.ts';
import { RuntimeModelConnectionUnavailableError } from '../model-connections/model-connection.ts';
import { TokenEndpointServer } from './token-endpoint.ts';
import { buildEngineAuthCommand } from './token-helper.ts';

interface Deps {
  scope: LocalIdentityScope;
  gateway: Pick<ModelGateway, 'origin' | 'acquire' | 'getCachedMaasTokenTtlMs'>;
  ensureHelperWrapper: () => Promise<string>;
  log: CategoryLogger;
}

/**
 * Connects engines that cannot use the model proxy straight to the gateway, so they hold their session's real key.
 * An instance serves one identity, and its token endpoint only the sessions that it has connected.
 */
export class DirectGatewayConnections {
  readonly #deps: Deps;
  readonly #liveSessions = new Set<string>();
  readonly #endpoint: TokenEndpointServer;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#endpoint = new TokenEndpointServer({
      findKey: async (sessionId, appModeId) =>
        this.#liveSessions.has(sessionId)
          ? this.resolveEngineMaasAccessKey(sessionId, { appModeId })
          : undefined,
      log: deps.log,
    });
  }

  async resolveEngineMaasConnection(
    route: EngineRouteInput,
    sessionId: string,
    appModeId?: string,
  ): Promise<EngineModelConnection> {
    assertWorksWithoutProxy(route);
    const apiKey = await this.resolveEngineMaasAccessKey(sessionId, { appModeId });
    assertEngineMaasReady(apiKey);
    const auth = await this.#tryAuth(sessionId, appModeId);
    assertLocalIdentityScope(this.#deps.scope);
    this.#liveSessions.add(sessionId);
    return {
      baseUrl: this.getEngineMaasApiBaseUrl(),
      apiKey,
      ...resolveEngineProviderKind(route),
      ...(auth && { auth }),
      preserveReasoningItemIds: true,
    };
  }

  getEngineMaasApiBaseUrl(): string {
    return `${this.#deps.gateway.origin}/v1`;
  }

  async resolveEngineMaasAccessKey(
    sessionId: string,
    { appModeId }: { appModeId?: string },
  ): Promise<string | undefined> {
    const { gateway, scope } = this.#deps;
    return (await gateway.acquire({ scope, sessionId, appModeId, reason: 'request' })).token;
  }

  async ensureEngineMaasTokenEndpoint(
    sessionId: string,
    appModeId?: string,
  ): Promise<{ url: string; authToken: string }> {
    const { baseUrl, authToken } = await this.#endpoint.ensureTokenEndpointServer();
    const query = new URLSearchParams({
      session_id: sessionId,
      ...(appModeId && { app_mode: appModeId }),
    });
    return { url: `${baseUrl}?${query.toString()}`, authToken };
  }

  /** Stops serving the session's key. */
  release(sessionId: string): void {
    this.#liveSessions.delete(sessionId);
  }

  close(): Promise<void> {
    this.#liveSessions.clear();
    return this.#endpoint.close();
  }

  async #tryAuth(sessionId: string, appModeId?: string): Promise<EngineModelConnection['auth']> {
    const { gateway, scope, ensureHelperWrapper, log } = this.#deps;
    try {
      const { url, authToken } = await this.ensureEngineMaasTokenEndpoint(sessionId, appModeId);
      const ttlMs = gateway.getCachedMaasTokenTtlMs({ scope, sessionId, appModeId });
      const command = buildEngineAuthCommand(await ensureHelperWrapper(), ttlMs);
      return { command, tokenUrl: url, tokenAuth: authToken };
    } catch (error) {
      const details = { errorName: errorName(error) };
      log.warn('token endpoint unavailable; falling back to static apiKey', details);
      return undefined;
    }
  }
}

function assertEngineMaasReady(key: string | undefined): asserts key is string {
  if (!key) throw new RuntimeModelConnectionUnavailableError('The model gateway issued no key');
}
