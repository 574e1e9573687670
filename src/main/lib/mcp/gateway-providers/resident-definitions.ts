import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { canUseConnector, type ConnectorAccessPolicySnapshot } from '../access/access-policy.ts';
import { accountTokenProviderName } from './token-providers.ts';
import type { McpClientPool } from '../servers/client-pool.ts';
import type { ConnectorInstance } from '../servers/connector-instance.ts';
import { runOutsideUpstreamRequestContext } from '../upstream/request-context.ts';

interface Deps {
  pool: Pick<McpClientPool, 'instances' | 'onStateChange'>;
  accessPolicy: () => ConnectorAccessPolicySnapshot;
  getScope: () => LocalIdentityScope | undefined;
  intervalMs?: number;
}

/** Keeps the tool definitions of the product's own connectors up to date in the background. */
export class ResidentDefinitions {
  readonly #deps: Deps;
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Follows the pool until the returned function is called. */
  start(): Dispose {
    this.scheduleResidentDefinitionRefresh();
    const unsubscribe = this.#deps.pool.onStateChange(() =>
      this.scheduleResidentDefinitionRefresh(),
    );
    return () => {
      unsubscribe();
      clearTimeout(this.#timer);
      this.#timer = undefined;
    };
  }

  /** Returns the identity under which the connector's definitions are kept, or undefined if they are not. */
  residentDefinitionScope(instance: ConnectorInstance, isExcluded = false): string | undefined {
    const { name, source, status, originalConfig: config, scope } = instance;
    const isResident =
      !isExcluded &&
      !instance.isExternal &&
      config.authType === 'dynamic-token' &&
      config.tokenProvider === accountTokenProviderName &&
      status === 'connected' &&
      config.enabled !== false &&
      canUseConnector(this.#deps.accessPolicy(), { source, name, config });
    return isResident ? scope.identityKey : undefined;
  }

  /** Sets the timer of the next refresh, unless it is set or there is nothing to refresh. */
  scheduleResidentDefinitionRefresh(): void {
    if (this.#timer || this.#listResident().length === 0) return;
    const { intervalMs = 5 * 60_000 } = this.#deps;
    runOutsideUpstreamRequestContext(() => {
      this.#timer = setTimeout(() => void this.#refresh(), intervalMs).unref();
    });
  }

  async #refresh(): Promise<void> {
    this.#timer = undefined;
    await Promise.all(this.#listResident().map((instance) => instance.refreshTools()));
    this.scheduleResidentDefinitionRefresh();
  }

  #listResident(): ConnectorInstance[] {
    const scope = this.#deps.getScope();
    if (!scope) return [];
    return this.#deps.pool.instances
      .snapshot(scope)
      .filter((instance) => this.residentDefinitionScope(instance) !== undefined);
  }
}
