import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { requireRecord } from '../connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import type { ConnectorAuthorizations } from '../oauth/connector-authorizations.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import { isHttpCli } from './connector-status.ts';
import { assertMarketBinding } from './connector-switches.ts';
import type { ConnectorServiceExtensions } from './extensions.ts';
import { type AdmissionDeps, assertConnectorAccess } from './manual-approval.ts';

interface Deps extends Pick<AdmissionDeps, 'accessPolicy'> {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'catalog' | 'mutateSync'>;
  pool: Pick<McpClientPool, 'cancelAuth' | 'clearAuth' | 'get' | 'startAuth'>;
  authorizations: Pick<ConnectorAuthorizations, 'clear'>;
  extensions: () => Partial<ConnectorServiceExtensions>;
  notifySubscribers: () => void;
  log: CategoryLogger;
}

interface SignInOptions {
  /** Only a connector from that item of the market is signed in to. */
  expectedMarketId?: string;
  /** Says where the user has asked for the sign-in. */
  trigger?: string;
  signal?: AbortSignal;
}

/** Signs the user in to connectors, and out of them. */
export class ConnectorSignIn {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Resolves when the user has finished in the browser. `success` is false if the sign-in was cancelled. */
  async startAuth(
    scope: LocalIdentityScope,
    name: string,
    { expectedMarketId, trigger, signal }: SignInOptions = {},
  ): Promise<{ success: boolean }> {
    const { store, pool, accessPolicy, notifySubscribers, log } = this.#deps;
    const record = requireRecord(store.catalog(scope), name);
    if (expectedMarketId !== undefined) assertMarketBinding(record, expectedMarketId);
    assertConnectorAccess(accessPolicy(), record, 'authenticate');
    log.info('Starting a connector sign-in', { name, trigger });
    const success = await pool.startAuth(scope, name, { signal });
    if (success) {
      await this.setAuthResetByUser(scope, name, false);
      notifySubscribers();
    }
    return { success };
  }

  cancelAuth(scope: LocalIdentityScope, name: string): void {
    this.#deps.pool.cancelAuth(scope, name);
  }

  /** Signs the user out. The connector then waits for a new sign-in. */
  async clearAuthToken(scope: LocalIdentityScope, name: string): Promise<{ success: true }> {
    const record = requireRecord(this.#deps.store.catalog(scope), name);
    const { pool, authorizations, extensions } = this.#deps;
    if (isHttpCli(record.config)) await extensions().managedCli?.clearAuthorization(name);
    else if (pool.get(scope, name)) await pool.clearAuth(scope, name);
    // A connector that is switched off has no client.
    else await authorizations.clear(scope, record);
    await this.setAuthResetByUser(scope, name, true);
    this.#deps.notifySubscribers();
    return { success: true };
  }

  /** Marks a connector as signed out by the user, or removes the mark. */
  async setAuthResetByUser(
    scope: LocalIdentityScope,
    name: string,
    reset: boolean,
    { disable = false } = {},
  ): Promise<void> {
    const { appConnectorHost } = this.#deps.extensions();
    if (appConnectorHost?.manages(scope, name)) {
      await appConnectorHost.setAuthReset(scope, name, reset, disable);
      return;
    }
    const record = this.#deps.store.byName(scope, name);
    const isMarked = record?.config._authResetByUser === true;
    // A change of the configuration restarts the connector, so nothing is written in vain.
    if (!record || (isMarked === reset && !disable)) return;
    this.#deps.store.mutateSync(scope, (document) => {
      const current = requireRecord(document, name);
      if (reset) current.config._authResetByUser = true;
      else delete current.config._authResetByUser;
      if (disable) current.enabled = false;
    });
  }
}
