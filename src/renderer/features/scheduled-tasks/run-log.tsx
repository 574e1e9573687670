import { useInfiniteQuery, useQuery } from '@tanstack/react-query';
import { History } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { SkeletonLines } from '#renderer/platform/design/skeleton.tsx';
import { EmptyState, ErrorState } from '#renderer/platform/design/states.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { formatRunTime } from '#renderer/platform/locale/describe-schedule.ts';
import { formatDuration, joinSentences } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { MainView } from '#renderer/platform/workbench/navigation.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { lookupTable } from '#shared/lookup-table.ts';
import { MISSED_OCCURRENCE_CAP } from '#shared/scheduled-tasks/occurrences.ts';
import type { RunRow, ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { CloudScheduler } from './cloud-runs.ts';
import { runPageSize, type RunSource, useMergedRunListPagination } from './merged-runs.ts';
import { allValue, type RunLogFilter, selectRunLogTaskFilter } from './run-log-filter.ts';
import { RunStatus } from './run-status.tsx';
import { type CloudSchedules, useCloudRuns } from './use-cloud-schedules.ts';
import { taskFailureTexts, useAutomationTaskActions } from './use-task-actions.ts';

const missTexts = lookupTable<LabelKey>({
  startup: 'cron.runLogs.detail.missedReasons.startup',
  sleep: 'cron.runLogs.detail.missedReasons.sleep',
  migration: 'cron.runLogs.detail.missedReasons.migration',
  timer_late: 'cron.runLogs.detail.missedReasons.timer_late',
  too_late: 'cron.runLogs.detail.missedReasons.timer_late',
  request_deadline: 'cron.runLogs.detail.missedReasons.request_deadline',
  superseded: 'cron.runLogs.detail.missedReasons.superseded',
  mode_policy_rejected: 'cron.runLogs.detail.missedReasons.mode_policy_rejected',
  authentication_failed: 'cron.runLogs.detail.missedReasons.authentication_failed',
  account_policy_rejected: 'cron.runLogs.detail.missedReasons.account_policy_rejected',
  offline: 'cron.cloud.missed.offline',
  previous_run: 'cron.cloud.missed.previousRun',
});

const interruptionTexts = lookupTable<LabelKey>({
  app_restart: 'cron.failure.restart',
  identity_unavailable: 'cron.failure.signedOut',
  cancelled: 'cron.failure.stopped',
  interrupted: 'cron.cloud.failure.interrupted',
  MODEL_REQUIRED: 'cron.cloud.failure.model',
  SANDBOX_UNAVAILABLE: 'cron.cloud.failure.sandbox',
  TASKS_UNAVAILABLE: 'cron.cloud.failure.sandbox',
  SIGNED_OUT: 'cron.failure.signedOut',
  STORAGE_FULL: 'cron.cloud.failure.storage',
  RESOURCE_UNAVAILABLE: 'cron.cloud.failure.resource',
});

interface RunLogProps {
  tasks: readonly ScheduledTask[];
  cloud?: Pick<CloudSchedules, 'scope' | 'tasks' | 'actions'>;
  taskId?: string;
}

export function RunLog({ tasks, cloud, taskId }: RunLogProps) {
  const { scope, tasks: cloudTasks = [], actions: cloudActions } = cloud ?? {};
  const options = listOptions(tasks, cloudTasks);
  const track = usePageTracking();
  const [filter, applyFilter] = useState<RunLogFilter>(() => {
    const initial = { kind: 'all', location: 'local' } as const;
    return taskId?.startsWith('cloud/')
      ? selectRunLogTaskFilter(initial, taskId, options)
      : { ...initial, taskId };
  });
  const setFilter = (next: RunLogFilter): void => {
    track({ event_type: CRON_EVENTS.RUN_LOGS_FILTER });
    applyFilter(next);
  };
  const isOfCloud = filter.location === 'cloud';
  const local = useLocalRuns(filter);
  const background = useCloudRuns(scope, isOfCloud ? filter.taskId : undefined);
  const isAll = filter.taskId === undefined && filter.localProjectId === undefined;
  const sources = [
    ...(isOfCloud ? [] : [local]),
    ...(scope && (isOfCloud || isAll) ? [background] : []),
  ];
  const { rows, waiting, sentinel } = useMergedRunListPagination(sources);
  const failed = sources.find(({ error }) => error);
  const isRerunnable = (row: RunRow): boolean =>
    row.location === 'local'
      ? tasks.some(({ id }) => id === row.taskId)
      : cloudTasks.some(({ id, supported }) => id === row.taskId && supported);
  return (
    <>
      <RunLogFilters options={options} filter={filter} onChange={setFilter} />
      {rows.length > 0 && (
        <List label={t('cron.tabs.runLogs')} isLabelHidden>
          {rows.map((row) => (
            <RunLogRow key={row.key} row={row} canRerun={isRerunnable(row)} cloud={cloudActions} />
          ))}
        </List>
      )}
      {failed ? <ErrorState error={failed.error} onRetry={failed.retry} /> : null}
      {waiting && <SkeletonLines label={t('design.loading')} />}
      {rows.length === 0 && !waiting && !failed && (
        <EmptyState
          icon={History}
          title={t('cron.runLogs.none')}
          text={t('cron.runLogs.none.text')}
        />
      )}
      <div ref={sentinel} />
    </>
  );
}

/** Returns the choices of tasks, of this computer first. */
function listOptions(
  tasks: readonly ScheduledTask[],
  cloudTasks: NonNullable<RunLogProps['cloud']>['tasks'],
) {
  return [
    ...tasks.map(({ id, name }) => ({
      value: id,
      label: name,
      location: 'local' as const,
      taskId: id,
    })),
    ...cloudTasks.map(({ id, name }) => ({
      value: `cloud/${id}`,
      label: name,
      location: 'cloud' as const,
      taskId: id,
    })),
  ];
}

interface RunLogFiltersProps {
  options: ReturnType<typeof listOptions>;
  filter: RunLogFilter;
  onChange: (filter: RunLogFilter) => void;
}

function RunLogFilters({ options, filter, onChange }: RunLogFiltersProps) {
  const projects = useQuery(useRpc().cron.listRunLogLocalProjects.queryOptions()).data ?? [];
  const isOfCloud = filter.location === 'cloud';
  return (
    <div className="mb-4 flex flex-wrap gap-2">
      <Select
        label={t('cron.runLogs.task')}
        isLabelHidden
        value={(isOfCloud ? `cloud/${filter.taskId}` : filter.taskId) ?? allValue}
        options={[{ value: allValue, label: t('cron.runLogs.allTasks') }, ...options]}
        onChange={(value) => onChange(selectRunLogTaskFilter(filter, value, options))}
      />
      {projects.length > 0 && !isOfCloud && (
        <Select
          label={t('cron.runLogs.project')}
          isLabelHidden
          value={filter.localProjectId ?? allValue}
          options={[
            { value: allValue, label: t('cron.runLogs.allProjects') },
            ...projects.map(({ id, name }) => ({ value: id, label: name })),
          ]}
          onChange={(id) =>
            onChange({ ...filter, localProjectId: id === allValue ? undefined : id })
          }
        />
      )}
    </div>
  );
}

function useLocalRuns({ taskId, localProjectId }: RunLogFilter): RunSource & { retry: () => void } {
  const { listRunLogs } = useRpc().cron;
  const query = { taskId, localProjectId, limit: runPageSize, offset: 0 };
  const runs = useInfiniteQuery({
    queryKey: listRunLogs.queryKey(query),
    queryFn: ({ pageParam: offset }) => listRunLogs.query({ ...query, offset }),
    initialPageParam: 0,
    getNextPageParam: (last, pages) =>
      last.length < runPageSize ? undefined : pages.length * runPageSize,
  });
  // A run that starts between two loads shifts the offsets, so a row can arrive twice.
  const rows = [...new Map(runs.data?.pages.flat().map((row) => [row.key, row])).values()];
  return {
    rows,
    error: runs.error,
    retry: () => void runs.refetch(),
    pagination: {
      key: JSON.stringify(query),
      hasMore: runs.isPending || runs.hasNextPage,
      loadedThrough: rows.at(-1)?.runAt,
      loading: runs.isFetching,
      loadMore: () => void runs.fetchNextPage(),
    },
  };
}

interface RunLogRowProps {
  row: RunRow;
  canRerun: boolean;
  cloud: CloudScheduler | undefined;
}

function RunLogRow({ row, canRerun, cloud }: RunLogRowProps) {
  const { status, chatId, durationMs } = row;
  const backgroundTaskId = row.cloudExecution?.sessionId;
  const actions = useAutomationTaskActions(cloud);
  const track = usePageTracking();
  const show = (view: MainView): void => {
    track({ event_type: CRON_EVENTS.RUN_LOG_DETAIL_VIEW });
    mainNavigation.navigate(view);
  };
  const text = (
    <>
      <span className="flex flex-wrap gap-x-3">
        <RunStatus status={status} chatId={chatId} />
        <span>{formatRunTime(row.runAt)}</span>
        {durationMs !== null && <span>{formatDuration(durationMs)}</span>}
        {row.trigger === 'manual' && <span>{t('cron.runLogs.manual')}</span>}
      </span>
      <span title={explain(row)}>{explain(row)}</span>
    </>
  );
  return (
    <ListRow title={row.taskName ?? ''} text={text}>
      {status === 'error' && canRerun && (
        <Button size="small" kind="quiet" onClick={() => actions.rerunFromRunLog(row)}>
          {t('cron.runLogs.rerun')}
        </Button>
      )}
      {backgroundTaskId && (
        <Button
          size="small"
          onClick={() => show({ type: 'background-task', taskId: backgroundTaskId })}
        >
          {t('cron.runLogs.detail.viewConversation')}
        </Button>
      )}
      {chatId && row.chatExists && (
        <Button size="small" onClick={() => show({ type: 'chat', chatId })}>
          {t('cron.runLogs.detail.viewConversation')}
        </Button>
      )}
    </ListRow>
  );
}

/** Says why a run failed or did not take place. */
function explain({ status, error, missedCount }: RunRow): string {
  if (error === null) return '';
  if (status !== 'missed') {
    const interruption = interruptionTexts[error];
    if (interruption) return t(interruption);
    // A single word is the code of a failure.
    return /^\w+$/.test(error) ? failureText(new Error(error), taskFailureTexts) : error;
  }
  const reason = t(missTexts[error] ?? 'cron.runLogs.detail.missedReasons.refused');
  const count = missedCount ?? 1;
  if (count === 1) return reason;
  const key =
    count < MISSED_OCCURRENCE_CAP ? 'cron.runLogs.missedCount' : 'cron.runLogs.missedAtLeast';
  return joinSentences([reason, t(key, { count })]);
}
