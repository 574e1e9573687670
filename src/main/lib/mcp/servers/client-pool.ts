import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type ConnectorPolicy,
  isIdentityConnectorExecutionAllowed,
} from '#main/lib/mcp/connectors/connector-access.ts';
import { ConnectorError } from '#main/lib/mcp/connectors/connector-error.ts';
import type { IdentityConnectorConfigStore } from '#main/lib/mcp/connectors/connector-store.ts';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { ConnectorInstance } from './connector-instance.ts';
import type { ServerSurroundings } from './server-connection.ts';

interface PoolParts extends ServerSurroundings {
  store: Pick<IdentityConnectorConfigStore, 'snapshot'>;
  policy: ConnectorPolicy;
  log: CategoryLogger;
}

/** The connections with all servers of the active identity. */
export class McpClientPool {
  readonly #parts: PoolParts;
  readonly #changed = new Emitter();
  #instances: ConnectorInstance[] = [];

  /** A server has come or gone, or has other tools. */
  readonly onChanged = this.#changed.on;

  constructor(parts: PoolParts) {
    this.#parts = parts;
  }

  /** Those of the identity, in the order in which they are shown. */
  instances(scope: LocalIdentityScope): ConnectorInstance[] {
    return this.#instances.filter((instance) => isSameIdentityScope(instance.scope, scope));
  }

  /** Connects what the identity has configured, and nothing else. Settles when all have been tried. */
  async syncIdentity(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    const before = this.#instances;
    this.#instances = this.#allowedRecords(scope).map(
      (record) =>
        before.find(
          (known) =>
            isSameIdentityScope(known.scope, scope) &&
            known.record.connectorId === record.connectorId &&
            known.record.configRevision === record.configRevision,
        ) ??
        new ConnectorInstance({
          scope,
          record,
          surroundings: this.#parts,
          onChanged: () => this.#changed.emit(),
          log: this.#parts.log,
        }),
    );
    this.#changed.emit();
    const gone = before.filter((instance) => !this.#instances.includes(instance));
    await Promise.all([
      ...gone.map((instance) => instance.close()),
      ...this.#instances.map((instance) => instance.connect()),
    ]);
  }

  /** The identity has left: nothing may go on in its name. */
  async deactivateIdentity(): Promise<void> {
    const gone = this.#instances;
    this.#instances = [];
    this.#changed.emit();
    await Promise.all(gone.map((instance) => instance.close()));
  }

  /** Waits for servers that are starting, each for so long after it was there first and never again. */
  async waitForTools(scope: LocalIdentityScope, limit: number): Promise<void> {
    const waits = this.instances(scope)
      .filter(({ status }) => status === 'pending')
      .map(async (instance) => {
        const left = instance.createdAt + limit - Date.now();
        if (left <= 0) return;
        await Promise.race([instance.connect(), delay(left)]);
      });
    await Promise.all(waits);
  }

  /** The server to call. It may have changed since the caller was told of it. */
  target(scope: LocalIdentityScope, connectorId: string): ConnectorInstance {
    assertLocalIdentityScope(scope);
    const instance = this.instances(scope).find(({ record }) => record.connectorId === connectorId);
    if (instance) return instance;
    throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
  }

  #allowedRecords(scope: LocalIdentityScope): ConnectorRecord[] {
    const { store, policy } = this.#parts;
    const { connectors } = store.snapshot(scope);
    return connectors.filter((record) => isIdentityConnectorExecutionAllowed(policy, record));
  }
}
