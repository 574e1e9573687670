import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useAtomValue } from 'jotai';
import {
  CalendarClock,
  CalendarDays,
  CirclePause,
  CirclePlay,
  CircleX,
  RefreshCw,
} from 'lucide-react';
import { useState } from 'react';
import { usePermissionMode } from '#renderer/platform/composer/use-permission-mode.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { failureText } from '#renderer/platform/design/failure-text.ts';
import { TextField } from '#renderer/platform/design/field.tsx';
import { FormDialog } from '#renderer/platform/design/form-dialog.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { RequestText } from '#renderer/platform/design/request-text.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { Status } from '#renderer/platform/design/status.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay, formatTime, joinSentences } from '#renderer/platform/locale/format.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { AgreedAccess } from '#shared/chat-session/turn-policy.ts';
import { describeRefresh } from '#shared/dashboards/describe-refresh.ts';
import type { DashboardRefresh, OpenDashboard } from '#shared/dashboards/records.ts';
import { useStartTask } from './start-task.ts';

const weekdays = [1, 2, 3, 4, 5, 6, 0];

export function formatMoment(moment: string | number, now = new Date()): string {
  const date = new Date(moment);
  const tomorrow = new Date(now);
  tomorrow.setDate(now.getDate() + 1);
  const isTomorrow = date.toDateString() === tomorrow.toDateString();
  const day = isTomorrow ? t('cron.tomorrow') : formatDay(date, now);
  return t('cron.dayAndTime', { day, time: formatTime(date) });
}

/** Says when the dashboard is refreshed next, or why that does not happen. */
export function RefreshState({ refresh }: { refresh: DashboardRefresh }) {
  const { isRunning, runChatId: chatId, isPaused, nextRunAt, lastRun } = refresh;
  if (isRunning) {
    const state = <Status tone="busy">{t('dashboards.refresh.running')}</Status>;
    if (chatId === null) return state;
    return (
      <button
        type="button"
        title={t('dashboards.openTask')}
        className="hover:text-ink"
        onClick={() => mainNavigation.navigate({ type: 'chat', chatId })}
      >
        {state}
      </button>
    );
  }
  const problem = lastRun && findProblem(lastRun.status);
  return (
    <>
      {problem && <Status tone="warning">{t(`dashboards.refresh.${problem}`)}</Status>}
      {isPaused && <Status tone="off">{t('dashboards.refresh.paused')}</Status>}
      {!isPaused && nextRunAt !== null && (
        <span>{t('dashboards.refresh.next', { time: formatMoment(nextRunAt) })}</span>
      )}
    </>
  );
}

function findProblem(status: string): 'failed' | 'missed' | undefined {
  if (status === 'error') return 'failed';
  return status === 'missed' ? 'missed' : undefined;
}

/** Sets when the dashboard is refreshed, by itself or now. */
export function RefreshMenu({ dashboard }: { dashboard: OpenDashboard }) {
  const { id, name, refresh, folder } = dashboard;
  const { dashboards } = useRpc();
  const current = readPlan(refresh);
  const ask = useStartTask(async () => ({
    text: t('dashboards.refresh.prompt', { name, id }),
    cwd: folder ?? '',
  }));
  const [planned, setPlanned] = useState<'daily' | 'weekly'>();
  const pause = useMutation(dashboards.pauseRefresh.mutationOptions());
  const run = useMutation(dashboards.refreshNow.mutationOptions());
  const remove = useMutation(dashboards.removeRefresh.mutationOptions());
  const plans: MenuEntry[] = [
    {
      label: t('dashboards.refresh.daily'),
      icon: CalendarClock,
      isChecked: current && current.frequency === 'daily',
      onSelect: () => setPlanned('daily'),
    },
    {
      label: t('dashboards.refresh.weekly'),
      icon: CalendarDays,
      isChecked: current && current.frequency === 'weekly',
      onSelect: () => setPlanned('weekly'),
    },
  ];
  const entries: MenuEntry[] = [
    {
      label: t('dashboards.refresh.now'),
      icon: RefreshCw,
      isDisabled: refresh?.isRunning || ask.isPending,
      onSelect: () => (refresh ? run.mutate({ id }) : ask.mutate(undefined)),
    },
    'separator',
    ...plans,
  ];
  if (refresh) {
    entries.push(
      'separator',
      {
        label: t(refresh.isPaused ? 'dashboards.refresh.resume' : 'dashboards.refresh.pause'),
        icon: refresh.isPaused ? CirclePlay : CirclePause,
        onSelect: () => pause.mutate({ id, isPaused: !refresh.isPaused }),
      },
      {
        label: t('dashboards.refresh.remove'),
        icon: CircleX,
        onSelect: () => remove.mutate({ id }),
      },
    );
  }
  return (
    <>
      <Menu entries={entries} align="end">
        <Button kind="quiet" size="small" icon={RefreshCw}>
          {t('dashboards.refresh')}
        </Button>
      </Menu>
      {refresh && <RunFollower />}
      {planned && (
        <RefreshDialog
          dashboard={dashboard}
          frequency={planned}
          onClose={() => setPlanned(undefined)}
        />
      )}
    </>
  );
}

