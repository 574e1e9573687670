import type { Schedule } from './schedule.ts';

export const repeats = [
  'once',
  'daily',
  'weekdays',
  'weekly',
  'monthly',
  'interval',
  'cron',
] as const;
export const intervalUnits = { minute: 60_000, hour: 3_600_000, day: 86_400_000 } as const;

/** A schedule as its fields hold it. Each field keeps its value while another kind of repeat is chosen. */
export interface ScheduleForm {
  repeat: (typeof repeats)[number];
  /** In the format of a date field, in this computer's zone. */
  date: string;
  time: string;
  /** Sunday is "0". */
  weekday: string;
  /** A number, or "L" for the last day. */
  monthDay: string;
  count: string;
  unit: keyof typeof intervalUnits;
  expr: string;
  tz: string;
}

export function getOwnTimeZone(): string {
  return new Intl.DateTimeFormat().resolvedOptions().timeZone;
}

/** Returns the fields in the plainest words that express the schedule exactly. */
export function toScheduleForm(
  schedule: Schedule | null | undefined,
  now = new Date(),
): ScheduleForm {
  const blank: ScheduleForm = {
    repeat: 'daily',
    // Today's 9:00 has usually passed.
    date: toDateField(new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1)),
    time: '09:00',
    weekday: '1',
    monthDay: '1',
    count: '1',
    unit: 'hour',
    expr: '0 9 * * 1-5',
    tz: getOwnTimeZone(),
  };
  switch (schedule?.kind) {
    case undefined:
      return blank;
    case 'at': {
      const at = new Date(schedule.at);
      return {
        ...blank,
        repeat: 'once',
        date: toDateField(at),
        time: toTimeField(at.getHours(), at.getMinutes()),
      };
    }
    case 'every': {
      const unit =
        (['day', 'hour'] as const).find((name) => schedule.everyMs % intervalUnits[name] === 0) ??
        'minute';
      return {
        ...blank,
        repeat: 'interval',
        unit,
        count: String(schedule.everyMs / intervalUnits[unit]),
      };
    }
    case 'cron':
      return {
        ...blank,
        expr: schedule.expr,
        tz: schedule.tz || blank.tz,
        ...readExpression(schedule.expr),
      };
  }
}

/** Returns undefined while a field is empty or holds no number. */
export function toSchedule(form: ScheduleForm): Schedule | undefined {
  const { repeat, date, time, tz } = form;
  if (repeat === 'cron')
    return { kind: 'cron', expr: form.expr.trim(), tz: tz.trim() || getOwnTimeZone() };
  if (repeat === 'interval') {
    const everyMs = Math.round(Number(form.count) * intervalUnits[form.unit]);
    return everyMs > 0 ? { kind: 'every', everyMs } : undefined;
  }
  if (repeat === 'once') {
    const at: string | null = new Date(`${date}T${time}`).toJSON();
    return at ? { kind: 'at', at } : undefined;
  }
  if (!time) return undefined;
  const [hour, minute] = time.split(':').map(Number);
  const days = {
    daily: '* * *',
    weekdays: '* * 1-5',
    weekly: `* * ${form.weekday}`,
    monthly: `${form.monthDay} * *`,
  };
  return { kind: 'cron', expr: `${minute} ${hour} ${days[repeat]}`, tz };
}

function readExpression(expr: string): Partial<ScheduleForm> {
  const [, minute, hour, monthDay, weekday] =
    /^(\d\d?) (\d\d?) (\*|L|[1-9]\d?) \* (\*|1-5|[0-6])$/.exec(expr) ?? [];
  if (!monthDay || !weekday || (monthDay !== '*' && weekday !== '*')) return { repeat: 'cron' };
  const time = toTimeField(Number(hour), Number(minute));
  if (monthDay !== '*') return { repeat: 'monthly', time, monthDay };
  if (weekday === '*') return { repeat: 'daily', time };
  return weekday === '1-5' ? { repeat: 'weekdays', time } : { repeat: 'weekly', time, weekday };
}

function toDateField(date: Date): string {
  return `${date.getFullYear()}-${pad(date.getMonth() + 1)}-${pad(date.getDate())}`;
}

function toTimeField(hour: number, minute: number): string {
  return `${pad(hour)}:${pad(minute)}`;
}

function pad(value: number): string {
  return String(value).padStart(2, '0');
}
