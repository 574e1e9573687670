import { getDefaultStore } from 'jotai';
import { formatDay, formatTime } from '#renderer/platform/locale/format.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { describeSchedule as describe } from '#shared/scheduled-tasks/describe-schedule.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';

/** Returns the schedule in words, with its zone if that is not this computer's. An invalid one gives "". */
export function describeSchedule(schedule: Schedule | null): string {
  return describe(schedule, { t, formatTime, formatRunTime, nameOfWeekday });
}

/** Formats an instant, such as "Tomorrow at 09:00". */
export function formatRunTime(instant: number, now = new Date()): string {
  const date = new Date(instant);
  const isTomorrow =
    date.toDateString() === new Date(new Date(now).setDate(now.getDate() + 1)).toDateString();
  return t('cron.dayAndTime', {
    day: isTomorrow ? t('cron.tomorrow') : formatDay(date, now),
    time: formatTime(date),
  });
}

export function nameOfWeekday(weekday: string): string {
  // 1 January 2023 was a Sunday.
  const date = new Date(2023, 0, 1 + Number(weekday));
  return date.toLocaleDateString(getDefaultStore().get(languageAtom), { weekday: 'long' });
}
