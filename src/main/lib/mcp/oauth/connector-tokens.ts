import { sha256Hex } from '#main/lib/system/digest.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { ActiveOAuthFlows } from './active-flows.ts';
import type { IdentityConnectorCredentials } from './connector-credentials.ts';
import { isDueForRefresh, type McpOAuthToken } from './oauth-token.ts';
import { classifyRefreshFailure, isClientForgotten } from './token-errors.ts';

interface Deps {
  credentials: IdentityConnectorCredentials;
  store: Pick<IdentityConnectorConfigStore, 'execution'>;
  flows: ActiveOAuthFlows;
  fetch: NetworkFetch;
  /** Returns what the log may say of a failure. */
  describeError: (error: unknown) => unknown;
  log: CategoryLogger;
}

type Scope = LocalIdentityScope;

/** Identifies the server and the account settings of a configuration. A token is valid only for the same ones. */
export function tokenBindingOf(config: StoredServerConfig): string {
  const { url, authType, oauthBaseUrl, oauthClientId, headers = {} } = config;
  const authorization = Object.entries(headers).find(
    ([name]) => name.toLowerCase() === 'authorization',
  )?.[1];
  const address = url === undefined ? null : new URL(url).href;
  return sha256Hex(
    JSON.stringify([address, authType ?? null, oauthBaseUrl, oauthClientId, authorization]),
  );
}

/** Supplies the tokens of remote connectors, and renews each of them once for all who need it. */
export class ConnectorTokens {
  readonly #deps: Deps;
  readonly #refreshes = new SingleFlight<string, McpOAuthToken | undefined>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the stored authorisation. One that was issued for another address or account is deleted. */
  read(scope: Scope, record: ConnectorRecord): McpOAuthToken | undefined {
    const { credentials, store } = this.#deps;
    const { connectorId, configRevision } = record;
    const token = credentials.get(scope, connectorId);
    if (!token || token.binding === tokenBindingOf(record.config)) return token;
    // An outdated instance must not delete the token of the connector's new configuration.
    const isCurrent = store.execution(scope, connectorId)?.configRevision === configRevision;
    if (isCurrent) credentials.delete(scope, connectorId);
    return undefined;
  }

  /** Returns a token that can be sent now, or undefined if the user has to sign in. */
  async ensureValidToken(
    scope: Scope,
    record: ConnectorRecord,
  ): Promise<McpOAuthToken | undefined> {
    const token = withAccessToken(this.read(scope, record));
    if (!token) return undefined;
    if (!isDueForRefresh(token) || !token.refreshToken) return token;
    this.#deps.log.info('Token expiring soon, refreshing', { serverName: record.name });
    try {
      return await this.refreshServerToken(scope, record, token.accessToken);
    } catch (error) {
      // The authorisation server is unavailable, but the token may still have some time left.
      if (token.expiresAt! > Date.now()) return token;
      throw error;
    }
  }

  /**
   * Replaces the access token `rejected`, unless that has already happened. Returns undefined if the user has to
   * sign in again. Throws `MCP_OAUTH_REFRESH_UNAVAILABLE` after a transient failure.
   */
  async refreshServerToken(
    scope: Scope,
    record: ConnectorRecord,
    rejected: string,
  ): Promise<McpOAuthToken | undefined> {
    const { connectorId } = record;
    return this.#refreshes.run(JSON.stringify([scope.identityKey, connectorId]), async () => {
      const token = withAccessToken(this.read(scope, record));
      if (!token) return undefined;
      if (token.accessToken !== rejected) return token;
      if (!token.refreshToken) return undefined;
      return this.#refresh(scope, record, { ...token, refreshToken: token.refreshToken });
    });
  }

  whenRenewed(): Promise<void> {
    return this.#refreshes.whenIdle();
  }

  async #refresh(
    scope: Scope,
    record: ConnectorRecord,
    token: McpOAuthToken & { refreshToken: string },
  ): Promise<McpOAuthToken | undefined> {
    const { credentials, flows, describeError, log } = this.#deps;
    const { name, connectorId } = record;
    const revision = flows.refreshRevision(name, scope);
    try {
      const result = await this.#requestTokens(record, token);
      const { accessToken, refreshToken, expiresAt, scope: granted = token.scope } = result;
      const renewed = { ...token, accessToken, refreshToken, expiresAt, scope: granted };
      const isStored = credentials.renew(scope, connectorId, token, renewed);
      if (flows.refreshRevision(name, scope) !== revision) {
        throw new CodedError('MCP_OAUTH_FLOW_STALE');
      }
      // The user may have signed in again meanwhile.
      return isStored ? renewed : withAccessToken(this.read(scope, record));
    } catch (error) {
      if (hasErrorCode(error, 'MCP_OAUTH_FLOW_STALE')) throw error;
      const { kind, reason } = classifyRefreshFailure(error);
      const fields = { serverName: name, kind, reason, error: describeError(error) };
      log.warn('OAuth token refresh failed', fields);
      if (kind === 'transient') {
        throw new CodedError('MCP_OAUTH_REFRESH_UNAVAILABLE', {
          message: 'The sign-in could not be renewed for now',
          cause: error,
        });
      }
      // Without the tokens, the registration is still good for the next sign-in.
      const rest = withoutTokens(token);
      if (isClientForgotten(error)) {
        credentials.renew(scope, connectorId, token, withoutClient(rest));
      } else if (reason === 'invalid_grant') credentials.renew(scope, connectorId, token, rest);
      return undefined;
    }
  }

  async #requestTokens(record: ConnectorRecord, token: McpOAuthToken & { refreshToken: string }) {
    const { fetch, log } = this.#deps;
    const { VozudADiri } = await import('./oauth-client.ts');
    const client = new VozudADiri(
      {
        mcpBaseUrl: record.config.oauthBaseUrl ?? record.config.url ?? '',
        resource: token.resource,
      },
      { onStatus: (status) => log.debug(status, { serverName: record.name }) },
      { fetch, log },
    );
    const { refreshToken, clientId, tokenEndpoint, clientSecret, tokenEndpointAuthMethod } = token;
    return client.refreshAccessToken(
      refreshToken,
      clientId,
      tokenEndpoint,
      clientSecret,
      tokenEndpointAuthMethod,
    );
  }
}

function withAccessToken(token: McpOAuthToken | undefined): McpOAuthToken | undefined {
  return token?.accessToken ? token : undefined;
}

/** Returns only the client registration, which the next sign-in uses again. */
export function withoutTokens(token: McpOAuthToken): McpOAuthToken {
  const { refreshToken: _refreshToken, expiresAt: _expiresAt, ...registration } = token;
  return { ...registration, accessToken: '' };
}

/** Drops a client that the server has forgotten. The next sign-in registers another one. */
export function withoutClient({ accessToken, expiresAt, binding }: McpOAuthToken): McpOAuthToken {
  return { accessToken, expiresAt, binding, clientId: '' };
}
