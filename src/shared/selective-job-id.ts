import * as z from 'zod';

const pattern = /^[1-9][0-9]*$/;

/** Tests for a migration job id. It is kept as text because it may exceed the safe integer range. */
export function isSelectiveJobId(value: unknown): value is string {
  return typeof value === 'string' && pattern.test(value);
}

export const selectiveJobIdSchema = z.string().regex(pattern);
