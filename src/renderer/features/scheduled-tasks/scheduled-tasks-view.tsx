import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Plus } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { PageIntro } from '#renderer/platform/design/page-intro.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { ErrorState } from '#renderer/platform/design/states.tsx';
import { Tabs } from '#renderer/platform/design/tabs.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useToday } from '#renderer/platform/locale/use-today.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { LatestWinsRunner } from './latest-wins-runner.ts';
import { RunLog } from './run-log.tsx';
import { TaskDialog } from './task-dialog.tsx';
import { TaskList } from './task-list.tsx';
import {
  cloudFailureTexts,
  type CloudSchedules,
  type EditedCloudSchedule,
  useCloudSchedules,
} from './use-cloud-schedules.ts';

type TabId = 'tasks' | 'runLogs' | 'recommended';

export default function ScheduledTasksView({ view }: { view: MainView<'cron'> }) {
  const { cron } = useRpc();
  const tasks = useQuery(cron.list.queryOptions());
  const cloud = useCloudSchedules();
  const [dialog, setDialog] = useState<{ task?: ScheduledTask; edited?: EditedCloudSchedule }>();
  const editCloud = useMutation({
    meta: { showsFailure: true },
    mutationFn: async (taskId: string) => cloud.actions?.edit(taskId),
    onSuccess: (edited) => edited && setDialog({ edited }),
    onError: (error) => showErrorToast(error, cloudFailureTexts),
  });
  const track = usePageTracking();
  useEffect(() => track({ event_type: CRON_EVENTS.PAGE_VIEW }), [track]);
  const isRunLogOpen = view.tab === 'runLogs';
  useEffect(() => {
    if (isRunLogOpen) track({ event_type: CRON_EVENTS.RUN_LOGS_TAB_VIEW });
  }, [isRunLogOpen, track]);
  useEffect(() => {
    if (view.taskId) track({ event_type: CRON_EVENTS.RUN_LOGS_OPEN, task_id: view.taskId });
  }, [view.taskId, track]);
  const create = (): void => {
    track({ event_type: CRON_EVENTS.CREATE_CLICK });
    setDialog({});
  };
  const edit = (task: ScheduledTask): void => {
    track({ event_type: CRON_EVENTS.EDIT_CLICK, task_id: task.id });
    setDialog({ task });
  };
  useLiveTasks();
  // The times of runs say "Tomorrow", which must not stay there overnight.
  useToday();
  return (
    <>
      <MainHeader title={t('cron.title')} />
      <div className="min-h-0 flex-1 overflow-y-auto [scrollbar-gutter:stable]">
        <div className="mx-auto w-full max-w-4xl px-6 pt-2 pb-8">
          <PageIntro text={t('cron.text')}>
            <Button kind="primary" icon={Plus} onClick={create}>
              {t('cron.new')}
            </Button>
          </PageIntro>
          {tasks.isPending && <SkeletonLines label={t('design.loading')} />}
          {tasks.isError && <ErrorState error={tasks.error} onRetry={() => void tasks.refetch()} />}
          <UnconfirmedChanges cloud={cloud} />
          {tasks.data && (
            <ScheduledTaskTabs
              activeTab={isRunLogOpen ? 'runLogs' : 'tasks'}
              onChange={(tab) => mainNavigation.navigate({ type: 'cron', tab })}
              content={{
                tasks: (
                  <>
                    {cloud.error && <ErrorState error={cloud.error} onRetry={cloud.retry} />}
                    <TaskList
                      tasks={tasks.data}
                      cloud={cloud}
                      onEdit={edit}
                      onEditCloud={editCloud.mutate}
                    />
                  </>
                ),
                runLogs: (
                  <RunLog key={view.taskId} tasks={tasks.data} cloud={cloud} taskId={view.taskId} />
                ),
              }}
            />
          )}
        </div>
      </div>
      {dialog && <TaskDialog {...dialog} cloud={cloud} onClose={() => setDialog(undefined)} />}
    </>
  );
}

/** Lets the user look what became of a change before they repeat it. */
function UnconfirmedChanges({ cloud: { unconfirmed, actions } }: { cloud: CloudSchedules }) {
  return unconfirmed.map(({ operationId }) => (
    <Notice
      key={operationId}
      tone="warning"
      action={
        <Button size="small" onClick={() => void actions?.dismiss(operationId)}>
          {t('cron.cloud.unknown.dismiss')}
        </Button>
      }
    >
      {t('cron.cloud.unknown')}
    </Notice>
  ));
}

interface ScheduledTaskTabsProps {
  activeTab: TabId;
  onChange: (tab: TabId) => void;
  content: Partial<Record<TabId, ReactNode>>;
  /** True where automations are listed beside the scheduled tasks. */
  isProactiveWorkEnabled?: boolean;
  /** Names the tabs as those of a page of automations, which also has templates. */
  isHeading?: boolean;
}

function ScheduledTaskTabs(props: ScheduledTaskTabsProps) {
  const { activeTab, onChange, content, isProactiveWorkEnabled, isHeading } = props;
  const tasksLabel = isProactiveWorkEnabled ? 'cron.tabs.myAutomaticTasks' : 'cron.tabs.myTasks';
  const labels = [
    ['tasks', isHeading ? 'automation.pageHeader.myTasks' : tasksLabel],
    ['runLogs', 'cron.tabs.runLogs'],
    ...(isHeading ? ([['recommended', 'automation.pageHeader.templates']] as const) : []),
  ] as const;
  const tabs = labels.map(([id, label]) => ({ id, label: t(label), content: content[id] }));
  return <Tabs label={t('cron.title')} tabs={tabs} value={activeTab} onChange={onChange} />;
}

/** Reloads the tasks and their runs when they change. A burst of changes costs at most two reloads. */
function useLiveTasks(): void {
  const { cron } = useRpc();
  const queryClient = useQueryClient();
  useEffect(() => {
    const runner = new LatestWinsRunner();
    const queries = [cron.list, cron.listRunLogs, cron.listRunLogLocalProjects];
    const reload = () =>
      Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
    const subscription = cron.onChanged.subscribe(undefined, {
      onData: () => void runner.run(reload),
    });
    // Whatever is cached dates from the last visit.
    void runner.run(reload);
    return () => {
      subscription.unsubscribe();
      runner.dispose();
    };
  }, [cron, queryClient]);
}
