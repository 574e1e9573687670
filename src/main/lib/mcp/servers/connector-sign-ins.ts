import { hasErrorCode } from '#shared/errors.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { AuthorizationAttempt } from '../connectors/connector-auth.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import { isKibuyMcpConnector } from '../gateway-providers/kibuy/connector.ts';
import { AuthorizationTasks } from './authorization-tasks.ts';
import type { ConnectorInstance } from './connector-instance.ts';
import {
  identityConnectorInstanceKey,
  type IdentityConnectorInstances,
} from './identity-connector-instances.ts';
import type { PoolClientStatus } from './pool-client.ts';
import { sanitizeError } from './sanitize-error.ts';
import type { ServerEnvironment } from './server-connection.ts';

interface Deps {
  instances: IdentityConnectorInstances;
  authorizations: ServerEnvironment['authorizations'];
  /** Returns the connector with the configuration to connect from, also while it is switched off. */
  findRecord: (scope: LocalIdentityScope, name: string) => ConnectorRecord | undefined;
  /** Restarts the connector, also while it is restarting: that may have begun with other credentials. */
  reconnect: (scope: LocalIdentityScope, name: string) => Promise<void>;
}

/** Signs users in to the connectors and out of them. */
export class ConnectorSignIns {
  readonly #deps: Deps;
  readonly #tasks = new AuthorizationTasks();
  /** The latest sign-in of each instance, and the status from before it. */
  readonly #latest = new WeakMap<
    ConnectorInstance,
    { attempt: object; before: PoolClientStatus }
  >();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns false if the sign-in was cancelled or superseded. Throws if it fails otherwise. */
  async startMcpAuth(
    scope: LocalIdentityScope,
    name: string,
    signal?: AbortSignal,
  ): Promise<boolean> {
    const { instances, reconnect } = this.#deps;
    const instance = instances.target(scope, name);
    const task = { key: taskKeyOf(scope, instance.record), scope, name };
    const isAuthorized = await this.#tasks.run(task, signal, (attempt) =>
      this.#authorize(instance, attempt),
    );
    if (isAuthorized) await reconnect(scope, name);
    return isAuthorized;
  }

  cancel(scope: LocalIdentityScope, name: string): void {
    this.#tasks.cancel(scope, name);
  }

  /** Signs the user out. The connector then works without credentials, or awaits a sign-in. */
  async clear(scope: LocalIdentityScope, name: string): Promise<void> {
    const { authorizations, findRecord, reconnect } = this.#deps;
    this.cancel(scope, name);
    const record = findRecord(scope, name);
    if (!record) throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    await authorizations?.clear(scope, record);
    await reconnect(scope, name);
  }

  /** Cancels the sign-ins of the identity's connectors that are not among `records` or have changed. */
  retain(scope: LocalIdentityScope, records: readonly ConnectorRecord[]): void {
    this.#tasks.retain(scope, new Set(records.map((record) => taskKeyOf(scope, record))));
  }

  cancelAll(): void {
    this.#tasks.cancelAll();
  }

  /** Shows the progress as the connector's status, and the reason if it fails. */
  async #authorize(
    instance: ConnectorInstance,
    attempt: Omit<AuthorizationAttempt, 'onWaitingForUser'>,
  ): Promise<void> {
    const { authorizations } = this.#deps;
    const { scope, connectionRecord, originalConfig } = instance;
    const isRepeated = instance.status === 'discovering' || instance.status === 'authenticating';
    const before = (isRepeated && this.#latest.get(instance)?.before) || instance.status;
    this.#latest.set(instance, { attempt, before });
    instance.showSignIn('discovering');
    try {
      if (!authorizations) throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
      await authorizations.authorize(scope, connectionRecord, {
        ...attempt,
        onWaitingForUser: () => instance.showSignIn('authenticating'),
      });
    } catch (error) {
      // The status belongs to the sign-in that has replaced this one, if there is one.
      if (this.#latest.get(instance)?.attempt === attempt) {
        const isGivenUp = attempt.signal.aborted || hasErrorCode(error, 'MCP_OAUTH_FLOW_STALE');
        const failure = isGivenUp ? undefined : error;
        instance.endSignIn(before, failure);
      }
      throw sanitizeError(error, originalConfig);
    }
  }
}

function taskKeyOf(scope: LocalIdentityScope, record: ConnectorRecord): string {
  // The merchant connector publishes its command during the sign-in, which follows that change itself.
  const isTracked = isKibuyMcpConnector(record.name, record.config);
  return identityConnectorInstanceKey(scope, isTracked ? { ...record, configRevision: 0 } : record);
}
