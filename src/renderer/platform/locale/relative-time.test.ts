import { expect, it } from 'vitest';
import { relativeTimeUnit } from './relative-time.ts';

it.each([
  [-600, 'now', 0],
  [59, 'now', 0],
  [60, 'minutes', 1],
  [86_399, 'hours', 23],
  [47 * 3600, 'yesterday', 1],
  [48 * 3600, 'days', 2],
])('describes %i seconds ago in %s', (seconds, unit, value) => {
  expect(relativeTimeUnit(new Date(0), seconds * 1000)).toEqual({ unit, value });
});
