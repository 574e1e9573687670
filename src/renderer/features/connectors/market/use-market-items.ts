import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { allCategories } from '#renderer/platform/market/category-filter.tsx';
import { useConnectorPages } from '#renderer/platform/market/connector-pages.ts';
import { type MarketTabItem, useHostedOffers } from './hosted-offers.ts';
import {
  enrichConnectorMarketItem,
  presentationDictionary,
  sortConnectorMarketItems,
} from './presentation.ts';

/** Returns what the public market lists for a search and a category, in the order in which it is shown. */
export function useMarketItems(keyword: string | undefined, category: string) {
  const { mcp } = useRpc();
  const language = useAtomValue(languageAtom);
  const query = { keyword, category: category || undefined };
  const pages = useConnectorPages(keyword);
  const catalog = useQuery({
    ...mcp.listPublicConnectorCatalog.queryOptions({ query }),
    placeholderData: keepPreviousData,
  });
  const strategy = { prefersApi: catalog.data?.source === 'biz' };
  const ownConnectors = category === allCategories && !catalog.isPending ? pages : [];
  const hosted = useHostedOffers(query);
  const servers: MarketTabItem[] = [
    ...(catalog.data?.servers ?? []),
    ...(catalog.isPending ? [] : hosted),
  ];
  const items = sortConnectorMarketItems(
    servers
      .map((server) => enrichConnectorMarketItem(server, presentationDictionary, strategy))
      .filter(({ hiddenInLangs }) => !hiddenInLangs.includes(language)),
    presentationDictionary,
    { language },
    // A search is answered in the market's own order. Otherwise, the best known connectors come first.
    { prefersApi: strategy.prefersApi && keyword !== undefined },
  );
  const tools = catalog.data?.cliCards ?? [];
  return { catalog, ownConnectors, items, tools };
}
