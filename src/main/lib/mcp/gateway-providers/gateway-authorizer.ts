import { sendWithRenewal } from '#main/auth/api/api-session.ts';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { CodedError } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { RemoteServerConfig } from '#shared/mcp/server-config.ts';
import {
  type AuthorizationAttempt,
  type AuthorizationOptions,
  type AuthorizedConnection,
  type ConnectorAuthorizer,
  mergeOAuthToken,
  parseConnectableConfig,
} from '../connectors/connector-auth.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { IdentityConnectorCredentials } from '../oauth/connector-credentials.ts';
import { wrapDirectoryPreparationTransport } from '../upstream/directory-preparation.ts';
import { getUpstreamRequestContext } from '../upstream/request-context.ts';
import type { GatewayCredentials } from './credentials.ts';
import { isGatewayOAuthUrlAllowed } from './definitions/environment-binding.ts';
import type { GatewayBindings } from './gateway-binding.ts';
import type { GatewayConfig, GatewayProfile } from './definitions/gateway-config.ts';
import { buildGatewayFetch } from './gateway-fetch.ts';
import { isKibuyMcpConnector } from './kibuy/connector.ts';
import { logKibuyMessage } from './kibuy/diagnostics.ts';
import { collectKibuyGatewayRequestHeaders } from './kibuy/request-headers.ts';
import type { GatewayProviderTokens } from './provider-tokens.ts';
import type { TokenProvider, TokenProviderRegistry } from './token-providers.ts';

/** The endpoints at which the user authorises a provider. */
export interface ProviderEndpoints {
  authorizationEndpoint: string;
  tokenEndpoint: string;
}

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'execution'>;
  credentials: Pick<IdentityConnectorCredentials, 'get' | 'set' | 'delete'>;
  bindings: GatewayBindings;
  providers: Pick<TokenProviderRegistry, 'resolveTokenProvider'>;
  tokens: GatewayProviderTokens;
  gatewayCredentials: GatewayCredentials;
  recoverAccountToken: (rejected: string, signal?: AbortSignal) => Promise<string | null>;
  /** Returns the connector's endpoints, which are discovered if it names none. */
  discoverEndpoints: (
    serverName: string,
    config: GatewayConfig,
  ) => Promise<ProviderEndpoints | undefined>;
  /** Signs the user in at the provider and stores the tokens under the record. */
  signIn: (
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
    client: ProviderEndpoints & { clientId: string },
  ) => Promise<void>;
  /** Notes the configuration with which a connector is about to connect. */
  setRunningConfig: (serverName: string, config: GatewayConfig) => void;
  log: CategoryLogger;
}

/** Authorises the connectors behind a gateway, and those whose token comes from a registered provider. */
export class GatewayAuthorizer implements ConnectorAuthorizer {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  handles({ config }: ConnectorRecord): boolean {
    return config.authType === 'gateway-oauth' || config.authType === 'dynamic-token';
  }

  async prepare(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    fetch: NetworkFetch,
    options: AuthorizationOptions,
  ): Promise<AuthorizedConnection> {
    const config = parseConnectableConfig(record);
    if (config.url === undefined) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG');
    return config.authType === 'dynamic-token'
      ? this.#prepareDynamicToken(scope, record, config, fetch, options)
      : this.#prepareGateway(record, config, fetch, options);
  }

  async authorize(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
  ): Promise<void> {
    const { discoverEndpoints, signIn, tokens } = this.#deps;
    if (record.config.authType === 'dynamic-token') {
      const provider = this.boundTokenProvider(scope, record);
      if (!provider?.authorize) throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
      await provider.authorize(attempt);
      return;
    }
    const config = this.gateway(record);
    const endpoints = await discoverEndpoints(record.name, config);
    attempt.assertCurrent();
    const isAllowed =
      endpoints !== undefined &&
      isGatewayOAuthUrlAllowed(endpoints.authorizationEndpoint, config, 'authorize') &&
      isGatewayOAuthUrlAllowed(endpoints.tokenEndpoint, config, 'token');
    if (!isAllowed) throw new CodedError('IDENTITY_GATEWAY_CONFIG_INVALID');
    const { authorizationEndpoint, tokenEndpoint } = endpoints;
    const { clientId } = config;
    await signIn(scope, record, attempt, { authorizationEndpoint, tokenEndpoint, clientId });
    tokens.forget(record.name);
  }

