import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { ConnectorRecord } from '#shared/mcp/connector.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { type ConnectorDocument, requireRecord } from '../connectors/connector-document.ts';
import type { IdentityConnectorConfigStore } from '../connectors/connector-store.ts';
import { nameTaken } from '../markets/definitions/market-error.ts';
import type { BuiltinServers } from './builtin-servers.ts';
import type { CliCommitSteps } from './cli/cli-commit.ts';
import type { CliServerConfig } from './cli/cli-config.ts';
import { mergeKibuyCliInstallation } from './cli/kibuy-installation.ts';
import { isHttpCli } from './connector-status.ts';
import type { ConnectorServiceExtensions } from './extensions.ts';
import { type AdmissionDeps, assertConnectorAccess } from './manual-approval.ts';

interface Deps extends Pick<AdmissionDeps, 'accessPolicy'> {
  store: Pick<IdentityConnectorConfigStore, 'byName' | 'mutateSync' | 'execution'>;
  extensions: () => Partial<ConnectorServiceExtensions>;
  builtinServers: Pick<BuiltinServers, 'updateIdentityBuiltin'>;
  cliCommits: Pick<
    CliCommitSteps,
    'activateCommittedHttpCli' | 'captureKibuyCliContext' | 'prepareCommittedKibuyCli'
  >;
  parseCliConfig: (serverName: string, entry: StoredServerConfig) => CliServerConfig | null;
}

export interface EnableResult {
  success: boolean;
  enabled: boolean;
}

/** Switches connectors on and off. */
export class ConnectorSwitches {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** With `expectedMarketId`, only a connector from that item of the market is switched. */
  async setServerEnabled(
    scope: LocalIdentityScope,
    name: string,
    enabled: boolean,
    assertCurrentScope: () => void = () => assertLocalIdentityScope(scope),
    expectedMarketId?: string,
  ): Promise<EnableResult> {
    if (expectedMarketId !== undefined) {
      return this.setBoundMarketServerEnabled(
        scope,
        name,
        expectedMarketId,
        enabled,
        assertCurrentScope,
      );
    }
    const { appConnectorHost } = this.#deps.extensions();
    if (appConnectorHost?.manages(scope, name)) {
      await appConnectorHost.setEnabled(scope, name, enabled);
      assertCurrentScope();
      return { success: true, enabled };
    }
    if (!this.#deps.store.byName(scope, name)) {
      await this.#deps.builtinServers.updateIdentityBuiltin(scope, name, { enabled });
      return { success: true, enabled };
    }
    await this.#toggle(scope, name, enabled);
    assertCurrentScope();
    return { success: true, enabled };
  }

  /** Installs the market's connector first if it is missing. */
  async setBoundMarketServerEnabled(
    scope: LocalIdentityScope,
    name: string,
    marketId: string,
    enabled: boolean,
    assertCurrentScope: () => void = () => assertLocalIdentityScope(scope),
  ): Promise<EnableResult> {
    const record = this.#deps.store.byName(scope, name);
    assertCurrentScope();
    const { appConnectorHost, market } = this.#deps.extensions();
    if (appConnectorHost?.manages(scope, name)) {
      throw nameTaken();
    }
    if (record) assertMarketBinding(record, marketId);
    if (!record && !enabled) return { success: true, enabled };
    if (!record) {
      const installed = await market?.installMarketServer(name, 'market', assertCurrentScope, {
        expectedMarketId: marketId,
        preserveExisting: true,
        allowBundledSkillReplacement: false,
      });
      assertCurrentScope();
      if (!installed?.success) return { success: false, enabled: false };
    }
    await this.#toggle(scope, name, enabled, marketId);
    assertCurrentScope();
    return { success: true, enabled };
  }

  async #toggle(
    scope: LocalIdentityScope,
    name: string,
    enabled: boolean,
    expectedMarketId?: string,
  ): Promise<void> {
    const committed = this.#deps.store.mutateSync(scope, (document) => {
      const record = requireRecord(document, name);
      if (expectedMarketId !== undefined) assertMarketBinding(record, expectedMarketId);
      assertConnectorAccess(this.#deps.accessPolicy(), record, enabled ? 'enable' : 'disable');
      record.enabled = enabled;
      if (enabled) record.config = this.#refreshKibuyCli(record);
      if (record.source === 'plugin') switchPluginConnector(document, record, enabled);
      return record;
    });
    await this.#switchCli(scope, committed, enabled);
  }

  /** Returns the configuration with the command-line tool that the market publishes for the connector now. */
  #refreshKibuyCli({ name, config }: ConnectorRecord): StoredServerConfig {
    const { market, kibuy } = this.#deps.extensions();
    const definition = kibuy?.isKibuyMcpConnector(name, config)
      ? market?.getLoadedServer(name, 'market')
      : undefined;
    if (!kibuy || !definition || definition.catalogSummary) return config;
    const { parseCliConfig } = this.#deps;
    return mergeKibuyCliInstallation(name, config, definition, { kibuy, parseCliConfig }) ?? config;
  }

  /** Installs or removes the command-line tool of a connector that has one. */
  async #switchCli(
    scope: LocalIdentityScope,
    { connectorId, configRevision, name, config }: ConnectorRecord,
    enabled: boolean,
  ): Promise<void> {
    const { managedCli, kibuy } = this.#deps.extensions();
    const isKibuy = kibuy?.isKibuyMcpConnector(name, config) ?? false;
    if (!managedCli || (!isKibuy && !isHttpCli(config))) return;
    if (!enabled) {
      await managedCli.teardownCliOnDisable(name);
      return;
    }
    const isCommitted = (): boolean => {
      const current = this.#deps.store.execution(scope, connectorId);
      return current?.enabled === true && current.configRevision === configRevision;
    };
    const { cliCommits } = this.#deps;
    if (isKibuy) {
      const assertContext = cliCommits.captureKibuyCliContext();
      await cliCommits.prepareCommittedKibuyCli(name, config, isCommitted, assertContext);
    } else await cliCommits.activateCommittedHttpCli(name, config, isCommitted);
  }
}

/** Throws unless the connector was installed from that item of the market. */
export function assertMarketBinding({ config }: ConnectorRecord, marketId: string): void {
  if (config._source === 'market' && config._marketId === marketId) return;
  throw nameTaken();
}

/** A plugin's connector is on while its key is in the list. Its name is "plugin:" and that key. */
function switchPluginConnector(
  { preferences }: ConnectorDocument,
  { name }: ConnectorRecord,
  enabled: boolean,
): void {
  const key = name.replace(/^plugin:/, '');
  const others = preferences.pluginConnectorEnabledList.filter((known) => known !== key);
  preferences.pluginConnectorEnabledList = enabled ? [...others, key] : others;
}
