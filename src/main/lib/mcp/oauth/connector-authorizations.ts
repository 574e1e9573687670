import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import {
  type AuthorizationAttempt,
  type AuthorizationOptions,
  type AuthorizedConnection,
  type ConnectorAuthorizer,
  prepareIdentityConnectorAuth,
} from '../connectors/connector-auth.ts';
import { ConnectorError } from '../connectors/connector-error.ts';
import type { IdentityConnectorCredentials } from './connector-credentials.ts';
import type { AuthorizationServer } from './discovery.ts';
import type { RemoteAuthorizer } from './remote-authorizer.ts';

interface Deps {
  credentials: IdentityConnectorCredentials;
  remote: RemoteAuthorizer;
}

type Scope = LocalIdentityScope;

const renewalAtQuitTimeoutMs = 1500;

/** Authorises every connector through the authorizer that is responsible for it. */
export class ConnectorAuthorizations {
  readonly #deps: Deps;
  readonly #registered = new Set<ConnectorAuthorizer>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Adds an authorizer, which is asked before the general one for remote servers. */
  register(authorizer: ConnectorAuthorizer): Dispose {
    this.#registered.add(authorizer);
    return () => void this.#registered.delete(authorizer);
  }

  prepare(
    scope: Scope,
    record: ConnectorRecord,
    fetch: NetworkFetch,
    options: AuthorizationOptions,
  ): Promise<AuthorizedConnection> {
    const owner = this.#find(record);
    return prepareIdentityConnectorAuth(scope, record, fetch, { ...options, owner });
  }

  /** Signs the user in. Throws `IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED` if the connector has no sign-in. */
  async authorize(
    scope: Scope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
  ): Promise<void> {
    const authorizer = this.#find(record);
    if (!authorizer?.authorize) throw new ConnectorError('IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED');
    await authorizer.authorize(scope, record, attempt);
  }

  /** Signs the user in at a known authorisation server, for authorizers that have no flow of their own. */
  authorizeAt(
    scope: Scope,
    record: ConnectorRecord,
    attempt: AuthorizationAttempt,
    server: AuthorizationServer,
  ): Promise<void> {
    return this.#deps.remote.authorize(scope, record, attempt, server);
  }

  /**
   * Renews the user's token if `error` shows that the server has refused it. Returns whether there is a new one.
   * Concurrent callers share one request.
   */
  refreshOAuthTokenOnce(scope: Scope, record: ConnectorRecord, error: unknown): Promise<boolean> {
    return this.#deps.remote.renewRefused(scope, record, error);
  }

  /** Signs the user out. */
  async clear(scope: Scope, record: ConnectorRecord): Promise<void> {
    const authorizer = this.#find(record);
    if (authorizer?.clear) await authorizer.clear(scope, record);
    else this.#deps.credentials.delete(scope, record.connectorId);
  }

  /** Waits a moment for running renewals, because the servers may have invalidated the old tokens already. */
  finishRenewals(): Promise<void> {
    const renewals = this.#list().map(async (authorizer) => authorizer.whenRenewed?.());
    return waitAtMost(renewalAtQuitTimeoutMs, Promise.all(renewals));
  }

  hasToken(scope: Scope, { connectorId }: ConnectorRecord): boolean {
    return this.#deps.credentials.hasToken(scope, connectorId);
  }

  /** Returns whether the server keeps refusing new tokens, so that only another sign-in can help. */
  isLoopBlocked(record: ConnectorRecord): boolean {
    return this.#deps.remote.isLoopBlocked(record);
  }

  #find(record: ConnectorRecord): ConnectorAuthorizer | undefined {
    return this.#list().find((authorizer) => authorizer.handles(record));
  }

  #list(): ConnectorAuthorizer[] {
    return [...this.#registered, this.#deps.remote];
  }
}
