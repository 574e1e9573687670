import { getAuthManagerV2 } from '#main/auth/accounts.ts';
import { getOpenApiBaseUrl } from '#main/auth/api/base-urls.ts';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { getDeviceEnvironment } from '#main/lib/config/device-environment/device-environment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { getNetworkRuntime } from '#main/lib/network/network-runtime.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getMcpRuntime, type McpRuntime } from '../mcp-runtime.ts';
import { resolveGatewayOAuthMetadata } from '../oauth/gateway-metadata.ts';
import type { McpOAuthToken } from '../oauth/oauth-token.ts';
import { createAccountTokenProvider } from './account-token-provider.ts';
import { ConnectorTokenStore } from './connector-tokens.ts';
import { GatewayCredentials } from './credentials.ts';
import { GatewayAuthorizer } from './gateway-authorizer.ts';
import { GatewayBindings } from './gateway-binding.ts';
import type { GatewayConfig, GatewayProfile } from './definitions/gateway-config.ts';
import { getGatewayProfiles } from './definitions/profiles.ts';
import { GatewayProviderTokens } from './provider-tokens.ts';
import { accountTokenProviderName, TokenProviderRegistry } from './token-providers.ts';

type Environment = Readonly<Record<string, string | undefined>>;

interface Deps {
  runtime: Pick<McpRuntime, 'authorizations' | 'credentials' | 'identityConnectorConfigOwner'>;
  profiles: () => readonly GatewayProfile[];
  accounts: Pick<
    AuthManager,
    | 'ensureFreshAccessToken'
    | 'getAccessToken'
    | 'getLocalIdentityStatus'
    | 'recoverAccessTokenFromUnauthorized'
  >;
  /** Returns the base URL of the product's API. */
  getApiBaseUrl: () => string;
  environment: () => Environment;
  fetch: NetworkFetch;
  log: CategoryLogger;
}

/** The parts that connect the connectors behind the product's gateway. */
export interface GatewayProviders {
  bindings: GatewayBindings;
  tokens: GatewayProviderTokens;
  credentials: GatewayCredentials;
  providers: TokenProviderRegistry;
  authorizer: GatewayAuthorizer;
  getRunningConfig: (serverName: string) => GatewayConfig | undefined;
}

export function createGatewayProviders(deps: Deps): GatewayProviders {
  const { runtime, accounts, profiles, environment, fetch, log } = deps;
  const { authorizations, credentials, identityConnectorConfigOwner: store } = runtime;
  const running = new Map<string, GatewayConfig>();
  const getScope = (): LocalIdentityScope | undefined => accounts.getLocalIdentityStatus().scope;
  const getToken = (signal?: AbortSignal) => accounts.ensureFreshAccessToken({ signal });
  const recoverToken = (rejectedToken: string, signal?: AbortSignal) =>
    accounts.recoverAccessTokenFromUnauthorized({ rejectedToken, signal });
  const bindings = new GatewayBindings({
    profiles,
    environment,
    getRunningConfig: (name) => running.get(name),
    log,
  });
  const tokens = new GatewayProviderTokens({
    getUserId: () => getScope()?.identityKey,
    store: new ConnectorTokenStore({ store, credentials, getScope }),
    refresh: (token) => refreshProviderToken(token, { fetch, log }),
    log,
  });
  const gatewayCredentials = new GatewayCredentials({
    tokens,
    account: { peekToken: () => accounts.getAccessToken(), getToken },
    environment,
  });
  const providers = new TokenProviderRegistry(log);
  const getTrustedOrigins = (): string[] => [
    new URL(deps.getApiBaseUrl()).origin,
    ...profiles().flatMap(({ environments }) => environments.map(({ mcpOrigin }) => mcpOrigin)),
  ];
  providers.register(
    accountTokenProviderName,
    createAccountTokenProvider({ getToken, recoverToken, getTrustedOrigins }),
  );
  const authorizer = new GatewayAuthorizer({
    store,
    credentials,
    bindings,
    providers,
    tokens,
    gatewayCredentials,
    recoverAccountToken: recoverToken,
    discoverEndpoints: (serverName, config) =>
      resolveGatewayOAuthMetadata(serverName, config, { fetch, log }),
    async signIn(scope, record, attempt, { authorizationEndpoint, tokenEndpoint, clientId }) {
      await authorizations.authorizeAt(scope, record, attempt, {
        url: new URL(authorizationEndpoint).origin,
        clientId,
        metadata: {
          issuer: '',
          authorization_endpoint: authorizationEndpoint,
          token_endpoint: tokenEndpoint,
          response_types_supported: ['code'],
          code_challenge_methods_supported: ['S256'],
        },
      });
      const token = credentials.get(scope, record.connectorId);
      if (token) tokens.store(record.name, token);
    },
    setRunningConfig: (name, config) => void running.set(name, config),
    log,
  });
  return {
    bindings,
    tokens,
    credentials: gatewayCredentials,
    providers,
    authorizer,
    getRunningConfig: (name) => running.get(name),
  };
}

async function refreshProviderToken(
  token: McpOAuthToken,
  deps: { fetch: NetworkFetch; log: CategoryLogger },
): Promise<McpOAuthToken> {
  const { VozudADiri } = await import('../oauth/oauth-client.ts');
  const { refreshToken = '', clientId, tokenEndpoint = '' } = token;
  const client = new VozudADiri(
    // The refresh token must not follow a redirect.
    { mcpBaseUrl: tokenEndpoint, tokenRequestRedirect: 'error' },
    { onStatus: () => {} },
    deps,
  );
  const result = await client.refreshAccessToken(
    refreshToken,
    clientId,
    tokenEndpoint,
    token.clientSecret,
    token.tokenEndpointAuthMethod,
  );
  const { accessToken, expiresAt, scope = token.scope } = result;
  return { ...token, accessToken, refreshToken: result.refreshToken, expiresAt, scope };
}

let instance: GatewayProviders | undefined;

export function getGatewayProviders(): GatewayProviders {
  return (instance ??= createGatewayProviders({
    runtime: getMcpRuntime(),
    profiles: getGatewayProfiles,
    accounts: getAuthManagerV2(),
    getApiBaseUrl: getOpenApiBaseUrl,
    environment: readEnvironment,
    fetch: getNetworkRuntime().getFetch(),
    log: createCategoryLogger('McpGatewayProviders'),
  }));
}

/** The process's variables take precedence over the device's `.env` file. */
export function readEnvironment(): Environment {
  return { ...getDeviceEnvironment().read(), ...process.env };
}