  async clear(scope: LocalIdentityScope, record: ConnectorRecord): Promise<void> {
    this.#deps.tokens.forget(record.name);
    this.#deps.credentials.delete(scope, record.connectorId);
  }

  whenRenewed(): Promise<void> {
    return this.#deps.tokens.whenRenewed();
  }

  /** Returns the token provider that the connector names, bound to its identity and its current configuration. */
  boundTokenProvider(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
  ): TokenProvider | undefined {
    const { connectorId, configRevision, name, config } = record;
    if (config.tokenProvider === undefined) return undefined;
    const { credentials, providers, store } = this.#deps;
    const assertRecord = (): void => {
      assertLocalIdentityScope(scope);
      if (store.execution(scope, connectorId)?.configRevision === configRevision) return;
      throw new CodedError('CONNECTOR_AUTH_CONTEXT_CHANGED');
    };
    const provider = providers.resolveTokenProvider(config.tokenProvider, {
      serverName: name,
      config,
      assertCurrent: async () => assertRecord(),
      credentials: {
        get: () => {
          assertRecord();
          return credentials.get(scope, connectorId);
        },
        set: (token) => {
          assertRecord();
          credentials.set(scope, connectorId, token);
        },
      },
    });
    return provider ?? undefined;
  }

  /** Returns the connector's gateway configuration. Throws unless it is complete and supported. */
  gateway({ name, config }: ConnectorRecord): GatewayConfig {
    return this.#bind(name, config).config;
  }

  #bind(
    name: string,
    entry: ConnectorRecord['config'],
  ): { config: GatewayConfig; profile: GatewayProfile } {
    const { bindings, log } = this.#deps;
    if (!bindings.isGatewayConfigSupported(entry)) {
      throw new CodedError('IDENTITY_GATEWAY_UNSUPPORTED');
    }
    const installed = bindings.resolveInstalledGatewayConfig(name, entry);
    if (installed.ok) return installed;
    log.warn('Gateway binding refused', { name, reason: installed.reason });
    throw new CodedError('IDENTITY_GATEWAY_CONFIG_INVALID');
  }

  async #prepareGateway(
    { name, config: entry }: ConnectorRecord,
    server: RemoteServerConfig,
    fetch: NetworkFetch,
    { signal }: AuthorizationOptions,
  ): Promise<AuthorizedConnection> {
    const { bindings, gatewayCredentials, tokens, recoverAccountToken, log } = this.#deps;
    const { config, profile } = this.#bind(name, entry);
    if (config.requireProviderToken) {
      const { accessToken, transientRefreshFailure } = await tokens.getGatewayAccessTokenResult(
        name,
        config,
        signal,
      );
      if (!accessToken && !transientRefreshFailure) {
        throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED');
      }
    }
    this.#deps.setRunningConfig(name, config);
    const gatewayFetch = buildGatewayFetch({
      serverName: name,
      config,
      profile,
      assertInstalled: () => void bindings.requireGatewayConfig(name, entry),
      credentials: gatewayCredentials,
      tokens,
      recoverAccountToken,
      fetch,
      log,
      ...(isKibuyMcpConnector(name, entry) && {
        collectHeaders: (request, credential) =>
          collectKibuyGatewayRequestHeaders(request, {
            config,
            credential,
            upstream: getUpstreamRequestContext(),
            fetch,
          }),
        onMessage: (message) => logKibuyMessage(message, log),
      }),
    });
    return {
      config: { ...server, url: config.gatewayUrl },
      fetch: wrapDirectoryPreparationTransport(gatewayFetch),
    };
  }

  async #prepareDynamicToken(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    config: RemoteServerConfig,
    fetch: NetworkFetch,
    options: AuthorizationOptions,
  ): Promise<AuthorizedConnection> {
    const provider = this.boundTokenProvider(scope, record);
    if (!provider) throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
    const { origin } = new URL(config.url);
    if (!(await provider.getToken(options))) {
      throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_REQUIRED');
    }
    return {
      config,
      fetch: async (input, init) => {
        const address = new URL(input instanceof Request ? input.url : input);
        if (address.origin !== origin) return fetch(input, init);
        const signal = init?.signal ?? undefined;
        const send = (current: string | null): Promise<Response> =>
          fetch(input, mergeOAuthToken(init, current));
        const token = await provider.getToken({ signal });
        if (!token) return send(token);
        return sendWithRenewal(token, send, async () => {
          const renewed = await provider.getToken({ signal, rejected: token });
          return renewed === token ? null : renewed;
        });
      },
    };
  }
}
