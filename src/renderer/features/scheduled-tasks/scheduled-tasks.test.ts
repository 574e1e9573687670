import { expect, test } from 'vitest';
import { describeSchedule } from '#renderer/platform/locale/describe-schedule.ts';
import type { Schedule } from '#shared/scheduled-tasks/schedule.ts';
import { toCloudRunRow } from './cloud-runs.ts';
import { LatestWinsRunner } from './latest-wins-runner.ts';
import { mergePagedRunSources } from './merged-runs.ts';
import {
  getOwnTimeZone,
  toSchedule,
  toScheduleForm,
} from '#shared/scheduled-tasks/schedule-form.ts';

const cron = (expr: string, tz = getOwnTimeZone()): Schedule => ({ kind: 'cron', expr, tz });

test.each<[Schedule, RegExp]>([
  [cron('5 9 * * *'), /^Every day at 9:05\sAM$/],
  [cron('0 17 * * 5', 'Pacific/Chatham'), /^Every Friday at 5:00\sPM \(Pacific\/Chatham\)$/],
  [cron('0 8 * * 1-5'), /^Monday to Friday/],
  [cron('0 8 L * *'), /^On the last day/],
  [cron('0 8 1 * 1'), /^Cron: 0 8 1 \* 1$/],
  [{ kind: 'every', everyMs: 5_400_000 }, /^Every 90 minutes$/],
  [{ kind: 'at', at: '2031-03-04T05:06:00.000Z' }, /^Once: .*2031/],
])('%j is put into words and survives its form', (schedule, text) => {
  expect(describeSchedule(schedule)).toMatch(text);
  expect(toSchedule(toScheduleForm(schedule))).toEqual(schedule);
});

test('merged runs stop where an open source could still deliver a row', () => {
  const complete = { rows: [{ runAt: 50 }, { runAt: 30 }, { runAt: 10 }] };
  const pagination = { key: 'cloud', hasMore: true, loading: false, loadMore: () => {} };
  const open = {
    rows: [{ runAt: 40 }, { runAt: 20 }],
    pagination: { ...pagination, loadedThrough: 20 },
  };
  const merge = (other: typeof complete, limit: number) => {
    const { rows, waiting } = mergePagedRunSources([complete, other], limit);
    return [rows.map(({ runAt }) => runAt), waiting];
  };
  const failed = { ...open, error: new Error('offline') };
  const unloaded = { rows: [], pagination };
  expect(merge(open, 2)).toEqual([[50, 40], false]);
  expect(merge(open, 20)).toEqual([[50, 40, 30], true]);
  expect(merge(unloaded, 20)).toEqual([[], true]);
  expect(merge(failed, 20)).toEqual([[50, 40, 30, 20, 10], false]);
});

test.each([
  ['9007199254740991', Number.MAX_SAFE_INTEGER, false],
  ['9007199254740992', null, true],
  ['-1', null, false],
])('a cloud duration of %s', (text, durationMs, durationOverflow) => {
  const execution = {
    id: 'a',
    taskId: 't',
    taskName: '',
    scheduledAt: '',
    scheduledTimeNs: '',
    status: 'completed',
  };
  const row = toCloudRunRow({ ...execution, durationMs: text }, { runtimeId: '', generation: 1 });
  expect(row).toMatchObject({ status: 'ok', durationMs, durationOverflow });
});

test('of the tasks that arrive during a run, only the latest runs', async () => {
  const runner = new LatestWinsRunner();
  const ran: number[] = [];
  await Promise.all([1, 2, 3, 4].map((number) => runner.run(async () => ran.push(number))));
  expect(ran).toEqual([1, 4]);
});
