import { expect, test } from 'vitest';
import {
  computeMissedOccurrences,
  computeNextRunAt,
  findScheduleProblem,
  isSameSchedule,
  listNextRuns,
  type ScheduleProblem,
} from './occurrences.ts';
import type { Schedule } from './schedule.ts';

const now = Date.parse('2027-01-01T00:00:00Z');
const cron = (expr: string, tz?: string): Schedule => ({ kind: 'cron', expr, tz });

test.each<[Schedule, ScheduleProblem | undefined]>([
  [cron('0/15 9 * * MON', 'Asia/Shanghai'), undefined],
  [cron('every day'), 'expression'],
  [cron('2028-01-01T09:00:00'), 'expression'],
  [cron('0 9 * * *', 'Mars/Olympus'), 'zone'],
  [cron('0 9 30 2 *'), 'never'],
  [cron('*/20 * * * * *'), 'too-frequent'],
  [{ kind: 'every', everyMs: 59_000 }, 'too-frequent'],
  [{ kind: 'at', at: '2027-01-01T00:00:00Z' }, 'never'],
  [{ kind: 'at', at: 'soon' }, 'never'],
])('the problem of %j is %s', (schedule, problem) => {
  expect(findScheduleProblem(schedule, now)).toBe(problem);
});

test.each<[Schedule, Schedule, boolean]>([
  [cron('0 9 * * 1-5', 'UTC'), cron('0 9 * * MON-FRI', 'UTC'), true],
  [cron('0 9 * * 1-5', 'UTC'), cron('0 9 * * 1-4', 'UTC'), false],
  [cron('0 9 * * *', 'UTC'), cron('0 9 * * *'), false],
  [cron('0 9 ? * *'), cron('0 9 * * *'), false],
  [
    { kind: 'at', at: '2027-01-01T01:00:00+01:00' },
    { kind: 'at', at: '2027-01-01T00:00:00Z' },
    true,
  ],
])('%j is the same as %j: %s', (stored, schedule, isSame) => {
  expect(isSameSchedule(JSON.stringify(stored), schedule)).toBe(isSame);
});

test('missed occurrences include their start, exclude their end and are capped', () => {
  expect(computeMissedOccurrences(cron('0 * * * *', 'UTC'), now, now + 7_200_000)).toEqual([
    now,
    now + 3_600_000,
  ]);
  expect(
    computeMissedOccurrences({ kind: 'every', everyMs: 60_000 }, now, now + 86_400_000),
  ).toHaveLength(100);
});

test('the next run is always in the future, also in the hour that the clocks repeat', () => {
  const change = Date.parse('2027-11-07T06:00:00Z');
  for (const expr of ['30 1 * * *', '* * * * *']) {
    for (let at = change - 3_600_000; at < change + 3_600_000; at += 600_000) {
      expect(computeNextRunAt(cron(expr, 'America/New_York'), at)).toBeGreaterThan(at);
    }
  }
});

test.each([
  ['15,45 1,2 * * *', 'Europe/Berlin', '2027-03-28T00:00Z', '00:15 00:45 01:15 01:45 23:15'],
  ['15,45 1,2 * * *', 'Europe/Berlin', '2027-10-30T23:00Z', '23:15 23:45 00:15 00:45 00:15'],
  ['0,30 1,2 * * *', 'America/New_York', '2027-11-07T04:59Z', '05:00 05:30 07:00 07:30 06:00'],
  ['*/30 * * * *', 'Europe/Berlin', '2027-10-31T00:00Z', '00:30 01:00 01:30 02:00 02:30'],
  ['30 * * * *', 'America/New_York', '2027-03-14T05:00Z', '05:30 06:30 07:30 08:30 09:30'],
  ['15,35 2 * * *', 'Australia/Lord_Howe', '2027-10-02T15:00Z', '15:35 15:45 15:15 15:35 15:15'],
])(
  'a change of the clocks neither drops nor doubles a run of "%s" in %s',
  (expr, tz, from, times) => {
    const runs = listNextRuns(cron(expr, tz), 5, Date.parse(from));
    expect(runs.map((at) => new Date(at).toJSON().slice(11, 16)).join(' ')).toBe(times);
    // The answer must not depend on the moment of asking, or a restart would lose a run.
    for (const at of runs) expect(computeNextRunAt(cron(expr, tz), at - 1)).toBe(at);
  },
);
