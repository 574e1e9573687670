import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { assertPlainNames } from '#shared/package-names.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import type { MarketParameter, MarketServer, SkillWarning } from '#shared/mcp/market.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { getCliExecutionMode } from '../../connector-service/cli/execution-mode.ts';
import type {
  MarketInstallOptions,
  MarketUninstallResult,
} from '../../connector-service/extensions.ts';
import { type CustomMcpConfig, configBuckets } from '../../connectors/config-merge.ts';
import { ConnectorError } from '../../connectors/connector-error.ts';
import type { CustomMcpConfigAccess } from '../../connectors/custom-mcp-config.ts';
import type { McpMarketCatalog } from '../catalog/market-catalog.ts';
import { buildMarketApiKeyHeaders, isMarketApiKeyEntry } from '../definitions/api-key.ts';
import { getMarketServerParameters } from '../definitions/installed-parameters.ts';
import { MarketError, nameTaken } from '../definitions/market-error.ts';
import type { ConnectorMarketService } from '../registry/connector-market-service.ts';
import type { CompanionSkills } from './companion-skills.ts';
import { createInstalledEntry, isDefined, withParameters } from './install-entry.ts';
import type { ConnectorMarketSource, MarketAccess } from './market-access.ts';
import type { MarketLists } from './market-lists.ts';

export interface InstallOptions extends MarketInstallOptions {
  /** The full definition, if the caller has already read it. */
  resolvedDefinition?: MarketServer;
  /** The values for the connector's parameters. */
  parameters?: Record<string, string>;
  /** The digest of what the user was told. Without it, nobody was. */
  shownDigest?: string;
}

/** Names a connector of a market. With a resource id, it is exactly that one of an industry's market. */
export interface MarketOffer {
  serverId: string;
  marketSource?: ConnectorMarketSource;
  marketResourceId?: string;
  industryCode?: string;
}

export interface InstallResult {
  success: boolean;
  alreadyInstalled: boolean;
  skillWarnings: SkillWarning[];
}

interface Deps {
  customConfig: Pick<CustomMcpConfigAccess, 'readCustomMcpConfig' | 'writeCustomMcpConfig'>;
  access: MarketAccess;
  lists: MarketLists;
  connectorMarketService: ConnectorMarketService;
  catalog: Pick<McpMarketCatalog, 'getMarketMcpServerByIdSync'>;
  skills: CompanionSkills;
  captureContext: (industryCode?: string) => PublicConnectorMarketContext;
  usesBizPublicConnectorCatalog: () => boolean;
  readMarketMcpInstallDefinition: (
    resourceId: string,
    serverKey: string,
    context: Pick<PublicConnectorMarketContext, 'code' | 'assertCurrent'>,
    detail?: Partial<MarketServer>,
  ) => Promise<MarketServer>;
  organizationId: () => string | undefined;
  /** Prepares the command-line tools of new connectors. Never rejects: a failure becomes the connector's state. */
  prepareClis: () => Promise<void>;
  /** Removes what the connector's command-line tool has left. */
  removeCli: (serverName: string) => Promise<void>;
  log: CategoryLogger;
}

/** Installs, configures and removes the connectors of the markets. */
export class MarketInstalls {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Installs a connector and switches it on. An installed one is left as it is. */
  async installMarketServer(
    name: string,
    source: ConnectorMarketSource,
    assertCurrent: () => void = () => {},
    options: InstallOptions = {},
  ): Promise<InstallResult> {
    const { customConfig, access, skills } = this.#deps;
    access.assert(source, 'install', name);
    const { expectedMarketId, allowBundledSkillReplacement = true } = options;
    const isInstalled = (document: CustomMcpConfig): boolean => {
      const existing = findEntry(document, name)?.entry;
      if (!existing || !isDefined(existing)) return false;
      const isSame =
        existing._source === source &&
        (expectedMarketId === undefined || existing._marketId === expectedMarketId);
      if (!isSame) throw nameTaken();
      return true;
    };
    const alreadyInstalled = { success: true, alreadyInstalled: true, skillWarnings: [] };
    const before = await customConfig.readCustomMcpConfig();
    assertCurrent();
    if (isInstalled(before)) return alreadyInstalled;
    const definition =
      options.resolvedDefinition ?? (await this.readDefinition(name, source, assertCurrent));
    assertCurrent();
    const isExpected = expectedMarketId === undefined || definition.marketId === expectedMarketId;
    if (definition.id !== name || !isExpected || !access.isMarketDefinitionSupported(definition)) {
      throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
    }
    if (options.shownDigest !== undefined && options.shownDigest !== digestOffer(definition)) {
      throw new MarketError('MCP_MARKET_REGISTRY_CHANGED');
    }
    assertPlainNames([definition.name, definition.name_zh]);
    const entry = createInstalledEntry(definition, {
      parameters: options.parameters,
      organizationId: this.#deps.organizationId(),
    });
    // Throws if the values cannot be sent.
    if (entry._parameters && isMarketApiKeyEntry(entry)) buildMarketApiKeyHeaders(entry);
    // Another request may have installed the connector while its definition was loading.
    const document = await customConfig.readCustomMcpConfig();
    if (isInstalled(document)) return alreadyInstalled;
    const isCli = getCliExecutionMode(entry) === 'managed_http_proxy';
    const bucket = isCli ? 'cliConnectors' : 'mcpServers';
    document[bucket] = { ...document[bucket], [name]: entry };
    await customConfig.writeCustomMcpConfig(document, assertCurrent);
    if (isCli) await this.#deps.prepareClis();
    const { warnings } = await skills.installBundledSkillsForMarketServer(name, definition, {
      assertCurrent,
      allowReplacement: allowBundledSkillReplacement,
      skipConnectorLookup: definition.marketDataSource === 'api',
    });
    return { success: true, alreadyInstalled: false, skillWarnings: warnings };
  }

