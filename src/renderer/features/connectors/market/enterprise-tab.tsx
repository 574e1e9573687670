import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { Building2, Plug } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { CardGrid } from '#renderer/platform/design/card.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useConnectors } from '#renderer/platform/connectors/use-connectors.ts';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAddOnSearch } from '#renderer/platform/market/add-on-search.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { ConnectorMarketFrame } from '#renderer/platform/market-frames/connector-market-frame.tsx';
import type { MarketServer } from '#shared/mcp/market.ts';
import { ConnectorListSkeleton } from '../installed/connector-status.tsx';
import { InstalledMark } from './installed-mark.tsx';
import { findConnectorMark } from './connector-marks.ts';
import { ListedServerDialog } from './market-detail-dialog.tsx';
import { refreshConnectorMarkets } from '#renderer/platform/connectors/refresh-markets.ts';

/** Shows the connectors of the user's organisation, on the organisation's own page if it has one. */
export function EnterpriseTab({ label }: { label: string }) {
  const { marketplace, mcp } = useRpc();
  const queryClient = useQueryClient();
  const frames = useQuery(marketplace.marketFrames.queryOptions());
  if (frames.isPending) return <ConnectorListSkeleton />;
  const frame = frames.data?.connector;
  if (!frame) return <EnterpriseList />;
  return (
    <ConnectorMarketFrame
      frame={frame}
      title={label}
      onConnectorsChanged={() => void refreshConnectorMarkets(queryClient, mcp)}
    />
  );
}

function EnterpriseList() {
  const { mcp } = useRpc();
  const localized = useLocalized();
  const { connectors } = useConnectors();
  const [search, setSearch] = useAddOnSearch();
  const [opened, setOpened] = useState<MarketServer>();
  const keyword = useDeferredValue(search.trim()) || undefined;
  const market = useQuery({
    ...mcp.listEnterpriseConnectorMarket.queryOptions({ query: { keyword } }),
    placeholderData: keepPreviousData,
  });
  const servers = market.data?.servers;
  return (
    <>
      <div className="mb-3">
        <SearchField label={t('connectors.market.search')} value={search} onChange={setSearch} />
      </div>
      {market.isPending && <ConnectorListSkeleton />}
      {market.isError && <ErrorState error={market.error} onRetry={() => void market.refetch()} />}
      {servers?.length === 0 && (
        <EmptyState
          icon={Building2}
          title={keyword ? t('market.noMatch') : t('connectors.enterprise.none')}
        />
      )}
      {servers && servers.length > 0 && (
        <CardGrid label={t('connector.subTabs.enterprise')}>
          {servers.map((server) => (
            <MarketCard
              key={server.id}
              title={localized(server.name, server.name_zh)}
              text={localized(server.description, server.description_zh)}
              iconUrl={server.iconUrl}
              icon={Plug}
              showsInitial
              mark={findConnectorMark(server.id, server.category)}
              badge={server.providerName}
              onOpen={() => setOpened(server)}
            >
              {server.installed && <InstalledMark server={server} connectors={connectors} />}
            </MarketCard>
          ))}
        </CardGrid>
      )}
      {opened && <ListedServerDialog server={opened} onClose={() => setOpened(undefined)} />}
    </>
  );
}
