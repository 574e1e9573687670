import * as z from 'zod';
import { parseJson } from '../json.ts';

export const scheduleSchema = z.discriminatedUnion('kind', [
  z.object({
    kind: z.literal('at'),
    at: z.string().describe('Once, at this local time, such as "2027-01-05T09:00"'),
  }),
  z.object({ kind: z.literal('every'), everyMs: z.int().positive() }),
  z.object({
    kind: z.literal('cron'),
    expr: z.string().describe('Such as "0 9 * * 1-5" for 9:00 from Monday to Friday'),
    tz: z.string().optional().describe("Default: the user's time zone"),
  }),
]);

/** Says when a task runs: once, at an interval from its first run, or by a cron expression. */
export type Schedule = z.infer<typeof scheduleSchema>;
export type CronSchedule = Extract<Schedule, { kind: 'cron' }>;

/** Returns undefined if the stored text is not a schedule. */
export function parseSchedule(text: string): Schedule | undefined {
  return scheduleSchema.safeParse(parseJson(text)).data;
}
