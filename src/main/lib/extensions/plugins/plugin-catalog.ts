import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  MarketPlugin,
  PluginCommandRecord,
  PluginSkillRecord,
  PluginSource,
  UnifiedPlugin,
} from '#shared/plugins/plugin-records.ts';
import { collectPluginCommands, collectPluginSkills } from './agent-records.ts';
import { noConnectorHost, type PluginConnectorHost } from './connector-host.ts';
import {
  dedupeBySourcePriority,
  type LocatedPlugin,
  scanPluginRoots,
} from './installed-plugins.ts';
import { buildMarketPluginIndex, type InstalledMarketPluginIndex } from './market-index.ts';
import type { PluginDirectories } from './plugin-roots.ts';

export interface CatalogDeps {
  directories: PluginDirectories;
  log: CategoryLogger;
}

type ListMarketPlugins = () => Promise<MarketPlugin[]>;

export interface RuntimeCompatibilityEntry {
  folderName: string;
  packageName?: string;
  path: string;
  disabled: boolean;
  isCustom: boolean;
  source: PluginSource;
}

/** Lists the plugins of the signed-in identity, and what they contribute. */
export class PluginCatalog {
  protected readonly deps: CatalogDeps;
  protected connectors: PluginConnectorHost = noConnectorHost;
  #listMarketPlugins: ListMarketPlugins = async () => [];

  constructor(deps: CatalogDeps) {
    this.deps = deps;
  }

  /** Lets plugins have connectors until the returned function is called. */
  attachConnectorHost(host: PluginConnectorHost): Dispose {
    this.connectors = host;
    return () => {
      if (this.connectors === host) this.connectors = noConnectorHost;
    };
  }

  /** Lets `listAll` include the plugins of the public market until the returned function is called. */
  attachMarket(listPlugins: ListMarketPlugins): Dispose {
    this.#listMarketPlugins = listPlugins;
    return () => {
      if (this.#listMarketPlugins === listPlugins) this.#listMarketPlugins = async () => [];
    };
  }

  getUserPluginsDir(): string {
    return this.deps.directories.personalRoots().market;
  }

  /** Lists every installed plugin, including disabled ones and those that another one of the same name hides. */
  scanInstalledPlugins(): Promise<LocatedPlugin[]> {
    const { directories, log } = this.deps;
    const isConnectorEnabled: PluginConnectorHost['isEnabled'] = (scope, key) =>
      this.connectors.isEnabled(scope, key);
    return scanPluginRoots({ directories, isConnectorEnabled, log });
  }

  /** Lists the plugins in effect, one per folder name. */
  async listInstalled({ includeDisabled = true } = {}): Promise<LocatedPlugin[]> {
    const plugins = dedupeBySourcePriority(await this.scanInstalledPlugins());
    return includeDisabled ? plugins : plugins.filter(({ disabled }) => !disabled);
  }

  async listInstalledUnified(): Promise<UnifiedPlugin[]> {
    const scope = this.deps.directories.captureScope();
    return (await this.listInstalled()).map((plugin) => this.#toUnified(scope, plugin));
  }

  /** Lists the installed plugins, followed by those of the market that are not installed. */
  async listAll(): Promise<(UnifiedPlugin | MarketPlugin)[]> {
    const installed = await this.listInstalledUnified();
    const marketIds = new Set(installed.map(({ marketPluginId }) => marketPluginId));
    const offered = await this.#listMarketPlugins();
    return [...installed, ...offered.filter((plugin) => !marketIds.has(plugin.marketPluginId))];
  }

  /** Returns the installed public-market plugins that stem from the market plugin or one of its featured ids. */
  async findInstalledMarketPlugins(
    marketPluginId: string,
    scope: LocalIdentityScope | undefined,
    featuredMarketIds: readonly string[] = [],
  ): Promise<UnifiedPlugin[]> {
    if (scope) assertLocalIdentityScope(scope);
    const ids = [marketPluginId, ...featuredMarketIds];
    const plugins = await this.listInstalled();
    if (scope) assertLocalIdentityScope(scope);
    return plugins
      .filter(
        ({ source, dovriMarket, enterpriseSource }) =>
          source === 'market' &&
          !enterpriseSource &&
          dovriMarket !== undefined &&
          ids.includes(dovriMarket.pluginId),
      )
      .map((plugin) => this.#toUnified(scope, plugin));
  }

  async collectInstalledPluginSkills(): Promise<PluginSkillRecord[]> {
    const scope = this.deps.directories.captureScope();
    return collectPluginSkills(await this.listInstalled({ includeDisabled: false }), scope);
  }

  async collectInstalledPluginCommands(): Promise<PluginCommandRecord[]> {
    return collectPluginCommands(await this.listInstalled({ includeDisabled: false }));
  }

  async scanInstalledPluginsForRuntimeCompatibility(): Promise<RuntimeCompatibilityEntry[]> {
    return (await this.listInstalled()).map(
      ({ folderName, packageName, directory, disabled, isCustom, source }) => ({
        folderName,
        packageName,
        path: directory,
        disabled,
        isCustom,
        source,
      }),
    );
  }

  async buildInstalledMarketPluginIndex(): Promise<InstalledMarketPluginIndex> {
    return buildMarketPluginIndex((await this.deps.directories.preparePersonalPlugins()).market);
  }

  #toUnified(
    scope: LocalIdentityScope | undefined,
    { directory: _directory, ...plugin }: LocatedPlugin,
  ): UnifiedPlugin {
    const { folderName, version, source, dovriMarket, connectors } = plugin;
    return {
      ...plugin,
      displayName: plugin.name,
      source: toShownSource(source),
      installed: true,
      installedVersion: version,
      marketPluginId: dovriMarket?.pluginId,
      connectors: connectors.map((connector) => ({
        ...connector,
        status: this.connectors.status(scope, `${folderName}:${connector.id}`),
      })),
    };
  }
}

/** Returns the name that screens use for a plugin's source. */
export function toShownSource(source: PluginSource): UnifiedPlugin['source'] {
  return source === 'custom' ? 'user' : source;
}
