import * as z from 'zod';

const pattern = /^[1-9][0-9]*$/;

/** The number of a migration job, as text: it may grow beyond what a number holds exactly. */
export function isSelectiveJobId(value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

export const selectiveJobIdSchema = z.string().regex(pattern);