/** Shows when a refresh begins and ends. */
function RunFollower() {
  const { cron, dashboards } = useRpc();
  const queryClient = useQueryClient();
  useSubscription(cron.onChanged, undefined, {
    onData: () => void queryClient.invalidateQueries(dashboards.get.queryFilter()),
  });
  return null;
}

/** Returns what the dialog has set before, unless the user has changed it to something else in the scheduled tasks. */
function readPlan(refresh: DashboardRefresh | null) {
  const { schedule } = refresh ?? {};
  const parts =
    schedule?.kind === 'cron' && /^(\d+) (\d+) \* \* (\*|[0-6])$/.exec(schedule.expr.trim());
  if (!parts) return undefined;
  const [, minute, hour, day] = parts;
  const time = `${hour!.padStart(2, '0')}:${minute!.padStart(2, '0')}`;
  return day === '*'
    ? ({ frequency: 'daily', time } as const)
    : ({ frequency: 'weekly', time, weekday: day } as const);
}

interface RefreshDialogProps {
  dashboard: OpenDashboard;
  frequency: 'daily' | 'weekly';
  onClose: () => void;
}

function RefreshDialog({
  dashboard: { id, folder, refresh, content },
  frequency,
  onClose,
}: RefreshDialogProps) {
  const language = useAtomValue(languageAtom);
  const current = readPlan(refresh);
  const [time, setTime] = useState(current?.time ?? '09:00');
  const [weekday, setWeekday] = useState(current?.weekday ?? '1');
  const { sandbox, dashboards } = useRpc();
  const { data: confinement } = useQuery(sandbox.getStatus.queryOptions());
  const isConfined = confinement?.environment === 'vzx' && confinement.sandbox.available;
  const [access, setAccess] = useState<AgreedAccess>(refresh?.access ?? 'folder');
  const isUnconfined = access === 'folder' && !isConfined;
  const isFullOffered = usePermissionMode()?.offered.includes('full_access') === true;
  const offered: AgreedAccess[] = isFullOffered ? ['folder', 'full'] : ['folder'];
  const schedule = useMutation({
    ...dashboards.scheduleRefresh.mutationOptions(),
    meta: { showsFailure: true },
    onSuccess: onClose,
  });
  const instructions = describeRefresh(content);
  const submit = (): void => {
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
    const day = frequency === 'weekly' ? { weekday: Number(weekday) } : {};
    schedule.mutate({ id, time, timeZone, access, seenInstructions: instructions, ...day });
  };
  return (
    <FormDialog
      title={t(`dashboards.refresh.${frequency}`)}
      description={joinSentences([
        t('dashboards.refresh.text'),
        folder !== null &&
          t('dashboards.refresh.folder', { folder: folder.split(/[\\/]/).at(-1)! }),
      ])}
      action={t(`dashboards.refresh.${frequency}`)}
      error={schedule.error ? failureText(schedule.error) : undefined}
      isBusy={schedule.isPending}
      canSubmit={time !== ''}
      onSubmit={submit}
      onClose={onClose}
    >
      <div className="grid gap-4 sm:grid-cols-2">
        {frequency === 'weekly' && (
          <Select
            label={t('cron.form.day')}
            value={weekday}
            options={weekdays.map((day) => ({
              value: String(day),
              // 1 January 2023 was a Sunday.
              label: new Date(2023, 0, 1 + day).toLocaleDateString(language, { weekday: 'long' }),
            }))}
            onChange={setWeekday}
          />
        )}
        <TextField
          type="time"
          label={t('cron.form.time')}
          value={time}
          lang={language}
          onChange={({ target }) => setTime(target.value)}
        />
      </div>
      <Select
        label={t('cron.form.access')}
        hint={t(isUnconfined ? 'cron.access.folder.unconfined' : `cron.access.${access}.text`)}
        value={access}
        options={offered.map((value) => ({ value, label: t(`cron.access.${value}`) }))}
        onChange={setAccess}
      />
      {instructions && <RequestText subject={instructions} />}
    </FormDialog>
  );
}
