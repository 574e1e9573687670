import * as z from 'zod';
import { HubMarketReader } from '#main/lib/extensions/skill-hub/hub-market-reader.ts';
import type { PublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';
import { resolveMarketCategoryWire } from '#main/lib/extensions/skill-hub/market-wire.ts';
import {
  type MarketCategory,
  marketParameterSchema,
  type MarketQuery,
  type PublicConnectorDetail,
} from '#shared/mcp/market.ts';
import { isHttpUrl } from '#shared/profile/urls.ts';
import {
  type ConnectorPage,
  connectorDetailSchema,
  connectorPageSchema,
} from '#shared/skill-hub/connector-records.ts';
import { MarketError } from '../definitions/market-error.ts';

export type MarketContext = Pick<PublicConnectorMarketContext, 'code' | 'assertCurrent'>;

type HubDeps = ConstructorParameters<typeof HubMarketReader>[0] & {
  /** Returns the order in which the profile wants a mode's market to be listed. */
  getSortOrder: (appModeId: string) => MarketQuery['sortBy'];
};

/** Reads the connectors of the skill hub. Every request fails once its context is outdated. */
export class ConnectorHubClient {
  readonly #hub: HubMarketReader;
  readonly #getSortOrder: HubDeps['getSortOrder'];

  constructor({ getSortOrder, ...deps }: HubDeps) {
    this.#hub = new HubMarketReader(deps);
    this.#getSortOrder = getSortOrder;
  }

  async readPage(
    query: MarketQuery & { page: number; pageSize: number },
    context: MarketContext,
  ): Promise<ConnectorPage> {
    const sortBy = query.sortBy ?? this.#getSortOrder(context.code);
    const request = { ...query, sortBy: sortBy === 'serverDefault' ? undefined : sortBy };
    return connectorPageSchema.parse(await this.#hub.readList('connector', request, context));
  }

  readCategories(context: MarketContext): Promise<MarketCategory[]> {
    return this.#hub.readCategories('connector', context);
  }

  readonly readPublicConnectorDetail = async (
    resourceId: string,
    context: MarketContext,
  ): Promise<Omit<PublicConnectorDetail, 'installed'>> => {
    const answer = await this.#hub.readDetail('connector', resourceId, context);
    const detail = connectorDetailSchema.parse(answer);
    if (detail.id !== resourceId) throw new MarketError('MCP_MARKET_RESOURCE_CONFLICT');
    return {
      id: detail.id,
      serverKey: detail.server_key,
      name: detail.display_name || detail.server_key,
      nameZh: detail.display_name_cn ?? undefined,
      description: detail.description ?? undefined,
      descriptionZh: detail.description_cn ?? undefined,
      iconUrl: detail.icon_url ?? undefined,
      category: resolveMarketCategoryWire(detail.category) ?? undefined,
      providerName: detail.provider_name ?? undefined,
      homepageUrl: isHttpUrl(detail.homepage_url ?? '') ? detail.homepage_url! : undefined,
      authType: detail.auth_type ?? 'none',
      readme: detail.readme_content ?? undefined,
      readmeZh: detail.readme_content_cn ?? undefined,
      parameters: z.array(marketParameterSchema).parse(detail.parameters ?? []),
    };
  };
}