  /** Installs what a page offers. */
  async installOffer(
    { serverId, marketSource = 'market', marketResourceId, industryCode }: MarketOffer,
    options: InstallOptions = {},
  ): Promise<InstallResult> {
    if (marketSource === 'enterprise' || !marketResourceId) {
      return this.installMarketServer(serverId, marketSource, undefined, options);
    }
    const context = this.#deps.captureContext(industryCode);
    return this.installIndustryMarketServer(serverId, marketResourceId, context, options);
  }

  /** Returns the definition from which `installOffer` would install the connector, and its digest. */
  async readOffer({
    serverId,
    marketSource = 'market',
    marketResourceId,
    industryCode,
  }: MarketOffer): Promise<{ definition: MarketServer; digest: string }> {
    const definition =
      marketSource === 'enterprise' || !marketResourceId
        ? await this.readDefinition(serverId, marketSource)
        : await this.#readIndustryDefinition(
            serverId,
            marketResourceId,
            this.#deps.captureContext(industryCode),
          );
    return { definition, digest: digestOffer(definition) };
  }

  /** Installs a connector of an industry's market under the resource id that the user has chosen. */
  async installIndustryMarketServer(
    serverId: string,
    marketResourceId: string,
    industryContext: PublicConnectorMarketContext,
    options: InstallOptions = {},
  ): Promise<InstallResult> {
    const definition = await this.#readIndustryDefinition(
      serverId,
      marketResourceId,
      industryContext,
    );
    return this.installMarketServer(serverId, 'market', () => industryContext.assertCurrent(), {
      ...options,
      expectedMarketId: options.expectedMarketId ?? definition.marketId,
      resolvedDefinition: definition,
      preserveExisting: true,
    });
  }

  async #readIndustryDefinition(
    serverId: string,
    marketResourceId: string,
    industryContext: PublicConnectorMarketContext,
  ): Promise<MarketServer> {
    const { access, usesBizPublicConnectorCatalog } = this.#deps;
    const assertCurrent = (): void => {
      industryContext.assertCurrent();
      access.assert('market', 'install', serverId);
    };
    assertCurrent();
    const guard = { code: industryContext.code, assertCurrent };
    const summary = usesBizPublicConnectorCatalog()
      ? undefined
      : await this.#findSummary(serverId, marketResourceId, guard);
    const definition = await this.#deps.readMarketMcpInstallDefinition(
      marketResourceId,
      serverId,
      guard,
      summary,
    );
    if (!definition.marketId || !access.isMarketDefinitionSupported(definition)) {
      throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
    }
    return definition;
  }

  /** Returns whether the market now runs the connector in another way than it was installed for. */
  hasPublishedExecutionModeMismatch(
    builtinId: string,
    entry: StoredServerConfig,
    source: ConnectorMarketSource,
  ): boolean {
    const { connectorMarketService, organizationId } = this.#deps;
    const published = connectorMarketService.getLoadedServer(builtinId, source, organizationId());
    if (!published || published.catalogSummary) return false;
    return getCliExecutionMode(published.defaultConfig) !== getCliExecutionMode(entry);
  }

  async uninstallMarketServer(name: string): Promise<MarketUninstallResult> {
    const { customConfig, skills } = this.#deps;
    const document = await customConfig.readCustomMcpConfig({ strict: true });
    const found = findEntry(document, name);
    if (!found || (found.entry._source !== 'market' && found.entry._source !== 'enterprise')) {
      throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
    }
    const { [name]: _removed, ...others } = document[found.bucket] ?? {};
    document[found.bucket] = others;
    await customConfig.writeCustomMcpConfig(document);
    if (found.entry.cli) await this.#deps.removeCli(name);
    const result = await skills.uninstallBundledSkillsForMarketServer(name, found.entry);
    return {
      success: true,
      removedSkills: result.removed,
      skippedSkills: result.skipped,
      skillWarnings: result.warnings,
    };
  }

  /**
   * Returns what a connector of a market or of a package asks for, and which of it has a value. The values stay in the
   * main process.
   */
  async getMarketServerParameters(
    name: string,
  ): Promise<{ parameters: MarketParameter[]; filledKeys: string[] }> {
    const document = await this.#deps.customConfig.readCustomMcpConfig();
    const own = findEntry(document, name)?.entry;
    const entry = own?._customApiKey ? own : this.#requireEntry(document, name);
    const { _parameters: values = {} } = entry;
    const parameters = getMarketServerParameters(entry);
    const filled = parameters.filter(
      ({ key }) => Object.hasOwn(values, key) && values[key]!.trim(),
    );
    return { parameters, filledKeys: filled.map(({ key }) => key) };
  }

  /** Replaces the connector's values. Null keeps a stored one, and a missing key removes it. */
  async setMarketServerParameters(
    name: string,
    edits: Readonly<Record<string, string | null>>,
  ): Promise<void> {
    const { customConfig, access, log } = this.#deps;
    const document = await customConfig.readCustomMcpConfig({ strict: true });
    const entry = this.#requireEntry(document, name);
    access.assert(entry._source === 'enterprise' ? 'enterprise' : 'market', 'configure', name);
    const { _parameters: stored = {} } = entry;
    const values = Object.fromEntries(
      Object.entries(edits).flatMap(([key, value]) => {
        const next = value ?? (Object.hasOwn(stored, key) ? stored[key] : undefined);
        return next === undefined ? [] : [[key, next]];
      }),
    );
    if (isMarketApiKeyEntry(entry)) {
      // Throws if the values cannot be sent.
      buildMarketApiKeyHeaders(entry, values);
      if (isSentInClear(entry.url)) {
        log.warn('A connector sends its API key without encryption', { name });
      }
    }
    const updated = withParameters(entry, values);
    const missing = getMarketServerParameters(entry).find(
      ({ key, required }) => required && !updated._parameters?.[key],
    );
    if (missing) throw new MarketError('MCP_MARKET_PARAMETER_REQUIRED');
    const { bucket } = findEntry(document, name)!;
    document[bucket] = { ...document[bucket], [name]: updated };
    await customConfig.writeCustomMcpConfig(document);
  }

  /** Returns a connector's full definition. Lists hold only summaries of the hub's connectors. */
  async readDefinition(
    name: string,
    source: ConnectorMarketSource,
    assertCurrent: () => void = () => {},
  ): Promise<MarketServer> {
    const { connectorMarketService, catalog, captureContext, organizationId } = this.#deps;
    const find = () => connectorMarketService.getLoadedServer(name, source, organizationId());
    if (source === 'market' && !find() && this.#deps.usesBizPublicConnectorCatalog()) {
      await this.#deps.lists.listPublicConnectorCatalog();
    }
    const loaded = find();
    if (loaded?.catalogSummary && loaded.marketResourceId) {
      const context = captureContext();
      const guard = (): void => {
        context.assertCurrent();
        assertCurrent();
      };
      return this.#deps.readMarketMcpInstallDefinition(
        loaded.marketResourceId,
        loaded.id,
        { code: context.code, assertCurrent: guard },
        loaded,
      );
    }
    const definition =
      loaded ?? (source === 'market' ? catalog.getMarketMcpServerByIdSync(name) : undefined);
    if (definition) return definition;
    throw new MarketError('MCP_MARKET_SERVER_NOT_FOUND');
  }

  async #findSummary(
    serverId: string,
    marketResourceId: string,
    { code, assertCurrent }: Pick<PublicConnectorMarketContext, 'code' | 'assertCurrent'>,
  ): Promise<MarketServer> {
    const options = { assertCurrent, prefersApi: true, isSummary: true };
    const { servers } = await this.#deps.lists.listAllPublicConnectorMarketPages(
      {},
      [],
      code,
      options,
    );
    const found = servers.find(
      (server) => server.id === serverId && server.marketResourceId === marketResourceId,
    );
    if (!found) throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
    return found;
  }

  #requireEntry(document: CustomMcpConfig, name: string): StoredServerConfig {
    const entry = findEntry(document, name)?.entry;
    if (entry?._source === 'market' || entry?._source === 'enterprise') return entry;
    throw new ConnectorError('IDENTITY_CONNECTOR_NOT_FOUND');
  }
}

/** Covers what the connector runs or reaches. Its texts and its icon may change at any time. */
function digestOffer({ defaultConfig, parameters = [] }: MarketServer): string {
  return canonicalJsonDigest({ defaultConfig, parameters });
}

function findEntry(document: CustomMcpConfig, name: string) {
  for (const bucket of configBuckets) {
    const servers = document[bucket] ?? {};
    if (Object.hasOwn(servers, name)) return { bucket, entry: servers[name]! };
  }
  return undefined;
}

function isSentInClear(address = ''): boolean {
  const url = URL.parse(address);
  return url?.protocol === 'http:' && !isLoopbackHost(url.hostname);
}
