import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { isSameIdentityScope, type LocalIdentityScope } from '#shared/identity.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { PoolClient } from './pool-client.ts';

interface Deps {
  changed: () => void;
  isSuspended: () => boolean;
}

type Registration = 'registered' | 'lifecycle_suspended';

/** The servers that installed applications run for one identity. */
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

  /** Of a running application. Its name is its own as long as it is registered. */
  registerIdentityAppRuntimeClient(scope: LocalIdentityScope, client: PoolClient): Registration {
    if (client.runtimeOwner !== 'app-runtime') {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_NOT_BOUND');
    }
    return this.#register(scope, client, client);
  }

  /** Of a service that an application has installed. It may take the place of its own `previous` one. */
  registerIdentityAppServiceClient(
    scope: LocalIdentityScope,
    client: PoolClient,
    previous?: PoolClient,
  ): Registration {
    if (client.source !== 'nkapp' || client.runtimeOwner) {
      throw new ConnectorError('IDENTITY_APP_RUNTIME_NOT_BOUND');
    }
    return this.#register(scope, client, previous);
  }

  /** False when somebody else has the name by now. */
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
    this.#clients.set(client.name, { scope: Object.freeze({ ...scope }), client });
    this.#deps.changed();
    return 'registered';
  }
}
