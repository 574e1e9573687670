import { infiniteQueryOptions, useInfiniteQuery } from '@tanstack/react-query';
import { Blocks } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { allCategories, CategoryFilter } from '#renderer/platform/market/category-filter.tsx';
import { NoMatch } from '#renderer/platform/market/extension-screen.tsx';
import { InstallButton, type InstallState } from '#renderer/platform/market/install-button.tsx';
import { MarketCard } from '#renderer/platform/market/market-card.tsx';
import { MarketGrid } from '#renderer/platform/market/market-grid.tsx';
import { SkillMarketEmptyState } from '#renderer/platform/market/market-states.tsx';
import { useSettledText } from '#renderer/platform/market/use-settled-text.ts';
import type { InstalledAppItem } from '#shared/apps/installed-apps.ts';
import { useAppOperation } from './app-operations.ts';
import { appFailures, describeUnavailable } from './app-texts.ts';
import { OpenAppButton } from './open-app-button.tsx';
import { useWebAppButton } from './open-platform/platform-app.tsx';
import { useInstallApp } from './use-app-changes.tsx';

const freshForMs = 15_000;

interface AppMarketProps {
  search: string;
  searchField: ReactNode;
  installed: readonly InstalledAppItem[];
  onOpen: (appId: string) => void;
}

/** Shows what the marketplace offers. */
export function AppMarket({ search, searchField, installed, onOpen }: AppMarketProps) {
  const { apps } = useRpc();
  const query = useSettledText(search);
  const [category, setCategory] = useState(allCategories);
  const pagesOf = (request: { query?: string; categoryId?: string }) =>
    infiniteQueryOptions({
      queryKey: [...apps.listMarket.queryKey(request), 'pages'],
      queryFn: ({ pageParam, signal }) =>
        apps.listMarket.query({ ...request, cursor: pageParam }, { signal }),
      initialPageParam: undefined as string | undefined,
      getNextPageParam: ({ nextCursor }) => nextCursor,
      staleTime: freshForMs,
    });
  const list = useInfiniteQuery(pagesOf({ query, categoryId: category || undefined }));
  // The bar stays while another category is loading.
  const whole = useInfiniteQuery(pagesOf({}));
  const isFiltered = query !== undefined || category !== allCategories;
  // A page may repeat what an earlier one has shown.
  const items = new Map(
    (list.data?.pages ?? []).flatMap((page) => page.items).map((item) => [item.id, item]),
  );
  return (
    <>
      <div className="mb-3">{searchField}</div>
      <CategoryFilter
        categories={whole.data?.pages[0]?.categories}
        value={category}
        onChange={setCategory}
      />
      <MarketGrid
        label={t('apps.marketTab')}
        list={list}
        failureTexts={appFailures}
        empty={
          isFiltered ? (
            <NoMatch kind="office-apps" />
          ) : (
            <SkillMarketEmptyState
              useStandardEnterpriseEmptyState={false}
              title={t('apps.market.empty')}
            />
          )
        }
      >
        {Array.from(items.values(), ({ id, name, summary, iconUrl, publisher, fields }) => {
          // The open platform has ids of its own.
          const own = installed.find(
            ({ appId, installationSource }) => appId === id || installationSource?.appId === id,
          );
          return (
            <MarketCard
              key={id}
              title={name}
              text={summary}
              icon={Blocks}
              iconUrl={iconUrl}
              badge={publisher.name}
              onOpen={() => onOpen(own?.appId ?? id)}
            >
              <AppInstallButton
                target={{ appId: own?.appId ?? id, name, iconUrl, publisher: publisher.name }}
                installed={own}
                availability={fields.availability}
              />
            </MarketCard>
          );
        })}
      </MarketGrid>
    </>
  );
}

interface AppInstallButtonProps {
  target: { appId: string; name: string; iconUrl?: string; publisher?: string };
  installed: (InstalledAppItem & { availableVersion?: string }) | undefined;
  availability: Parameters<typeof describeUnavailable>[0];
  isPrimary?: boolean;
}

/** Installs or updates an application of the market, or says why that is impossible. */
export function AppInstallButton(props: AppInstallButtonProps) {
  const { target, installed, availability, isPrimary } = props;
  const operation = useAppOperation(target.appId);
  const { start, isPending } = useInstallApp(target.appId);
  const webAppButton = useWebAppButton(target.appId, target.name);
  const unavailable = describeUnavailable(availability);
  if (unavailable && !installed) {
    return (
      <span className="text-small text-muted" title={unavailable.description}>
        {unavailable.label}
      </span>
    );
  }
  if (installed?.launch.status === 'ready' && installed.availableVersion === undefined) {
    return <OpenAppButton {...target} isPrimary={isPrimary} />;
  }
  if (webAppButton && !installed) return webAppButton;
  const isUpdate = installed?.availableVersion !== undefined && installed.canReplace;
  const idle: InstallState = isUpdate ? 'update' : installed ? 'installed' : 'available';
  const isBusy = isPending || operation?.phase === 'running';
  return (
    <InstallButton
      name={target.name}
      isPrimary={isPrimary}
      state={isBusy ? (isUpdate ? 'updating' : 'installing') : idle}
      onInstall={() => start(target, { isUpdate })}
    />
  );
}
