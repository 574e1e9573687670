import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { ConnectorInstance } from './connector-instance.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface Deps {
  environment: ServerEnvironment;
  /** The connectors that the identity may use now. */
  records: (scope: LocalIdentityScope) => readonly ConnectorRecord[];
  changed: () => void;
  log: CategoryLogger;
}

/** The servers that identities have configured, one instance for each configuration. */
export class IdentityConnectorInstances {
  readonly #deps: Deps;
  #instances = new Map<string, ConnectorInstance>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Those of the identity, in the order in which they are shown. */
  snapshot(scope: LocalIdentityScope): ConnectorInstance[] {
    return Array.from(this.#instances.values()).filter((instance) =>
      isSameIdentityScope(instance.scope, scope),
    );
  }

  /** Connects what the identity has configured, and nothing else. Settles when all have been tried. */
  async sync(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    const before = this.#instances;
    const records = this.#deps.records(scope);
    this.#instances = new Map(
      records.map((record) => {
        const key = identityConnectorInstanceKey(scope, record);
        return [key, before.get(key) ?? this.#create(scope, record)];
      }),
    );
    this.#deps.changed();
    const gone = Array.from(before).filter(([key]) => !this.#instances.has(key));
    await Promise.all([
      ...gone.map(([, instance]) => instance.close()),
      ...Array.from(this.#instances.values(), (instance) => instance.connect()),
    ]);
  }

  /** Asks the connected servers for their tools again. One that does not answer keeps those it had. */
  async refreshAll(scope: LocalIdentityScope): Promise<void> {
    assertLocalIdentityScope(scope);
    await Promise.all(this.snapshot(scope).map((instance) => instance.refreshTools()));
    assertLocalIdentityScope(scope);
  }

  /** The server to call. It may have changed since the caller was told of it. */
  target(scope: LocalIdentityScope, name: string): ConnectorInstance {
    assertLocalIdentityScope(scope);
    const [instance, ...others] = this.snapshot(scope).filter((known) => known.name === name);
    if (instance && others.length === 0) return instance;
    throw new ConnectorError('IDENTITY_CONNECTOR_INSTANCE_STALE');
  }

  async close(): Promise<void> {
    const gone = [...this.#instances.values()];
    this.#instances.clear();
    this.#deps.changed();
    await Promise.all(gone.map((instance) => instance.close()));
  }

  #create(scope: LocalIdentityScope, record: ConnectorRecord): ConnectorInstance {
    const { environment, changed, log } = this.#deps;
    return new ConnectorInstance({ scope, record, environment, onChanged: changed, log });
  }
}

/** A changed configuration, and each time that the identity becomes active, is another instance. */
function identityConnectorInstanceKey(
  { identityKey, activationId, identityVersion }: LocalIdentityScope,
  { connectorId, configRevision }: ConnectorRecord,
): string {
  return JSON.stringify([identityKey, activationId, identityVersion, connectorId, configRevision]);
}
