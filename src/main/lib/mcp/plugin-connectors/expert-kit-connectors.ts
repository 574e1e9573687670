import { capturePublicConnectorMarketContext } from '#main/lib/extensions/skill-hub/market-context.ts';

interface MarketRequest {
  industryCode?: string;
  /** The ids under which a featured list shows the plugin. */
  featuredMarketIds?: readonly string[];
  isCurrent?: () => boolean;
}

/** The part of the plugin market that knows the connectors of its plugins. */
export interface ExpertKitMarket<Reference> {
  getExpertKitConnectorRefs?: (
    marketPluginId: string,
    request?: MarketRequest,
  ) => Promise<Reference[] | undefined>;
}

/** Returns the connectors that the market lists for a plugin. Throws if the user has changed the industry meanwhile. */
export async function getExpertKitConnectorRefs<Reference>(
  market: ExpertKitMarket<Reference>,
  marketPluginId: string,
  { industryCode, featuredMarketIds }: Omit<MarketRequest, 'isCurrent'> = {},
  captureContext = capturePublicConnectorMarketContext,
): Promise<Reference[]> {
  if (industryCode === undefined) {
    if (featuredMarketIds) throw new Error('Industry selection changed');
    return (await market.getExpertKitConnectorRefs?.(marketPluginId)) ?? [];
  }
  const context = captureContext(industryCode);
  const references = await market.getExpertKitConnectorRefs?.(marketPluginId, {
    industryCode,
    ...(featuredMarketIds && { featuredMarketIds, isCurrent: () => context.isCurrent() }),
  });
  context.assertCurrent();
  return references ?? [];
}
