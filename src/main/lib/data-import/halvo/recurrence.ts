import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';

interface RecurrenceRule {
  freq: string;
  hour: number[] | null;
  minute: number[] | null;
  weekday: number[] | null;
  monthDay: number[] | null;
}

interface ConvertedSchedule {
  schedule: Schedule;
  /** What Halvo had, if it has no equivalent here. The schedule is then only a placeholder. */
  unresolvedSource: string | null;
}

interface HalvoSchedule {
  scheduleType: string | null;
  rrule: string | null;
  scheduledAt: string | null;
}

const SUPPORTED_FREQ: readonly string[] = ['HOURLY', 'DAILY', 'WEEKLY', 'MONTHLY'];
const weekdays = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];
/** The user has to replace it, so the task that has it is switched off. */
const placeholder: Schedule = { kind: 'cron', expr: '0 9 * * *' };

/** Converts a recurrence rule or a time to a schedule. `timeZone` is the one in which Halvo ran. */
export function convertHalvoSchedule(source: HalvoSchedule, timeZone?: string): ConvertedSchedule {
  const type = source.scheduleType?.trim().toLowerCase() ?? '';
  const rule = source.rrule?.trim() ?? '';
  const at = source.scheduledAt?.trim() ?? '';
  if (type === 'recurring' || (type !== 'once' && rule !== '')) {
    const expr = rruleToCronExpression(rule);
    if (expr === null) return { schedule: placeholder, unresolvedSource: rule };
    const schedule = { kind: 'cron' as const, expr, ...(timeZone && { tz: timeZone }) };
    return { schedule, unresolvedSource: null };
  }
  if (at !== '' && !Number.isNaN(Date.parse(at))) {
    return { schedule: { kind: 'at', at }, unresolvedSource: null };
  }
  return { schedule: placeholder, unresolvedSource: at };
}

/** Returns null for a rule that a cron expression cannot express. */
function rruleToCronExpression(text: string): string | null {
  const rule = parseRRule(text);
  if (!rule) return null;
  const { freq, hour, weekday, monthDay } = rule;
  // Cron joins the two days with "or", a recurrence rule with "and".
  if (weekday && monthDay) return null;
  // Without these, the rule repeats at the time and on the day of its beginning, which it does not say.
  if (freq !== 'HOURLY' && !hour) return null;
  if (freq === 'WEEKLY' && !weekday) return null;
  if (freq === 'MONTHLY' && !monthDay) return null;
  // The same is true of the minute. The full hour is close enough for a schedule that would otherwise rest.
  const fields = [rule.minute ?? [0], hour, monthDay, null, weekday];
  return fields.map((values) => values?.join(',') ?? '*').join(' ');
}

/** Parses a recurrence rule of the supported kinds. Returns null for any other. */
function parseRRule(text: string): RecurrenceRule | null {
  const rule: RecurrenceRule = {
    freq: '',
    hour: null,
    minute: null,
    weekday: null,
    monthDay: null,
  };
  for (const part of text.split(';').filter((each) => each.trim() !== '')) {
    const [, key = '', value = ''] = /^([^=]+)=(.*)$/s.exec(part) ?? [];
    if (!readPart(rule, key.trim().toUpperCase(), value.trim())) return null;
  }
  return SUPPORTED_FREQ.includes(rule.freq) ? rule : null;
}

/** Returns false if the part has no equivalent in a schedule. */
function readPart(rule: RecurrenceRule, key: string, value: string): boolean {
  switch (key) {
    case 'FREQ':
      rule.freq = value.toUpperCase();
      return true;
    case 'INTERVAL':
      return value === '1';
    case 'BYHOUR':
      return (rule.hour = integerList(value, 0, 23)) !== null;
    case 'BYMINUTE':
      return (rule.minute = integerList(value, 0, 59)) !== null;
    case 'BYDAY':
      return (rule.weekday = weekdayList(value)) !== null;
    case 'BYMONTHDAY':
      return (rule.monthDay = integerList(value, 1, 31)) !== null;
    default:
      return false;
  }
}

function integerList(text: string, least: number, most: number): number[] | null {
  const values = text.split(',').map((item) => (/^\s*\d+\s*$/.test(item) ? Number(item) : NaN));
  return values.every((value) => value >= least && value <= most) ? values : null;
}

/** A day with a number, such as "2MO" for the second Monday, has no equivalent. */
function weekdayList(text: string): number[] | null {
  const values = text.split(',').map((item) => weekdays.indexOf(item.trim().toUpperCase()));
  return values.every((value) => value >= 0) ? values : null;
}
