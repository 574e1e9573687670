import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { PoolClient } from './pool-client.ts';

interface Deps {
  changed: () => void;
  isSuspended: () => boolean;
}

export type Registration = 'registered' | 'lifecycle_suspended';

/** Holds the clients of installed applications, each bound to the identity scope that registered it. */
export class ApplicationClients {
  readonly #deps: Deps;
  readonly #clients = new Map<string, { scope: LocalIdentityScope; client: PoolClient }>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  list(scope: LocalIdentityScope): PoolClient[] {
    return Array.from(this.#clients.values())
      .filter((entry) => isSameIdentityScope(entry.scope, scope))
      .map(({ client }) => client);
  }

  /** Registers a running application's client. Throws if another client holds its name. */
  registerIdentityAppRuntimeClient(scope: LocalIdentityScope, client: PoolClient): Registration {
    if (client.runtimeOwner !== 'app-runtime' || !client.appRuntimeIdentity || client.vadavorId) {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_NOT_BOUND');
    }
    return this.#register(scope, client, client);
  }

  /** Registers the client of a workbench package. Only conversations with that package get its tools. */
  registerIdentityWorkbenchClient(scope: LocalIdentityScope, client: PoolClient): Registration {
    if (client.runtimeOwner !== 'app-runtime' || client.vadavorId === undefined) {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_NOT_BOUND');
    }
    return this.#register(scope, client, client);
  }

  /** Registers the client of an application's service. It may replace only its own `previous` client. */
  registerIdentityAppServiceClient(
    scope: LocalIdentityScope,
    client: PoolClient,
    previous?: PoolClient,
  ): Registration {
    if (client.source !== 'nkapp' || client.runtimeOwner || client.vadavorId) {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_NOT_BOUND');
    }
    return this.#register(scope, client, previous?.runtimeOwner ? undefined : previous);
  }

  /** Returns false if the name now belongs to another client or scope. */
  unregisterIdentityAppRuntimeClient(scope: LocalIdentityScope, client: PoolClient): boolean {
    const known = this.#clients.get(client.name);
    if (known?.client !== client || !isSameIdentityScope(known.scope, scope)) return false;
    this.#clients.delete(client.name);
    this.#deps.changed();
    return true;
  }

  clear(): void {
    this.#clients.clear();
  }

  #register(
    scope: LocalIdentityScope,
    client: PoolClient,
    replaceable: PoolClient | undefined,
  ): Registration {
    assertLocalIdentityScope(scope);
    if (this.#deps.isSuspended()) return 'lifecycle_suspended';
    const known = this.#clients.get(client.name);
    if (known && (known.client !== replaceable || !isSameIdentityScope(known.scope, scope))) {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_OWNER_CONFLICT');
    }
    client.appRuntimeIdentityScope = Object.freeze({ ...scope });
    this.#clients.set(client.name, { scope: client.appRuntimeIdentityScope, client });
    this.#deps.changed();
    return 'registered';
  }
}
