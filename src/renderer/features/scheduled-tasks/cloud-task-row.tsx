import { useMutation } from '@tanstack/react-query';
import { Ellipsis, History, Pause, Pencil, Play, Trash2 } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { ListRow } from '#renderer/platform/design/list.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { describeSchedule, formatRunTime } from '#renderer/platform/locale/describe-schedule.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { CloudScheduledTask } from '#shared/cloud-schedules/records.ts';
import { toSchedule } from '#shared/cloud-schedules/trigger.ts';
import { manageCloudTask } from './cloud-runs.ts';
import { RunStatus } from './run-status.tsx';
import {
  cloudFailureTexts,
  type CloudScheduleActions,
  requireConfirmed,
} from './use-cloud-schedules.ts';

interface CloudTaskRowProps {
  task: CloudScheduledTask;
  actions: CloudScheduleActions;
  onEdit: () => void;
}

/** A task that also runs while the application is closed. */
export function CloudTaskRow({ task, actions, onEdit }: CloudTaskRowProps) {
  const { id, name, trigger, status, supported, nextFire } = task;
  const isPaused = status === 'paused';
  const manage = useMutation({
    mutationFn: (action: 'run-once' | 'pause' | 'resume') =>
      manageCloudTask(actions, action, id, { source: 'task_card' }),
  });
  const remove = useMutation({
    meta: { showsFailure: true },
    mutationFn: async () => {
      const question = { title: t('cron.delete.title', { name }), text: t('cron.delete.text') };
      const isAgreed = await confirm({ ...question, action: t('cron.delete'), isDangerous: true });
      if (isAgreed) requireConfirmed(await actions.remove(id));
    },
    onError: (error) => showErrorToast(error, cloudFailureTexts),
  });
  const text = (
    <>
      {trigger && `${describeSchedule(toSchedule(trigger))} · `}
      {t('cron.cloud.label')}
      <CloudTaskState task={task} />
    </>
  );
  const entries = [
    ...(supported ? [{ icon: Pencil, label: t('cron.edit'), onSelect: onEdit }] : []),
    {
      icon: History,
      label: t('cron.showRuns'),
      onSelect: () =>
        mainNavigation.navigate({ type: 'cron', tab: 'runLogs', taskId: `cloud/${id}` }),
    },
    'separator' as const,
    {
      icon: Trash2,
      label: t('cron.delete'),
      isDangerous: true,
      onSelect: () => remove.mutate(),
    },
  ];
  return (
    <ListRow title={name} text={text} onOpen={supported ? onEdit : undefined}>
      <span className="flex shrink-0 items-center gap-1">
        {supported && (
          <>
            <Button
              size="small"
              disabled={isPaused}
              isBusy={manage.isPending}
              // The second click of a double click would only be told that the task is running.
              onClick={({ detail }) => detail > 1 || manage.mutate('run-once')}
            >
              {t('cron.runNow')}
            </Button>
            <IconButton
              icon={isPaused ? Play : Pause}
              label={t(isPaused ? 'cron.resume' : 'cron.pause')}
              disabled={!isPaused && nextFire === null}
              onClick={() => manage.mutate(isPaused ? 'resume' : 'pause')}
            />
          </>
        )}
        <Menu entries={entries}>
          <IconButton icon={Ellipsis} label={t('cron.more', { name })} />
        </Menu>
      </span>
    </ListRow>
  );
}

function CloudTaskState({ task }: { task: CloudScheduledTask }) {
  const { status, nextFire, latestExecution } = task;
  const idleText = t(status === 'paused' ? 'cron.paused' : 'cron.finished');
  return (
    <span className="flex flex-wrap gap-x-3">
      <Status tone={nextFire === null ? 'off' : 'ok'}>
        {nextFire === null
          ? idleText
          : t('cron.nextRun', { time: formatRunTime(Date.parse(nextFire)) })}
      </Status>
      {['running', 'action_required'].includes(latestExecution?.status ?? '') && (
        <RunStatus status={latestExecution!.status} chatId={null} />
      )}
      {latestExecution?.status === 'missed' && (
        <Status tone="warning">{t('cron.lastMissed')}</Status>
      )}
      {latestExecution?.status === 'failed' && <Status tone="error">{t('cron.lastFailed')}</Status>}
    </span>
  );
}
