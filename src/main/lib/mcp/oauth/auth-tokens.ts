import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { resolveConnectionConfig } from '../markets/definitions/connection-config.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { IdentityConnectorCredentials } from './connector-credentials.ts';
import { tokenBindingOf } from './connector-tokens.ts';
import type { McpOAuthToken } from './oauth-token.ts';

/** Stores the connectors' authorisations by server name. */
export interface McpAuthTokens {
  getMcpAuthTokenSync(serverName: string): McpOAuthToken | undefined;
  /** Returns every readable authorisation that has an access token, by server name. */
  readMcpAuthConfigSync(): Record<string, McpOAuthToken>;
  setMcpAuthTokenSync(serverName: string, token: McpOAuthToken): void;
  removeMcpAuthToken(serverName: string): Promise<void>;
}

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'list'>;
  credentials: IdentityConnectorCredentials;
  log: CategoryLogger;
}

/** Finds the credentials of the running operation's identity by the connectors' current names. */
export class IdentityAuthTokens implements McpAuthTokens {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getMcpAuthTokenSync(serverName: string): McpOAuthToken | undefined {
    const scope = requireChatIdentityScope();
    const record = this.#deps.store.byName(scope, serverName);
    return record && this.#deps.credentials.get(scope, record.connectorId);
  }

  readMcpAuthConfigSync(): Record<string, McpOAuthToken> {
    const scope = requireChatIdentityScope();
    const { store, credentials } = this.#deps;
    return Object.fromEntries(
      store.list(scope).flatMap(({ name, connectorId }) => {
        const token = credentials.get(scope, connectorId);
        return token?.accessToken ? [[name, token]] : [];
      }),
    );
  }

  setMcpAuthTokenSync(serverName: string, token: McpOAuthToken): void {
    const scope = requireChatIdentityScope();
    const { store, credentials, log } = this.#deps;
    const record = store.byName(scope, serverName);
    if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    const binding = tokenBindingOf(resolveConnectionConfig(record, log));
    credentials.set(scope, record.connectorId, { binding, ...token });
  }

  async removeMcpAuthToken(serverName: string): Promise<void> {
    const scope = requireChatIdentityScope();
    const record = this.#deps.store.byName(scope, serverName);
    if (record) this.#deps.credentials.delete(scope, record.connectorId);
  }
}
