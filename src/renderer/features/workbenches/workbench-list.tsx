import { PanelsTopLeft, SearchX } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { workbenchFailures } from '#renderer/platform/app-targets/workbench-failures.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { CardGrid } from '#renderer/platform/design/card.tsx';
import { List } from '#renderer/platform/design/list.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { useLocalized } from '#renderer/platform/market/localized.ts';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { InstalledWorkbenchRow } from './installed-workbench.tsx';
import { deriveMarketRows } from './market-rows.ts';
import { OfferButton } from './offer-button.tsx';
import { usePagingSentinel } from './paging.ts';
import { useWorkbenches } from './use-workbenches.ts';

const pageSize = 24;

interface WorkbenchListProps {
  search: string;
  searchField: ReactNode;
}

/** Shows the installed workbenches and those of the market. */
export default function WorkbenchList({ search, searchField }: WorkbenchListProps) {
  const workbenches = useWorkbenches();
  const { installed, offers } = workbenches;
  const [limit, setLimit] = useState(pageSize);
  const query = search.trim().toLocaleLowerCase();
  const { rows, entries, offered } = useMatches(query, workbenches);
  const sentinel = usePagingSentinel(limit < offered.length, limit, () =>
    setLimit(limit + pageSize),
  );
  if (installed.isPending || offers.isPending) {
    return <SkeletonLines label={t('workbenchMarket.loading')} />;
  }
  if (installed.isError) {
    return (
      <ErrorState
        error={installed.error}
        texts={workbenchFailures}
        onRetry={() => void installed.refetch()}
      />
    );
  }
  const status = offers.data?.status ?? 'unavailable';
  return (
    <>
      <div className="mb-4">{searchField}</div>
      {status !== 'fresh' && (
        <Notice
          tone="info"
          action={<Button onClick={() => void offers.refetch()}>{t('common.retry')}</Button>}
        >
          {t(offered.length > 0 ? 'workbenchMarket.cached' : 'workbenchMarket.unreachable')}
        </Notice>
      )}
      {entries.length > 0 && (
        <List label={t('workbenchMarket.installed')}>
          {entries.map((entry) => (
            <InstalledWorkbenchRow
              key={entry.workbench.manifest.id}
              {...entry}
              offer={rows.find(({ id }) => id === entry.workbench.manifest.id)}
            />
          ))}
        </List>
      )}
      {offered.length > 0 && (
        <section aria-label={t('workbenchMarket.offered')}>
          <h3 className="mb-2 font-medium">{t('workbenchMarket.offered')}</h3>
          <CardGrid label={t('workbenchMarket.offered')}>
            {offered.slice(0, limit).map(({ row, name, description, author }) => (
              <MarketCard
                key={row.id}
                title={name}
                text={description}
                icon={PanelsTopLeft}
                iconUrl={row.remote.iconUrl}
                badge={author || t('workbenchMarket.version', { version: row.remote.version })}
              >
                <OfferButton row={row} name={name} />
              </MarketCard>
            ))}
          </CardGrid>
          <div ref={sentinel} />
        </section>
      )}
      {entries.length + offered.length === 0 && (
        <EmptyState
          icon={query ? SearchX : PanelsTopLeft}
          title={t(query ? 'workbenchMarket.noMatch' : 'workbenchMarket.empty')}
        />
      )}
    </>
  );
}

/** Returns the installed workbenches and those of the market that match the search, in the user's language. */
function useMatches(query: string, workbenches: ReturnType<typeof useWorkbenches>) {
  const localized = useLocalized();
  const { installed, offers, updates, operations } = workbenches;
  const matches = (...texts: string[]): boolean =>
    texts.some((text) => text.toLocaleLowerCase().includes(query));
  const packages = installed.data ?? [];
  const rows = deriveMarketRows({
    installed: packages,
    offers: offers.data ?? { status: 'unavailable', workbenches: [] },
    updates: updates.data ?? [],
    operations,
  });
  const entries = packages
    .map((workbench) => {
      const { name, nameZh, description, descriptionZh } = workbench.manifest;
      return {
        workbench,
        name: localized(name, nameZh),
        description: localized(description, descriptionZh),
      };
    })
    .filter(({ name, description }) => matches(name, description));
  const offered = rows
    .filter((row) => !row.installed)
    .map((row) => {
      const { name, nameZh, description, descriptionZh, author, authorZh } = row.remote;
      return {
        row,
        name: localized(name, nameZh),
        description: localized(description, descriptionZh),
        author: localized(author, authorZh),
      };
    })
    .filter(({ name, description, author }) => matches(name, description, author));
  return { rows, entries, offered };
}
