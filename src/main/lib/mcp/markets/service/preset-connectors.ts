import type { MarketServer } from '#shared/mcp/market.ts';
import { MarketError } from '../definitions/market-error.ts';
import type { ConnectorMarketService } from '../registry/connector-market-service.ts';
import type { MarketAccess } from './market-access.ts';
import { assertPage, CONNECTOR_MARKET_PAGE_SIZE } from './market-lists.ts';

/** A connector that the product profile offers without the user looking for it. */
export interface PresetConnector {
  serverName: string;
  /** The market ids that it may have, the preferred one first. */
  marketIds: readonly string[];
  platforms: readonly string[];
}

interface Deps {
  presets: () => readonly PresetConnector[];
  platform: string;
  connectorMarketService: ConnectorMarketService;
  access: MarketAccess;
  appModeId: () => string;
}

/** Finds the market's definitions of the profile's preset connectors. */
export class PresetConnectors {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  supportedPresetConnectors(): PresetConnector[] {
    const { presets, platform } = this.#deps;
    return presets().filter(({ platforms }) => platforms.includes(platform));
  }

  /** Returns the default configuration of a preset connector, or undefined if there is none. */
  async readPresetConnectorConfig(
    serverName: string,
    assertCurrent: () => void,
  ): Promise<MarketServer['defaultConfig'] | undefined> {
    assertCurrent();
    const preset = this.supportedPresetConnectors().find((each) => each.serverName === serverName);
    if (!preset) return undefined;
    const check = (): void => {
      assertCurrent();
      this.#deps.access.assert('market', 'authenticate', serverName);
    };
    const definitions = await this.readPresetMarketDefinitions(check);
    const chosen = selectPresetMarketDefinition(preset, definitions);
    check();
    if (chosen?.marketSource === 'enterprise') {
      const message = `MCP_PRESET_RESOURCE_CONFLICT: ${serverName}`;
      throw new MarketError('MCP_PRESET_RESOURCE_CONFLICT', { message });
    }
    return chosen?.defaultConfig;
  }

  /** Returns all connectors of the market by market id and name. */
  async readPresetMarketDefinitions(check: () => void): Promise<Map<string, MarketServer>> {
    const { connectorMarketService, access, appModeId } = this.#deps;
    const mode = appModeId();
    const generation = connectorMarketService.getRegistryGeneration();
    const checkAll = (): void => {
      check();
      connectorMarketService.assertConnectorMarketRefreshCurrent(generation);
    };
    const definitions = new Map<string, MarketServer>();
    for (let page = 1; ; page += 1) {
      checkAll();
      const request = { page, pageSize: CONNECTOR_MARKET_PAGE_SIZE };
      const answer = await connectorMarketService.readPaginated(request, [], mode);
      checkAll();
      assertPage(answer.currentPage, page);
      for (const server of answer.servers) {
        if (!access.isMarketDefinitionSupported(server)) continue;
        definitions.set(`${server.marketId}:${server.id}`, server);
      }
      if (!answer.hasMore) return definitions;
    }
  }
}

function selectPresetMarketDefinition(
  { serverName, marketIds }: PresetConnector,
  definitions: ReadonlyMap<string, MarketServer>,
): MarketServer | undefined {
  return marketIds
    .map((marketId) => definitions.get(`${marketId}:${serverName}`))
    .find((definition) => definition !== undefined);
}
