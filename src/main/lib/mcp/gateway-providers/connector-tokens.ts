import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { IdentityConnectorCredentials } from '../oauth/connector-credentials.ts';
import { tokenBindingOf } from '../oauth/connector-tokens.ts';
import type { McpOAuthToken } from '../oauth/oauth-token.ts';

interface Deps {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'getRuntimeConnector'>;
  credentials: Pick<IdentityConnectorCredentials, 'get' | 'set' | 'renew' | 'delete'>;
  getScope: () => LocalIdentityScope | undefined;
}

/** Gives access to the active identity's provider tokens by connector name. */
export class ConnectorTokenStore {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** A token belongs to the connector's address, so a changed configuration does not get it. */
  get(serverName: string): McpOAuthToken | undefined {
    const owner = this.#find(serverName);
    const token = owner && this.#deps.credentials.get(owner.scope, owner.record.connectorId);
    return token?.binding === tokenBindingOf(owner?.record.config ?? {}) ? token : undefined;
  }

  set(serverName: string, token: McpOAuthToken): void {
    const owner = this.#find(serverName);
    if (!owner) return;
    const { scope, record } = owner;
    const binding = tokenBindingOf(record.config);
    this.#deps.credentials.set(scope, record.connectorId, { ...token, binding });
  }

  /** Returns a function that replaces `token` unless it has changed, whoever is active by then. */
  prepareRenewal(serverName: string, token: McpOAuthToken): (renewed: McpOAuthToken) => void {
    const owner = this.#find(serverName);
    return (renewed) => {
      if (!owner) return;
      const { scope, record } = owner;
      this.#deps.credentials.renew(scope, record.connectorId, token, renewed);
    };
  }

  remove(serverName: string): void {
    const owner = this.#find(serverName);
    if (owner) this.#deps.credentials.delete(owner.scope, owner.record.connectorId);
  }

  #find(serverName: string): { scope: LocalIdentityScope; record: ConnectorRecord } | undefined {
    const { store, getScope } = this.#deps;
    const scope = getScope();
    if (!scope) return undefined;
    const record = store.byName(scope, serverName) ?? store.getRuntimeConnector(scope, serverName);
    return record && { scope, record };
  }
}
