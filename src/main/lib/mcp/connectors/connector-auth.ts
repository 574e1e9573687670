import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { type McpServerConfig, mcpServerConfigSchema } from '#shared/mcp/server-config.ts';
import { ConnectorError } from './connector-error.ts';

/** What a connection is made with. */
export interface AuthorizedConnection {
  config: McpServerConfig;
  /** Adds current credentials to each request, and renews them when the server refuses them. */
  fetch: NetworkFetch;
}

export interface AuthorizationOptions {
  /** Aborts when the connector's instance is closed. */
  signal: AbortSignal;
}

/** A sign-in that the user has started. */
export interface AuthorizationAttempt {
  signal: AbortSignal;
  /** Throws once the attempt was cancelled or superseded. Call it after every wait and before every write. */
  assertCurrent: () => void;
  /** Reports that the flow waits for the user. Until then the connector shows "discovering". */
  onWaitingForUser: () => void;
}

/** Authorises one kind of connector, for example those behind a provider gateway. */
export interface ConnectorAuthorizer {
  handles(record: ConnectorRecord): boolean;
  /** Throws `IDENTITY_CONNECTOR_AUTH_REQUIRED` if the user has to sign in first. */
  prepare(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    fetch: NetworkFetch,
    options: AuthorizationOptions,
  ): Promise<AuthorizedConnection>;
  /** Signs the user in and stores the tokens. Throws if that fails. */
  authorize?(
    scope: LocalIdentityScope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
  ): Promise<void>;
  /** Signs the user out. By default, the connector's stored credential is deleted. */
  clear?(scope: LocalIdentityScope, record: ConnectorRecord): Promise<void>;
  /** Resolves when the tokens that are being renewed have been stored. */
  whenRenewed?(): Promise<void>;
}

/** Returns the options of a request with the access token among its headers. Without a token they stay as they are. */
export function mergeOAuthToken(
  init: Parameters<NetworkFetch>[1],
  accessToken: string | null | undefined,
): Parameters<NetworkFetch>[1] {
  if (!accessToken) return init;
  const headers = new Headers(init?.headers);
  headers.set('authorization', `Bearer ${accessToken}`);
  return { ...init, headers };
}

/** Returns the configuration and the fetch function to connect an identity's connector with. */
export async function prepareIdentityConnectorAuth(
  scope: LocalIdentityScope,
  record: ConnectorRecord,
  fetch: NetworkFetch,
  { owner, ...options }: AuthorizationOptions & { owner?: Pick<ConnectorAuthorizer, 'prepare'> },
): Promise<AuthorizedConnection> {
  assertLocalIdentityScope(scope);
  if (owner) {
    const connection = await owner.prepare(scope, record, fetch, options);
    assertLocalIdentityScope(scope);
    return connection;
  }
  const config = parseConnectableConfig(record);
  const authType = config.url === undefined ? 'none' : (config.authType ?? 'none');
  if ((authType === 'none' || authType === 'bearer') && !('_oauth' in record.config)) {
    return { config, fetch };
  }
  throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
}

/** Returns the part of a stored configuration that a connection needs. */
export function parseConnectableConfig({ config: stored }: ConnectorRecord): McpServerConfig {
  const { data: config, error } = mcpServerConfigSchema.safeParse(stored);
  if (error) throw new ConnectorError('IDENTITY_CONNECTOR_INVALID_CONFIG', error);
  return config;
}
