import type {
  MarketPluginCard,
  MarketPluginPage,
} from '#shared/extension-market/plugin-records.ts';
import type { MarketListQuery } from '#shared/extension-market/skill-records.ts';
import { compareVersions } from '#shared/extension-market/compare-versions.ts';
import type { MarketCategory } from '#shared/mcp/market.ts';
import type { MarketPlugin, UnifiedPlugin } from '#shared/plugins/plugin-records.ts';
import { filterExtensionMarketItems } from '../skill-market/industry-visibility.ts';
import type { MarketContext } from '../skill-hub/hub-market-reader.ts';
import type { CloudPlugin } from './cloud-plugin.ts';
import { defaultPagination, type PluginMarketServiceImpl } from './plugin-market-service.ts';

interface Deps {
  market: PluginMarketServiceImpl;
  listCategories: (context?: MarketContext) => Promise<MarketCategory[]>;
  listInstalled: () => Promise<UnifiedPlugin[]>;
  captureIndustry: (code: string) => MarketContext;
  getSelectedIndustry: () => string | undefined;
}

/** Lists the plugins of the market for pages, with what is installed of them. */
export class MarketPluginCards {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async listPaginated({ industryCode, ...request }: MarketListQuery): Promise<MarketPluginPage> {
    const { market, listInstalled } = this.#deps;
    const industry = this.#capture(industryCode);
    const query = { ...defaultPagination, ...request };
    const [page, installed] = await Promise.all([
      market.listPaginated(query, industry),
      listInstalled(),
    ]);
    industry?.assertCurrent();
    return { ...page, plugins: page.plugins.map((plugin) => toCard(plugin, installed)) };
  }

  async get(pluginId: string, industryCode?: string): Promise<MarketPluginCard> {
    const industry = this.#capture(industryCode);
    const plugin = await this.#deps.market.getDetail(pluginId, industry);
    const installed = await this.#deps.listInstalled();
    industry?.assertCurrent();
    return toCard(plugin, installed);
  }

  /** Prefers the market's own categories to those that its plugins name. */
  async listMarketCategories(industryCode?: string): Promise<MarketCategory[]> {
    const { market, listCategories } = this.#deps;
    const industry = this.#capture(industryCode);
    const page = await market.listPaginated(defaultPagination, industry);
    industry?.assertCurrent();
    const derived = new Map(
      page.plugins.flatMap(({ category }) => (category ? [[category.code, category]] : [])),
    );
    const isLocal = page.plugins.some(({ marketSource }) => marketSource === 'local');
    const categories = isLocal ? [] : await listCategories(industry);
    industry?.assertCurrent();
    return categories.length > 0 ? categories : Array.from(derived.values());
  }

  /** Lists the plugins that the selected industry shows, for searches over everything. */
  async listOffered(): Promise<MarketPlugin[]> {
    const { market, getSelectedIndustry } = this.#deps;
    const plugins = await market.list();
    return filterExtensionMarketItems(plugins, getSelectedIndustry()).map((plugin) => ({
      marketPluginId: plugin.marketPluginId,
      folderName: plugin.folderName,
      name: plugin.name,
      description: plugin.description,
      descriptionZh: plugin.descriptionCn,
      version: plugin.version,
      category: plugin.category?.code,
      icon: plugin.iconUrl,
      source: 'market',
      installed: false,
    }));
  }

  #capture(industryCode: string | undefined): MarketContext | undefined {
    return industryCode ? this.#deps.captureIndustry(industryCode) : undefined;
  }
}

function toCard(plugin: CloudPlugin, installed: readonly UnifiedPlugin[]): MarketPluginCard {
  const { marketPluginId, version = '', folderName } = plugin;
  const own = installed.find(
    (one) => one.source === 'market' && one.marketPluginId === marketPluginId,
  );
  const { installedVersion } = own ?? {};
  return {
    marketPluginId,
    marketSource: plugin.marketSource,
    source: 'market',
    folderName: own?.folderName ?? folderName,
    name: plugin.name,
    nameCn: plugin.nameCn,
    description: plugin.description,
    descriptionCn: plugin.descriptionCn,
    version,
    author: plugin.author,
    iconUrl: plugin.iconUrl,
    category: plugin.category,
    skillCount: plugin.skillCount,
    commandCount: plugin.commandCount,
    connectorCount: plugin.connectorCount,
    installed: own !== undefined,
    disabled: own?.disabled ?? false,
    installedVersion,
    hasUpdate: installedVersion !== undefined && compareVersions(version, installedVersion) > 0,
  };
}
