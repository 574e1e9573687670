import { useQuery } from '@tanstack/react-query';
import { Plug } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { CardGrid } from '#renderer/platform/design/card.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import { allCategories, CategoryFilter } from '#renderer/platform/market/category-filter.tsx';
import { NoMatch } from '#renderer/platform/market/extension-screen.tsx';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { ConnectorListSkeleton } from '../installed/connector-status.tsx';
import { findConnectorMark } from './connector-marks.ts';
import { InstalledMark } from './installed-mark.tsx';
import type { MarketTabItem } from './hosted-offers.ts';
import { ToolCard } from './tool-card.tsx';
import { ListedServerDialog, MarketDetailDialog } from './market-detail-dialog.tsx';
import { useMarketItems } from './use-market-items.ts';

/** Lets the user find and install connectors of the public market. */
export default function MarketTab() {
  const { mcp } = useRpc();
  const localized = useLocalized();
  const { connectors } = useConnectors();
  const [search, setSearch] = useAddOnSearch();
  const [category, setCategory] = useState(allCategories);
  const [opened, setOpened] = useState<MarketTabItem>();
  const keyword = useDeferredValue(search.trim()) || undefined;
  const categories = useQuery(mcp.listConnectorCategories.queryOptions());
  const { catalog, ownConnectors, items, tools } = useMarketItems(keyword, category);
  const count = items.length + ownConnectors.length + tools.length;
  return (
    <>
      <div className="mb-3">
        <SearchField label={t('connectors.market.search')} value={search} onChange={setSearch} />
      </div>
      <CategoryFilter categories={categories.data} value={category} onChange={setCategory} />
      {catalog.isPending && <ConnectorListSkeleton />}
      {catalog.isError && (
        <ErrorState error={catalog.error} onRetry={() => void catalog.refetch()} />
      )}
      {catalog.data && count === 0 && <NoMatch kind="connectors" />}
      {count > 0 && (
        <CardGrid label={t('connector.subTabs.market')}>
          {ownConnectors.map(({ id, title, text }) => (
            <MarketCard
              key={id}
              title={title}
              text={text}
              icon={Plug}
              mark={findConnectorMark(id)}
              onOpen={() =>
                mainNavigation.navigate({ type: 'connectors', tab: 'market', detail: id })
              }
            />
          ))}
          {items.map((item) => (
            <MarketCard
              key={item.marketResourceId ?? item.id}
              title={localized(item.name, item.name_zh)}
              text={localized(item.description, item.description_zh)}
              iconUrl={item.iconUrl}
              icon={Plug}
              showsInitial
              mark={findConnectorMark(item.id, item.category)}
              badge={item.providerName === item.name ? undefined : item.providerName}
              onOpen={() => setOpened(item)}
            >
              {item.installed && <InstalledMark server={item} connectors={connectors} />}
            </MarketCard>
          ))}
          {tools.map((tool) => (
            <ToolCard key={tool.marketResourceId} tool={tool} />
          ))}
        </CardGrid>
      )}
      {opened?.marketResourceId && (
        <MarketDetailDialog
          resourceId={opened.marketResourceId}
          onClose={() => setOpened(undefined)}
        />
      )}
      {opened && !opened.marketResourceId && (
        <ListedServerDialog server={opened} onClose={() => setOpened(undefined)} />
      )}
    </>
  );
}
