import * as z from 'zod';

const isoDate = /^\d{4}-\d{2}-\d{2}(T\d{2}:\d{2}(:\d{2}(\.\d+)?)?(Z|[+-]\d{2}:\d{2})?)?$/;

/** Kept as it is given: names typed on a phone often end with a blank, and are found only with it. */
export const requiredText = z.string().regex(/\S/, 'Must not be empty');
/** An ISO date, with or without a time. Without an offset it is local time. */
export const dateText = z
  .string()
  .trim()
  .regex(isoDate, 'Use an ISO date such as 2026-03-01 or 2026-03-01T14:30')
  .refine((text) => !Number.isNaN(Date.parse(text)), 'There is no such date')
  .describe('ISO date or date and time, in local time unless it names an offset');

export const pageInput = {
  limit: z.int().min(1).max(200).default(50),
  offset: z.int().min(0).default(0),
};
export const limitInput = { limit: z.int().min(1).max(100).default(20) };

export interface PageInput {
  limit: number;
  offset: number;
}

export function selectPage<Item>(items: readonly Item[], { limit, offset }: PageInput): Item[] {
  return items.slice(offset, offset + limit);
}

/** Returns the moment of a date, which is the day's start, or its end with `isEnd`, if it names no time. */
export function toMoment(text: string, { isEnd = false } = {}): string {
  if (text.includes('T')) return text;
  return `${text}T${isEnd ? '23:59:59' : '00:00:00'}`;
}
