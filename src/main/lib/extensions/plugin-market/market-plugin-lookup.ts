import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { readMarketPluginId } from '../plugins/installed-plugins.ts';
import { toPluginIdentityKey } from '../plugins/market-index.ts';
import type { PluginManifest } from '../plugins/package/manifest.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import type { PluginInstallDiagnostics } from '../install-reports/install-diagnostics.ts';
import type { PluginMarketServiceImpl } from './plugin-market-service.ts';

interface Deps {
  market: Pick<PluginMarketServiceImpl, 'list' | 'listForIndustry' | 'listLocal'>;
  log: CategoryLogger;
}

/** Finds the market plugins that installed folders stem from. */
export class MarketPluginLookup {
  readonly #deps: Deps;
  #localPlugins: ReadonlyMap<string, Pick<CloudPlugin, 'name' | 'version'>> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** The plugins of the local catalogue by folder name. Empty until `initMarketPluginsCache` has read it. */
  get localPlugins(): ReadonlyMap<string, Pick<CloudPlugin, 'name' | 'version'>> {
    return this.#localPlugins ?? new Map();
  }

  /** Reads the local catalogue, unless that has been done. */
  async initMarketPluginsCache(): Promise<void> {
    const { market, log } = this.#deps;
    if (this.#localPlugins) return;
    const plugins = await market.listLocal().catch((error: unknown) => {
      const fields = { error: errorMessage(error) };
      log.warn('Failed to initialize local market plugins cache', fields);
      return [];
    });
    this.#localPlugins = new Map(
      plugins.map(({ folderName, name, version }) => [folderName, { name, version }]),
    );
    log.info('Market plugins cache initialized', { count: this.#localPlugins.size });
  }

  /** Prefers the recorded market id, then the name, then the folder. */
  resolveCloudMarketPluginForInstalledFolder(
    plugins: readonly CloudPlugin[],
    folderName: string,
    manifest: PluginManifest | undefined,
  ): CloudPlugin | null {
    const marketId = manifest && readMarketPluginId(manifest);
    const key = toPluginIdentityKey(manifest?.name);
    return (
      plugins.find(({ marketPluginId }) => marketPluginId === marketId) ??
      plugins.find(
        ({ marketPluginId, pluginName }) =>
          key !== undefined && [marketPluginId, pluginName].map(toPluginIdentityKey).includes(key),
      ) ??
      plugins.find((plugin) => plugin.folderName === folderName) ??
      null
    );
  }

  /** Returns null if the market has none, or cannot be reached. */
  async findCloudMarketPluginByInstalledFolder(
    folderName: string,
    manifest?: PluginManifest,
    diagnostics?: PluginInstallDiagnostics,
  ): Promise<CloudPlugin | null> {
    try {
      const plugins = await this.#deps.market.list(diagnostics);
      return this.resolveCloudMarketPluginForInstalledFolder(plugins, folderName, manifest);
    } catch (error) {
      diagnostics?.sourceResult('unavailable', false, true);
      const fields = { folderName, error: errorMessage(error) };
      this.#deps.log.warn('Failed to find cloud market plugin by installed folder', fields);
      return null;
    }
  }

  /** In an industry, the folder name must belong to exactly the expected plugin. */
  async findCloudMarketPluginByFolderName(
    folderName: string,
    diagnostics?: PluginInstallDiagnostics,
    industry?: MarketContext,
    expectedMarketPluginId?: string,
  ): Promise<CloudPlugin | null> {
    if (!industry) {
      return this.findCloudMarketPluginByInstalledFolder(folderName, undefined, diagnostics);
    }
    const plugins = await this.#deps.market.listForIndustry(industry, diagnostics);
    industry.assertCurrent();
    const named = plugins.filter((plugin) => plugin.folderName === folderName);
    const [plugin = null] = named;
    const expected = expectedMarketPluginId ?? plugin?.marketPluginId;
    const isUnique = named.every(({ marketPluginId }) => marketPluginId === expected);
    if (!isUnique) throw new CodedError('PLUGIN_MARKET_IDENTITY_MISMATCH');
    return plugin;
  }
}
