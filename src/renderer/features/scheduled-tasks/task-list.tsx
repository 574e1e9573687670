import { CalendarClock, Ellipsis, History, Pause, Pencil, Play, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { EmptyState } from '#renderer/platform/design/states.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { describeSchedule, formatRunTime } from '#renderer/platform/locale/describe-schedule.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useAppName } from '#renderer/platform/locale/use-app-name.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { ScheduledTask } from '#shared/scheduled-tasks/records.ts';
import { CloudTaskRow } from './cloud-task-row.tsx';
import { RunStatus } from './run-status.tsx';
import type { CloudSchedules } from './use-cloud-schedules.ts';
import { useAutomationTaskActions } from './use-task-actions.ts';

const pageSize = 50;

interface TaskListProps {
  tasks: readonly ScheduledTask[];
  cloud?: Pick<CloudSchedules, 'tasks' | 'actions'>;
  onEdit: (task: ScheduledTask) => void;
  onEditCloud?: (taskId: string) => void;
}

export function TaskList({ tasks, cloud, onEdit, onEditCloud = () => {} }: TaskListProps) {
  const [shown, setShown] = useState(pageSize);
  const { actions } = cloud ?? {};
  const rows = [
    ...tasks.map((task) => <TaskRow key={task.id} task={task} onEdit={() => onEdit(task)} />),
    ...(actions && cloud
      ? cloud.tasks.map((task) => (
          <CloudTaskRow
            key={`cloud/${task.id}`}
            task={task}
            actions={actions}
            onEdit={() => onEditCloud(task.id)}
          />
        ))
      : []),
  ];
  if (rows.length === 0) {
    return <EmptyState icon={CalendarClock} title={t('cron.none')} text={t('cron.none.text')} />;
  }
  return (
    <>
      <List label={t('cron.tabs.myTasks')} isLabelHidden>
        {rows.slice(0, shown)}
      </List>
      {rows.length > shown && (
        <Button onClick={() => setShown(shown + pageSize)}>{t('cron.showMore')}</Button>
      )}
    </>
  );
}

function TaskRow({ task, onEdit }: { task: ScheduledTask; onEdit: () => void }) {
  const { id, name, description, enabled, schedule, application } = task;
  const nameOf = useAppName();
  const actions = useAutomationTaskActions();
  const note = task.hasLostChatAccount ? t('cron.lostChatAccount') : description;
  const isFinished = enabled && task.nextRunAt === null;
  const text = (
    <>
      {application && `${nameOf(application)} · `}
      {describeSchedule(schedule)}
      <TaskState task={task} />
      {/* An import says here why it has switched the task off. A flex box is not cut off with the text. */}
      {!enabled && note && <span className="flex wrap-anywhere whitespace-pre-line">{note}</span>}
    </>
  );
  const entries = [
    // Only the application itself changes what its agent does.
    ...(application ? [] : [{ icon: Pencil, label: t('cron.edit'), onSelect: onEdit }]),
    {
      icon: History,
      label: t('cron.showRuns'),
      onSelect: () => mainNavigation.navigate({ type: 'cron', tab: 'runLogs', taskId: id }),
    },
    'separator' as const,
    {
      icon: Trash2,
      label: t('cron.delete'),
      isDangerous: true,
      onSelect: () => actions.remove(task),
    },
  ];
  return (
    <ListRow title={name} text={text} onOpen={application ? undefined : onEdit}>
      <span className="flex shrink-0 items-center gap-1">
        <Button
          size="small"
          isBusy={actions.isRunPending}
          // The second click of a double click would only be told that the task is running.
          onClick={({ detail }) => detail > 1 || actions.runNow(id)}
        >
          {t('cron.runNow')}
        </Button>
        <IconButton
          icon={enabled ? Pause : Play}
          label={t(enabled ? 'cron.pause' : 'cron.resume')}
          disabled={isFinished}
          onClick={() => actions.setEnabled(id, !enabled)}
        />
        <Menu entries={entries}>
          <IconButton icon={Ellipsis} label={t('cron.more', { name })} />
        </Menu>
      </span>
    </ListRow>
  );
}

function TaskState({ task: { enabled, nextRunAt, activeRun, lastRun } }: { task: ScheduledTask }) {
  const idleText = t(enabled ? 'cron.finished' : 'cron.paused');
  return (
    <span className="flex flex-wrap gap-x-3">
      <Status tone={nextRunAt === null ? 'off' : 'ok'}>
        {nextRunAt === null ? idleText : t('cron.nextRun', { time: formatRunTime(nextRunAt) })}
      </Status>
      {activeRun && <RunStatus status="running" chatId={activeRun.chatId} />}
      {!activeRun && lastRun?.status === 'missed' && (
        <Status tone="warning">{t('cron.lastMissed')}</Status>
      )}
      {!activeRun && lastRun?.status === 'error' && (
        <Status tone="error">{t('cron.lastFailed')}</Status>
      )}
    </span>
  );
}
