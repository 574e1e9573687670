import { useQuery } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { MarketServer } from '#shared/mcp/market.ts';

/** A connector of the hub, or an application of the hosted provider. */
export type MarketTabItem = Pick<
  MarketServer,
  | 'id'
  | 'marketResourceId'
  | 'name'
  | 'name_zh'
  | 'description'
  | 'description_zh'
  | 'iconUrl'
  | 'category'
  | 'categoryLabel'
  | 'providerName'
  | 'hiddenInLangs'
  | 'parameters'
  | 'installed'
> & { marketDataSource?: 'api' | 'composio' };

/** Returns the applications of the hosted provider that the market offers and this build can run. */
export function useHostedOffers({
  keyword = '',
  category,
}: {
  keyword?: string;
  category?: string;
}): MarketTabItem[] {
  const { mcp } = useRpc();
  const { data = [] } = useQuery(mcp.listComposioConnectors.queryOptions());
  return data
    .filter((view) => view.marketVisible && view.runtimeSupported)
    .filter((view) => !category || view.category === category)
    .map((view): MarketTabItem => ({
      id: view.serverKey,
      marketResourceId: view.id,
      name: view.displayName,
      name_zh: view.displayNameCn,
      description: view.description,
      description_zh: view.descriptionCn,
      marketDataSource: 'composio',
      iconUrl: view.iconUrl,
      category: view.category,
      categoryLabel: view.categoryLabel,
      installed: view.installed,
    }))
    .filter((item) => {
      const text = [item.name, item.name_zh, item.description, item.description_zh].join('\n');
      return text.toLowerCase().includes(keyword.toLowerCase());
    });
}
