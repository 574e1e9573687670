import type { Tool } from '@modelcontextprotocol/client';
import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { hasTransport } from '#shared/mcp/server-config.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { ConnectorInstance } from './connector-instance.ts';
import type { ExternalClient } from './external-connection.ts';
import type { PoolClientStatus } from './pool-client.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface Deps {
  environment: ServerEnvironment;
  /** Returns the connectors that the identity may use now. */
  records: (scope: LocalIdentityScope) => readonly ConnectorRecord[];
  changed: () => void;
  log: CategoryLogger;
}

/** Holds one instance for each usable connector of the active identity. */
export class IdentityConnectorInstances {
  readonly #deps: Deps;
  #instances = new Map<string, ConnectorInstance>();
  /** The instances that are still closing. */
  readonly #releases = new Map<ConnectorInstance, Promise<void>>();
  /** The in-process backends, by connector id. */
  readonly #externalClients = new Map<string, ExternalClient>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the identity's instances in display order. */
  snapshot(scope: LocalIdentityScope): ConnectorInstance[] {
    return Array.from(this.#instances.values()).filter((instance) =>
      isSameIdentityScope(instance.scope, scope),
    );
  }

  /**
   * Makes the instances match the identity's records, and connects those whose status is among `statuses`. A
   * connector that needs authorisation is not retried, because the server would only refuse it again.
   */
  async sync(
    scope: LocalIdentityScope,
    statuses: readonly PoolClientStatus[] = ['pending', 'failed'],
  ): Promise<void> {
    assertLocalIdentityScope(scope);
    const before = this.#instances;
    const records = this.#deps
      .records(scope)
      .filter(
        ({ connectorId, config }) => hasTransport(config) || this.#externalClients.has(connectorId),
      );
    this.#instances = new Map(
      records.map((record) => {
        const key = identityConnectorInstanceKey(scope, record);
        return [key, before.get(key) ?? this.#create(scope, record)];
      }),
    );
    const gone = Array.from(before).filter(([key]) => !this.#instances.has(key));
    const closes = gone.map(([, instance]) => this.#release(instance));
    const due = this.snapshot(scope).filter(({ status }) => statuses.includes(status));
    this.#deps.changed();
    await Promise.all([...closes, ...due.map((instance) => instance.connect())]);
  }

  /** Syncs, and lists the tools of the servers that were live. A server that fails keeps its previous tools. */
  async refreshAll(scope: LocalIdentityScope): Promise<void> {
    const live = this.snapshot(scope).filter(({ status }) =>
      ['connected', 'unhealthy'].includes(status),
    );
    // Both run together, so that a server that is slow to connect does not hold up the others' tools.
    await Promise.all([this.sync(scope), ...live.map((instance) => instance.refreshTools())]);
    assertLocalIdentityScope(scope);
  }

  /** Returns the instance to call. Throws if the connector is gone. */
  target(scope: LocalIdentityScope, name: string): ConnectorInstance {
    assertLocalIdentityScope(scope);
    const [instance, ...others] = this.snapshot(scope).filter((known) => known.name === name);
    if (instance && others.length === 0) return instance;
    throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
  }

  /** Closes the matching instances and aborts their calls. It also waits for matching ones that are closing already. */
  async revokeConnectionLeases(matches: (instance: ConnectorInstance) => boolean): Promise<void> {
    for (const [key, instance] of this.#instances) {
      if (!matches(instance)) continue;
      this.#instances.delete(key);
      void this.#release(instance);
    }
    const releases = Array.from(this.#releases).filter(([instance]) => matches(instance));
    this.#deps.changed();
    await Promise.all(releases.map(([, release]) => release));
  }

  /** Makes `client` the backend of the connector's next instance. */
  setExternalClient(connectorId: string, client: ExternalClient): void {
    this.#externalClients.set(connectorId, client);
  }

  /** Forgets the connector's in-process backend, closes its instance and aborts its calls. */
  removeExternalClient(connectorId: string): Promise<void> {
    this.#externalClients.delete(connectorId);
    return this.revokeConnectionLeases(({ record }) => record.connectorId === connectorId);
  }

  /** Replaces the tools of an in-process connector. Returns false unless `client` is its current backend. */
  updateExternalTools(
    scope: LocalIdentityScope,
    name: string,
    client: ExternalClient,
    tools: Tool[],
  ): boolean {
    const instance = this.snapshot(scope).find((known) => known.name === name);
    return instance?.updateExternalTools(client, tools) ?? false;
  }

  async restartPrograms(): Promise<void> {
    const instances = Array.from(this.#instances.values());
    await Promise.all(instances.map((instance) => instance.restartProgram()));
  }

  close(): Promise<void> {
    this.#externalClients.clear();
    return this.revokeConnectionLeases(() => true);
  }

  #release(instance: ConnectorInstance): Promise<void> {
    const release = instance.close().finally(() => this.#releases.delete(instance));
    this.#releases.set(instance, release);
    return release;
  }

  #create(scope: LocalIdentityScope, record: ConnectorRecord): ConnectorInstance {
    const { environment, changed: onChanged, log } = this.#deps;
    const externalClient = this.#externalClients.get(record.connectorId);
    return new ConnectorInstance({ scope, record, environment, externalClient, onChanged, log });
  }
}

/** A changed configuration, or a new activation of the identity, gives a new key and so a new instance. */
export function identityConnectorInstanceKey(
  { identityKey, activationId, identityVersion }: LocalIdentityScope,
  { connectorId, configRevision }: ConnectorRecord,
): string {
  return JSON.stringify([identityKey, activationId, identityVersion, connectorId, configRevision]);
}
