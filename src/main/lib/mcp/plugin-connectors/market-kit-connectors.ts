import { getPluginMarket } from '#main/lib/extensions/plugin-market/plugin-market.ts';
import type { FeaturedMarketIds } from '#shared/extension-market/plugin-records.ts';
import { getExpertKitConnectorRefs } from './expert-kit-connectors.ts';

/** Returns the ids of the market connectors that belong to a market plugin. */
export function listMarketKitConnectors({
  pluginId,
  industryCode,
  featuredMarketIds: ids,
}: {
  pluginId: string;
  industryCode?: string;
  featuredMarketIds?: FeaturedMarketIds;
}): Promise<string[]> {
  const featuredMarketIds = ids && [ids.uuid, ids.externalRef].filter((id) => id !== undefined);
  return getExpertKitConnectorRefs(
    {
      getExpertKitConnectorRefs: (marketPluginId, request = {}) =>
        getPluginMarket().api.getExpertKitConnectorRefs(
          marketPluginId,
          request.industryCode,
          ids,
          () => {
            if (request.isCurrent?.() === false) throw new Error('Industry selection changed');
          },
        ),
    },
    pluginId,
    { industryCode, featuredMarketIds },
  );
}
