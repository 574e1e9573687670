import { useInfiniteQuery, useQueryClient } from '@tanstack/react-query';
import { BriefcaseBusiness, CalendarRange, TrendingUp } from 'lucide-react';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { ActionCard, CardGrid } from '#renderer/platform/design/card.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { DashboardCursor } from '#shared/dashboards/records.ts';
import { preloadCharts } from './content/dashboard-content.tsx';
import { DashboardCard } from './cover.tsx';
import { Dashboard, useDashboard } from './dashboard.tsx';
import { useStartTask } from './start-task.ts';

const openList = (): void => void mainNavigation.navigate({ type: 'dashboards' });

export default function DashboardsView({ view: { id } }: { view: MainView<'dashboards'> }) {
  if (id === undefined) return <DashboardList />;
  return (
    <>
      <DashboardHeader id={id} />
      <Dashboard key={id} id={id} onDeleted={openList} />
    </>
  );
}

function DashboardHeader({ id }: { id: string }) {
  const { data } = useDashboard(id);
  return (
    <MainHeader back={{ label: t('dashboards.title'), onClick: openList }} title={data?.name} />
  );
}

function DashboardList() {
  const { dashboards } = useRpc();
  const queryClient = useQueryClient();
  const list = useInfiniteQuery({
    queryKey: [...dashboards.list.queryOptions({}).queryKey, 'pages'],
    queryFn: ({ pageParam: cursor }) => dashboards.list.query({ cursor }),
    initialPageParam: null as DashboardCursor | null,
    getNextPageParam: ({ nextCursor }) => nextCursor,
    refetchOnMount: 'always',
  });
  useSubscription(dashboards.onChanged, undefined, {
    onData: () => void queryClient.invalidateQueries(dashboards.list.queryFilter()),
  });
  // The next click probably opens one.
  useEffect(() => void preloadCharts(), []);
  const shown = list.data?.pages.flatMap((page) => page.dashboards) ?? [];
  return (
    <>
      <MainHeader title={t('dashboards.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto flex w-full max-w-4xl flex-col gap-6 px-6 pt-2 pb-8">
          <div>
            <PageIntro text={t('dashboards.text')} />
            {list.isPending && <SkeletonLines label={t('design.loading')} />}
            {list.isError && <ErrorState error={list.error} onRetry={() => void list.refetch()} />}
            {shown.length > 0 && (
              <CardGrid label={t('dashboards.yours')}>
                {shown.map((dashboard) => (
                  <DashboardCard key={dashboard.id} dashboard={dashboard} />
                ))}
              </CardGrid>
            )}
            {list.hasNextPage && (
              <Button
                className="mt-3"
                isBusy={list.isFetchingNextPage}
                onClick={() => void list.fetchNextPage()}
              >
                {t('dashboards.more')}
              </Button>
            )}
          </div>
          <Samples />
        </div>
      </div>
    </>
  );
}

const samples = [
  { id: 'sales', icon: TrendingUp },
  { id: 'project', icon: BriefcaseBusiness },
  { id: 'week', icon: CalendarRange },
] as const;
type SampleId = (typeof samples)[number]['id'];

function Samples() {
  const start = useStartSample();
  return (
    <section aria-labelledby="dashboard-samples">
      <h2 id="dashboard-samples" className="mb-2 font-medium">
        {t('dashboards.start')}
      </h2>
      <CardGrid label={t('dashboards.start')}>
        {samples.map(({ id, icon }) => (
          <ActionCard
            key={id}
            icon={icon}
            title={t(`dashboards.sample.${id}`)}
            text={t(`dashboards.sample.${id}.text`)}
            onClick={() => start.isPending || start.mutate(id)}
          />
        ))}
      </CardGrid>
    </section>
  );
}

/** Returns a mutation that starts a task which makes the dashboard, in the folder that the user chooses. */
function useStartSample() {
  const { files } = useRpc();
  return useStartTask(async (id: SampleId) => {
    const text = t(`dashboards.sample.${id}.prompt`);
    if (id === 'week') return { text, cwd: '' };
    const title = t(`dashboards.sample.${id}.choose`);
    const request = { type: 'folders', title, multiSelect: false } as const;
    const { paths } = await files.selectFilesAndFolders.mutate(request);
    return paths[0] && { text, cwd: paths[0].path };
  });
}
