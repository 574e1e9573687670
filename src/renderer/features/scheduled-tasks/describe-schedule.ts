import { getDefaultStore } from 'jotai';
import { formatDay, formatTime } from '#renderer/platform/locale/format.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { getOwnTimeZone, type ScheduleForm, toScheduleForm } from './schedule-form.ts';

/** Returns the schedule in words, with its zone if that is not this computer's. An invalid one gives "". */
export function describeSchedule(schedule: Schedule | null): string {
  if (!schedule || (schedule.kind === 'at' && Number.isNaN(Date.parse(schedule.at)))) return '';
  const form = toScheduleForm(schedule);
  const text = describeForm(form);
  return form.tz === getOwnTimeZone() ? text : `${text} (${form.tz})`;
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

function describeForm(form: ScheduleForm): string {
  const { repeat, monthDay } = form;
  if (repeat === 'cron') return t('cron.schedule.cron', { expression: form.expr });
  if (repeat === 'interval')
    return t(`cron.schedule.every.${form.unit}`, { count: Number(form.count) });
  if (repeat === 'once') {
    return t('cron.schedule.once', {
      time: formatRunTime(Date.parse(`${form.date}T${form.time}`)),
    });
  }
  const clock = new Date(`2023-01-01T${form.time}`);
  if (Number.isNaN(+clock)) return '';
  const time = formatTime(clock);
  if (repeat === 'weekly')
    return t('cron.schedule.weekly', { day: nameOfWeekday(form.weekday), time });
  if (repeat !== 'monthly') return t(`cron.schedule.${repeat}`, { time });
  return monthDay === 'L'
    ? t('cron.schedule.monthEnd', { time })
    : t('cron.schedule.monthly', { day: monthDay, time });
}
