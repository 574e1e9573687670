import { useState } from 'react';
import type {
  EnterpriseContentType,
  EnterpriseMarketItem,
} from '#shared/skills/enterprise-market.ts';
import { useWindowLayout } from '../workbench/window-layout.ts';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { useLocalized } from './localized.ts';
import { mergeMarketLists, mergePriorityMarketLists } from './market-lists.ts';
import { useMarketPages } from './market-pages.ts';
import { useMarketSwitcher } from './market-switcher.ts';
import { useSettledText } from './use-settled-text.ts';

const pageSize = 50;
const allMarkets = '';

interface EnterpriseMarketsOptions {
  contentType: EnterpriseContentType;
  search: string;
  /** The items that come first, because the installed version is older. */
  hasUpdate: (item: EnterpriseMarketItem) => boolean;
}

/** Loads the markets of the user's organisation, and the control that switches between them. */
export function useEnterpriseMarkets(options: EnterpriseMarketsOptions) {
  const { contentType, search, hasUpdate } = options;
  const { marketplace } = useRpc();
  const localized = useLocalized();
  const [selectedMarketId, setSelectedMarketId] = useState(allMarkets);
  const input = { contentType, keyword: useSettledText(search), pageSize };
  const list = useMarketPages({
    queryKey: marketplace.listEnterpriseMarkets.queryKey(input),
    load: async (currentPage, signal) => {
      const answer = await marketplace.listEnterpriseMarkets.query(
        { ...input, page: currentPage },
        { signal },
      );
      // A market that sends no page has sent everything.
      return { currentPage, pageSize, totalSize: 0, ...answer.page, markets: answer.markets };
    },
  });
  const pages = list.data?.pages ?? [];
  const markets = pages.reduce(
    (merged, page) => mergeMarketLists(merged, page.markets),
    pages[0]?.markets.slice(0, 0) ?? [],
  );
  const outdated = markets.flatMap((market) => {
    const items = market.items.filter(hasUpdate);
    return items.length > 0 ? [{ ...market, items }] : [];
  });
  const ordered = mergePriorityMarketLists(markets, outdated, []);
  const switcher = useMarketSwitcher({
    markets: [{ id: allMarkets, name: t('extensions.allMarkets'), nameEn: undefined }, ...markets],
    selectedMarketId,
    onMarketChange: setSelectedMarketId,
    getMarketName: ({ name, nameEn }) => localized(nameEn ?? name, name),
    otherMarketsLabel: t('extensions.otherMarkets'),
    marketSwitcherLabel: t('extensions.markets'),
  });
  const isSelected = ({ id }: { id: string }): boolean =>
    selectedMarketId === allMarkets || id === selectedMarketId;
  return {
    list,
    /** Undefined if there is only one market. It stays while a search finds nothing in the selected one. */
    switcher: markets.length > 1 || selectedMarketId !== allMarkets ? switcher : undefined,
    items: ordered.filter(isSelected).flatMap(({ items }) => items),
    isFiltered: input.keyword !== undefined,
  };
}

/** Returns whether an organisation's empty market looks like its other empty lists. */
export function useStandardEnterpriseEmptyState(kind: 'skills' | 'plugins'): boolean {
  return useWindowLayout()?.markets.emptyStates[kind] !== 'legacy';
}
