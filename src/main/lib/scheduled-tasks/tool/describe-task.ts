import { getByokCustomModel } from '#main/lib/agent-engines/custom-models/custom-model-store.ts';
import { getLocalProject } from '#main/lib/data/projects/project-records.ts';
import { getLanguage, t } from '#main/lib/desktop/language.ts';
import { describeChange } from '#main/lib/permissions/approval-description.ts';
import { nameFolder } from '#main/lib/permissions/place-names.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import {
  describeSchedule,
  type ScheduleWriter,
} from '#shared/scheduled-tasks/describe-schedule.ts';
import type { ScheduledTask, UserTaskDefinition } from '#shared/scheduled-tasks/records.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';

const format = (date: Date, options: Intl.DateTimeFormatOptions): string =>
  new Intl.DateTimeFormat(getLanguage(), options).format(date);

const writer: ScheduleWriter = {
  t,
  formatTime: (date) => format(date, { timeStyle: 'short' }),
  formatRunTime: (instant) => format(new Date(instant), { dateStyle: 'full', timeStyle: 'short' }),
  // 1 January 2023 was a Sunday.
  nameOfWeekday: (day) => format(new Date(2023, 0, 1 + Number(day)), { weekday: 'long' }),
};

/** Says when a task runs, in the language of the interface. */
export function describeTaskTime(schedule: Schedule | null): string {
  return describeSchedule(schedule, writer);
}

/** Shows which task no longer runs. What it may do does not matter then. */
export function describeEnd(
  title: string,
  { schedule, payload }: Pick<UserTaskDefinition, 'schedule' | 'payload'>,
): ApprovalDescription {
  const details = [{ name: t('cron.form.when'), value: describeTaskTime(schedule) }];
  return { icon: 'clock', title, subject: payload.message, details };
}

/** Shows a task as its form does: what it does, when, where, and what it may do unasked. */
export function describeTask(
  title: string,
  definition: Omit<UserTaskDefinition, 'schedule'> &
    Pick<ScheduledTask, 'schedule'> & { enabled?: boolean },
  { taskDirectory, previous }: { taskDirectory: string; previous?: ScheduledTask },
): ApprovalDescription {
  const { name, schedule, payload, localProjectId, agreedAccess, enabled } = definition;
  const { payload: { message: previousMessage = '' } = {} } = previous ?? {};
  const isRenamed = previous !== undefined && previous.name !== name;
  const isSwitched = previous !== undefined && (enabled ?? previous.enabled) !== previous.enabled;
  const project = localProjectId ? getLocalProject(localProjectId)?.name : undefined;
  const folder = payload.cwd
    ? (nameFolder(payload.cwd, taskDirectory) ?? t('permissions.taskFolder'))
    : project;
  // Its server reads everything that the task does.
  const model = payload.model && (getByokCustomModel(payload.model)?.displayName ?? payload.model);
  const access = agreedAccess ?? 'ask';
  const consequence = t(`cron.access.${access}.text`);
  return {
    icon: 'clock',
    title,
    ...describeChange(previousMessage === payload.message ? '' : previousMessage, payload.message),
    details: [
      ...(isRenamed ? [{ name: t('cron.form.name'), value: name }] : []),
      ...(isSwitched
        ? [{ name: '', value: t(enabled ? 'cron.taskEnabled' : 'cron.taskDisabled') }]
        : []),
      { name: t('cron.form.when'), value: describeTaskTime(schedule) },
      { name: t('cron.form.folder'), value: folder ?? t('cron.form.folder.new') },
      ...(model ? [{ name: t('cron.form.model'), value: model }] : []),
      { name: t('cron.form.access'), value: t(`cron.access.${access}`) },
    ],
    ...(access === 'full' ? { warning: consequence } : { summary: consequence }),
  };
}
