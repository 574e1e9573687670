import type { Schedule } from './schedule.ts';
import { getOwnTimeZone, type ScheduleForm, toScheduleForm } from './schedule-form.ts';
import type { scheduledTasksTexts } from '../locale/texts/scheduled-tasks.ts';
import type { TranslatorOf } from '../locale/texts.ts';

/** How texts and times are written for the reader. */
export interface ScheduleWriter {
  t: TranslatorOf<typeof scheduledTasksTexts>;
  formatTime: (date: Date) => string;
  /** Formats a moment, such as "Tomorrow at 09:00". */
  formatRunTime: (instant: number) => string;
  nameOfWeekday: (weekday: string) => string;
}

/** Returns the schedule in words, with its zone if that is not this computer's. An invalid one gives "". */
export function describeSchedule(schedule: Schedule | null, writer: ScheduleWriter): string {
  if (!schedule || (schedule.kind === 'at' && Number.isNaN(Date.parse(schedule.at)))) return '';
  const form = toScheduleForm(schedule);
  const text = describeForm(form, writer);
  return form.tz === getOwnTimeZone() ? text : `${text} (${form.tz})`;
}

function describeForm(
  form: ScheduleForm,
  { t, formatTime, formatRunTime, nameOfWeekday }: ScheduleWriter,
): string {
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
