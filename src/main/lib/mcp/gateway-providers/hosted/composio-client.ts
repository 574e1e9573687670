import type { AuthManager } from '#main/auth/auth-manager.ts';
import type { BusinessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import type { IdentityConnectorConfigStore } from '../../connectors/connector-store.ts';
import type { McpClientPool } from '../../servers/client-pool.ts';
import type { PoolClient } from '../../servers/pool-client.ts';
import { composioAdapterHandler, composioServerName } from '../definitions/profiles.ts';
import type { ComposioRuntime } from './composio-runtime.ts';

interface Deps {
  runtime: Pick<ComposioRuntime, 'getConfiguration'>;
  pool: Pick<McpClientPool, 'get' | 'reconnect'>;
  store: Pick<IdentityConnectorConfigStore, 'getRuntimeConnector' | 'setRuntimeConnector'>;
  accounts: () => Pick<AuthManager, 'captureAuthOperationIdentity' | 'isAuthenticated'>;
  admission: Pick<BusinessAdmission, 'isBlocked' | 'run'>;
  getScope: () => LocalIdentityScope | undefined;
  /** Applies the connector configuration to the pool. It runs inside admitted work. */
  reloadAdmittedMcpAdaptor: (scope: LocalIdentityScope) => Promise<void>;
}

const runtimeSourceRef = 'runtime:composio';

/** Keeps the pool's connector for the hosted provider in step with the enabled applications. */
export class ComposioClient {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns whether the client is the runtime connector, and not another one of that name. */
  isComposioRuntimeClient(scope: LocalIdentityScope, client: PoolClient): boolean {
    const { name, source, originalConfig, identityBinding } = client;
    const isRuntimeClient =
      name === composioServerName &&
      source === 'market' &&
      originalConfig?._source === 'market' &&
      originalConfig.gatewayAdapterHandler === composioAdapterHandler;
    if (!isRuntimeClient) return false;
    const record = this.#deps.store.getRuntimeConnector(scope, name);
    return (
      record?.source === 'market' &&
      record.sourceRef === runtimeSourceRef &&
      record.connectorId === identityBinding?.connectorId &&
      record.configRevision === identityBinding.configRevision
    );
  }

  /** Returns whether the pool runs exactly this configuration, or no runtime connector if there is none. */
  isComposioConfigurationApplied(
    scope: LocalIdentityScope,
    configuration?: { config: StoredServerConfig },
  ): boolean {
    const { pool, store } = this.#deps;
    const client = pool.get(scope, composioServerName);
    const isRuntimeClient = client !== undefined && this.isComposioRuntimeClient(scope, client);
    const record = store.getRuntimeConnector(scope, composioServerName);
    if (!configuration) return !isRuntimeClient && record === undefined;
    return (
      isRuntimeClient &&
      client.status === 'connected' &&
      JSON.stringify(record?.config) === JSON.stringify(configuration.config)
    );
  }

  /** Applies the current configuration. Returns whether it is in effect for the account that asked. */
  refreshComposioConfiguration(): Promise<boolean> {
    return this.#runAdmitted('mcp.composio-reload', async (scope, isSameAccount) => {
      const { runtime, pool, reloadAdmittedMcpAdaptor } = this.#deps;
      this.#setRecord(scope, runtime.getConfiguration()?.config);
      await reloadAdmittedMcpAdaptor(scope);
      if (!isSameAccount()) return false;
      const configuration = runtime.getConfiguration();
      const client = pool.get(scope, composioServerName);
      const isStale =
        configuration !== undefined &&
        client !== undefined &&
        !['connected', 'pending'].includes(client.status) &&
        this.isComposioRuntimeClient(scope, client);
      if (isStale) await pool.reconnect(scope, composioServerName);
      return true;
    });
  }

  /** Connects the runtime connector anew. */
  reinitializeComposioRuntime(): Promise<boolean> {
    return this.#runAdmitted('mcp.composio-reinitialize', async (scope) => {
      const { runtime, pool, reloadAdmittedMcpAdaptor } = this.#deps;
      if (!runtime.getConfiguration()) return false;
      const client = pool.get(scope, composioServerName);
      if (!client) await reloadAdmittedMcpAdaptor(scope);
      else if (!this.isComposioRuntimeClient(scope, client)) return false;
      else await pool.reconnect(scope, composioServerName);
      return true;
    });
  }

  async #runAdmitted(
    label: string,
    work: (scope: LocalIdentityScope, isSameAccount: () => boolean) => Promise<boolean>,
  ): Promise<boolean> {
    const { accounts, admission, getScope, runtime } = this.#deps;
    const account = accounts();
    const isSame = account.captureAuthOperationIdentity();
    const scope = getScope();
    if (admission.isBlocked() || !account.isAuthenticated() || !isSame?.() || !scope) return false;
    const isSameAccount = (): boolean => accounts() === account && isSame();
    return admission.run(async () => {
      if (!(await work(scope, isSameAccount)) || !isSameAccount()) return false;
      return this.isComposioConfigurationApplied(scope, runtime.getConfiguration());
    }, label);
  }

  /** The connector exists only in memory, because it is derived from the account's installs at the hub. */
  #setRecord(scope: LocalIdentityScope, config: StoredServerConfig | undefined): void {
    const { store } = this.#deps;
    const before = store.getRuntimeConnector(scope, composioServerName);
    if (JSON.stringify(before?.config) === JSON.stringify(config)) return;
    const record: ConnectorRecord | undefined = config && {
      schemaVersion: 1,
      connectorId: runtimeSourceRef,
      name: composioServerName,
      displayName: config._displayName ?? composioServerName,
      source: 'market',
      sourceRef: runtimeSourceRef,
      enabled: true,
      configRevision: (before?.configRevision ?? 0) + 1,
      config,
    };
    store.setRuntimeConnector(scope, composioServerName, record);
  }
}
