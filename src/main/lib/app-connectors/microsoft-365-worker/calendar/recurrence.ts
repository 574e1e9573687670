import type {
  DayOfWeek,
  PatternedRecurrence,
  RecurrencePattern,
  RecurrenceRange,
} from '@microsoft/microsoft-graph-types';
import * as z from 'zod';
import { localTimeZone, parseTime, toLocalText } from '../tools/time.ts';

const weekdays = [
  'sunday',
  'monday',
  'tuesday',
  'wednesday',
  'thursday',
  'friday',
  'saturday',
] as const satisfies DayOfWeek[];

export const repeatInput = z
  .strictObject({
    every: z.enum(['day', 'week', 'month', 'year']),
    interval: z.int().min(1).default(1).describe('2 with "week" means every second week'),
    days: z.array(z.enum(weekdays)).optional().describe('Only with "week"'),
    until: z.iso.date().optional().describe('Last day'),
    count: z.int().min(1).optional().describe('Number of times'),
  })
  .optional();

/** `start` is the date and time of the first event. With an offset, it may be another day than here. */
export function toRecurrence(
  repeat: z.output<typeof repeatInput>,
  start: string,
): PatternedRecurrence | undefined {
  if (!repeat) return undefined;
  if (repeat.until && repeat.count) throw new Error('Give either until or count, not both');
  const startDate = toLocalText(parseTime(start)).slice(0, 10);
  return { pattern: toPattern(repeat, startDate), range: toRange(repeat, startDate) };
}

function toPattern(
  { every, interval, days }: NonNullable<z.output<typeof repeatInput>>,
  startDate: string,
): RecurrencePattern {
  const date = new Date(`${startDate}T00:00Z`);
  const dayOfMonth = date.getUTCDate();
  switch (every) {
    case 'day':
      return { type: 'daily', interval };
    case 'week': {
      const startDay = weekdays[date.getUTCDay()]!;
      return { type: 'weekly', interval, daysOfWeek: days?.length ? days : [startDay] };
    }
    case 'month':
      return { type: 'absoluteMonthly', interval, dayOfMonth };
    case 'year':
      return { type: 'absoluteYearly', interval, dayOfMonth, month: date.getUTCMonth() + 1 };
  }
}

function toRange(
  { until, count }: NonNullable<z.output<typeof repeatInput>>,
  startDate: string,
): RecurrenceRange {
  const common = { startDate, recurrenceTimeZone: localTimeZone() };
  if (until) return { ...common, type: 'endDate', endDate: until };
  if (count) return { ...common, type: 'numbered', numberOfOccurrences: count };
  return { ...common, type: 'noEnd' };
}
