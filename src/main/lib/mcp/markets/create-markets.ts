import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import type { SkillHubReader } from '#main/lib/extensions/skill-hub/skill-hub-reader.ts';
import type { NetworkFetch } from '#main/lib/network/request-options.ts';
import { trackResourceDownloadFailure } from '#main/lib/observability/resource-download-failure.ts';
import type { Dialogs } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketQuery } from '#shared/mcp/market.ts';
import { parseCliServerConfig } from '../connector-service/cli/cli-config.ts';
import { readIdentityMcpConfigForUse } from '../connectors/identity-projection.ts';
import type { HubRequests } from '../gateway-providers/hosted/hub-requests.ts';
import {
  readMarketMcpInstallDefinition,
  readPublicCliPackage,
} from '../gateway-providers/hosted/install-config.ts';
import type { McpRuntime } from '../mcp-runtime.ts';
import type { McpMarketDistribution } from './catalog/distribution.ts';
import { McpMarketCatalog } from './catalog/market-catalog.ts';
import { MarketSources } from './catalog/sources.ts';
import { apiConnectorToMarketMcpServers } from './definitions/api-connector.ts';
import { ConnectorHubClient } from './hub/connector-hub-client.ts';
import { CliBundleStore } from './managed-cli/bundle-store.ts';
import type { ManagedCliRuntime } from './managed-cli/cli-runtime.ts';
import { runHealthCheck } from './managed-cli/health-check.ts';
import { CommonCliLocalImportService } from './managed-cli/local-import.ts';
import { ManagedCliConnectors } from './managed-cli/managed-cli-connectors.ts';
import { MarketError } from './definitions/market-error.ts';
import { ConnectorMarketService } from './registry/connector-market-service.ts';
import { CompanionSkills, type ConnectorSkillInstaller } from './service/companion-skills.ts';
import { connectorProgramFolder, ConnectorPrograms } from './service/connector-programs.ts';
import { MarketAccess } from './service/market-access.ts';
import { MarketInstalls } from './service/market-installs.ts';
import { type EnterpriseConnectorMarket, MarketLists } from './service/market-lists.ts';
import { MarketRefresh } from './service/market-refresh.ts';
import { type PresetConnector, PresetConnectors } from './service/preset-connectors.ts';

/** What later areas contribute to the markets. */
export interface MarketExtensions {
  enterpriseMarket: EnterpriseConnectorMarket;
  skills: ConnectorSkillInstaller;
  cliRuntime: ManagedCliRuntime;
}

interface Deps {
  runtime: Pick<
    McpRuntime,
    | 'isIdentityMode'
    | 'service'
    | 'customConfig'
    | 'executionPolicy'
    | 'identityConnectorConfigOwner'
    | 'pool'
  >;
  fetch: NetworkFetch;
  createReader: (
    timeoutMs: number,
    appModeId: string | undefined,
    beforeSend?: () => void,
  ) => SkillHubReader;
  hubRequests: () => HubRequests;
  captureContext: (industryCode?: string) => PublicConnectorMarketContext;
  /** Returns whether the business API serves the public catalogue to this account. */
  usesBizPublicConnectorCatalog: () => boolean;
  marketSource: { resolve(): { prefersApi: boolean } };
  getSortOrder: (appModeId: string) => MarketQuery['sortBy'];
  organizationId: () => string | undefined;
  appModeId: () => string;
  presets: () => readonly PresetConnector[];
  distribution: () => McpMarketDistribution;
  readVariable: (name: string) => string | undefined;
  /** Returns a path below the agent home. */
  dataPath: (...segments: string[]) => string;
  dialogs: () => Pick<Dialogs, 'open'>;
  dropProviderTokens: (serverName: string) => void;
  log: CategoryLogger;
}

export type ConnectorMarkets = ReturnType<typeof createConnectorMarkets>;

const platformKey = `${process.platform}-${process.arch}`;

