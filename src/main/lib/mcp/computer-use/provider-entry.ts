import type { LocalIdentityScope } from '#shared/identity.ts';
import { computerUseConnectorId, computerUseConnectorName } from '#shared/mcp/computer-use.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import {
  canUseConnector,
  type ConnectorAccessPolicySnapshot,
  decideConnectorAccess,
} from '../access/access-policy.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { ExternalClient } from '../servers/external-connection.ts';

type Scope = LocalIdentityScope;
type Flag = 'computerUseEnabled' | 'computerUseInstalled';

interface Deps {
  store: IdentityConnectorConfigStore;
  pool: McpClientPool;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
}

export const providerRecord: Readonly<ConnectorRecord> = {
  schemaVersion: 1,
  connectorId: computerUseConnectorId,
  name: computerUseConnectorName,
  // Agents see this as the prefix of the tools' names.
  displayName: computerUseConnectorName,
  source: 'builtin_connector',
  sourceRef: computerUseConnectorId,
  enabled: true,
  configRevision: 1,
  config: {},
};

/** Keeps the connector's record and settings in the store, and its client in the pool. */
export class ProviderEntry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getFlag(scope: Scope, flag: Flag): boolean {
    return this.#deps.store.catalog(scope).preferences[flag] === true;
  }

  setFlag(scope: Scope, flag: Flag, value: boolean): void {
    this.#deps.store.setPreference(scope, flag, value);
  }

  /** Throws if the account's policy rules the connector out. */
  assertAllowed(): void {
    const policy = this.#deps.accessPolicy();
    const recommended = { source: 'recommended', id: computerUseConnectorName } as const;
    const isAllowed =
      decideConnectorAccess(policy, recommended, 'enable') &&
      canUseConnector(policy, providerRecord);
    if (!isAllowed) throw new ConnectorError('IDENTITY_CONNECTOR_ACCESS_DENIED');
  }

  async register(scope: Scope, client: ExternalClient): Promise<void> {
    const { pool } = this.#deps;
    this.#setRecordEnabled(scope, true);
    const outcome = await pool.registerIdentityExternalClient(
      scope,
      computerUseConnectorId,
      client,
    );
    if (outcome !== 'registered') throw new ConnectorError('IDENTITY_CONNECTOR_NOT_CONNECTED');
  }

  /** Clears the enabled setting and marks the record as disabled, both or neither. */
  persistDisabled(scope: Scope): void {
    this.#deps.store.batchSync(scope, () => {
      this.setFlag(scope, 'computerUseEnabled', false);
      this.#setRecordEnabled(scope, false);
    });
  }

  /** Takes the client out of the pool and aborts its calls. With a scope, the record is marked as disabled. */
  async remove({ persistDisabledFor }: { persistDisabledFor?: Scope } = {}): Promise<void> {
    await this.#deps.pool.instances.removeExternalClient(computerUseConnectorId);
    if (persistDisabledFor) this.#setRecordEnabled(persistDisabledFor, false);
  }

  #setRecordEnabled(scope: Scope, enabled: boolean): void {
    this.#deps.store.mutateSync(scope, ({ connectors }) => {
      const record = connectors.find(({ connectorId }) => connectorId === computerUseConnectorId);
      if (record) record.enabled = enabled;
      else if (enabled) connectors.push(structuredClone(providerRecord));
    });
  }
}
