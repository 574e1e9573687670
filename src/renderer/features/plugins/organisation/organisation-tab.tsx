import { useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { PluginMarketFrame } from '#renderer/platform/market-frames/plugin-market-frame.tsx';
import { MarketSkeletonGrid } from '#renderer/platform/market/market-states.tsx';
import { EnterprisePlugins } from './enterprise-plugins.tsx';

interface OrganisationTabProps {
  /** Shown above the organisation's list. Its own web page has a search of its own. */
  searchField: ReactNode;
  search: string;
  onOpen: (id: string) => void;
}

/** Shows the plugins of the user's organisation, on the organisation's own page if it has one. */
export function OrganisationTab({ searchField, search, onOpen }: OrganisationTabProps) {
  const { marketplace } = useRpc();
  const frames = useQuery(marketplace.marketFrames.queryOptions());
  if (frames.isPending) return <MarketSkeletonGrid />;
  const kind = frames.data?.expertKit ? 'expertKit' : 'plugin';
  const frame = frames.data?.[kind];
  return frame ? (
    <PluginMarketFrame frame={frame} kind={kind} title={t('plugins.enterpriseTab')} />
  ) : (
    <>
      {searchField}
      <EnterprisePlugins search={search} onOpen={onOpen} />
    </>
  );
}