/** Assembles the services behind the connector markets. */
export function createConnectorMarkets(deps: Deps) {
  const { runtime, fetch, captureContext, organizationId, appModeId, log } = deps;
  const { usesBizPublicConnectorCatalog, marketSource } = deps;
  const { service, customConfig, executionPolicy } = runtime;
  const extensions: Partial<MarketExtensions> = {};

  const catalog = new McpMarketCatalog({
    sources: new MarketSources({
      distribution: deps.distribution,
      readVariable: deps.readVariable,
      cachePath: (name) => deps.dataPath('cache', 'mcp', name),
      homeDirectory: homedir,
      readFile: (file) => readFile(file, 'utf8'),
      log,
    }),
    fetch,
    trackFailure: ({ url, ...failure }) =>
      trackResourceDownloadFailure({
        scene: 'mcp-market',
        resource: 'market-catalog',
        resourceUrl: url,
        ...failure,
      }),
    log,
  });
  const hub = new ConnectorHubClient(deps);
  const connectorMarketService = new ConnectorMarketService({
    hub,
    readCatalog: () => catalog.readMarketMcpDefinitions(),
    captureContext,
  });
  const access = new MarketAccess({
    accessPolicy: executionPolicy.getSnapshot,
    readInstalled: () => {
      const { mcpServers, cliConnectors } = customConfig.readCustomMcpConfigSync();
      return { ...mcpServers, ...cliConnectors };
    },
    canRunCli: () => extensions.cliRuntime !== undefined,
  });
  const shared = {
    connectorMarketService,
    access,
    captureContext,
    usesBizPublicConnectorCatalog,
    marketSource,
    appModeId,
  };
  const lists = new MarketLists({
    ...shared,
    listExistingIds: () =>
      service.extensions.current.builtinServers?.listBuiltinServers().map(({ id }) => id) ?? [],
    enterpriseMarket: () => extensions.enterpriseMarket,
  });
  const skills = new CompanionSkills({
    skills: () => (runtime.isIdentityMode ? undefined : extensions.skills),
    getMarketConnectorByServerIdSync: (id) => catalog.getMarketConnectorByServerIdSync(id),
    log,
  });
  const managedCli = new ManagedCliConnectors({
    requireScope: requireChatIdentityScope,
    bindings: () => service.cliBindings,
    runtime: () => extensions.cliRuntime,
    bundles: new CliBundleStore({
      directory: () => deps.dataPath('cli-connectors'),
      platformKey,
      fetch,
      trackFailure: trackResourceDownloadFailure,
    }),
    healthCheck: runHealthCheck,
    listCliEntries() {
      const owner = runtime.identityConnectorConfigOwner;
      const { mcpServers, cliConnectors } = readIdentityMcpConfigForUse(owner, 'custom');
      const withTools = Object.entries(mcpServers).filter(([, { cli }]) => cli !== undefined);
      return { ...Object.fromEntries(withTools), ...cliConnectors };
    },
    readPublishedConfig: (name, entry) => {
      const source = entry._source === 'enterprise' ? 'enterprise' : 'market';
      const published =
        connectorMarketService.getLoadedServer(name, source, organizationId()) ??
        catalog.getMarketMcpServerByIdSync(name);
      const isSame = published?.marketId === entry._marketId && !published?.catalogSummary;
      return published && isSame ? { ...entry, ...published.defaultConfig } : undefined;
    },
    parseCliConfig: (name, entry) =>
      parseCliServerConfig(name, entry, {
        ...service.extensions.current,
        getCurrentOrgId: organizationId,
        appModeId,
      }),
    kibuy: () => service.extensions.current.kibuy,
    cancelOAuthFlow: (name) => runtime.pool.cancelAuth(requireChatIdentityScope(), name),
    dropProviderTokens: (name) => deps.dropProviderTokens(name),
    clearAuthorization: (name) => runtime.pool.clearAuth(requireChatIdentityScope(), name),
    isIdentityMode: runtime.isIdentityMode,
    platformKey,
    log,
  });
  const installs = new MarketInstalls({
    ...shared,
    customConfig,
    lists,
    catalog,
    skills,
    organizationId,
    readMarketMcpInstallDefinition: (resourceId, serverKey, context, detail) =>
      readMarketMcpInstallDefinition(
        resourceId,
        serverKey,
        context,
        {
          hub: deps.hubRequests(),
          readPublicConnectorDetail: hub.readPublicConnectorDetail,
          apiConnectorToMarketMcpServers: (connector, source) =>
            apiConnectorToMarketMcpServers(connector, source, { isHubDefinition: true, log }),
        },
        detail,
      ),
    prepareClis: () => managedCli.prepareMissing(),
    removeCli: (name) => managedCli.cleanupHttpCli(name, true),
    log,
  });
  return {
    /** Returns the package of a command-line tool that the market lists. Throws if the organisation forbids it. */
    readCliPackage(resourceId: string) {
      access.assert('market', 'install', resourceId);
      return readPublicCliPackage(resourceId, captureContext(), deps.hubRequests());
    },
    catalog,
    hub,
    connectorMarketService,
    access,
    lists,
    installs,
    managedCli,
    programs: new ConnectorPrograms({
      findUserPath: async () => service.extensions.current.findUserPath?.(),
      directory: deps.dataPath(connectorProgramFolder),
    }),
    refresh: new MarketRefresh({ ...shared, catalog, hub, lists }),
    presets: new PresetConnectors({
      ...shared,
      presets: deps.presets,
      platform: process.platform,
    }),
    localImport: new CommonCliLocalImportService({
      dialogs: deps.dialogs,
      installation() {
        if (extensions.cliRuntime) return extensions.cliRuntime.installation;
        throw new MarketError('CLI_RUNTIME_UNAVAILABLE');
      },
    }),
    captureContext,
    /** Registers a later area's contribution until the returned function is called. */
    register<Kind extends keyof MarketExtensions>(
      kind: Kind,
      extension: MarketExtensions[Kind],
    ): Dispose {
      extensions[kind] = extension;
      return () => {
        if (extensions[kind] === extension) delete extensions[kind];
      };
    },
  };
}
