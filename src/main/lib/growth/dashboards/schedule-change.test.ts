import { expect, test } from 'vitest';
import {
  matchesMutation,
  type RefreshTask,
  receipt,
  type ScheduleMutation,
  targetsDashboard,
  toConfiguration,
  toMarker,
} from './schedule-change.ts';

const id = '0b54a1de-64a6-4c0e-9d6f-1f5a7c0e2b11';
const task: RefreshTask = {
  id: 'task-1',
  sessionNamespace: 'ecommerce',
  message: `Refresh ${id}.`,
  enabled: true,
  schedule: { kind: 'cron', expr: '0 9 * * *', tz: 'Europe/Berlin' },
  directories: ['/home/ann/Sales'],
};

test('recognises the tasks that refresh a dashboard', () => {
  const isTarget = (changes: Partial<RefreshTask>, folder?: string): boolean =>
    targetsDashboard(
      { ...task, ...changes },
      id,
      folder === undefined ? undefined : { directory: folder, sharedRoot: '/shared' },
    );
  expect(isTarget({})).toBe(true);
  expect(isTarget({ message: id })).toBe(true);
  expect(isTarget({ message: `x${id}` })).toBe(false);
  expect(isTarget({ message: `${id}-2` })).toBe(false);
  expect(isTarget({ sessionNamespace: 'standard' })).toBe(false);
  expect(targetsDashboard(task, '.*')).toBe(false);

  expect(isTarget({}, '/home/ann/Sales/')).toBe(false);
  expect(isTarget({ directories: ['/home/ann/x/../Sales'] }, '/home/ann/Sales')).toBe(true);
  expect(isTarget({ directories: [`/shared/${id}`] }, '/home/ann/Sales')).toBe(true);
  expect(isTarget({ directories: ['/a', '/home/ann/Sales'] }, '/home/ann/Sales')).toBe(false);
});

test('finds the receipt in a tool result, but not below its depth or in a failure', () => {
  const wrap = (value: unknown): object => ({
    content: [
      { type: 'text', text: 'Done' },
      { type: 'text', text: JSON.stringify(value) },
    ],
  });
  const success = { success: true, taskId: 'task-1' };
  expect(receipt(success)).toEqual(success);
  expect(receipt(JSON.stringify(success))).toEqual(success);
  expect(receipt(wrap(wrap(success)))).toEqual(success);
  expect(receipt(wrap(wrap(wrap(success))))).toBeUndefined();
  expect(receipt(wrap({ status: 'deleted' }))).toEqual({ status: 'deleted' });
  expect(receipt({ ...wrap(success), isError: true })).toBeUndefined();
  expect(receipt('not JSON')).toBeUndefined();
});

test('believes in a change of the schedule only if the task shows it', () => {
  const observed = (changes: Partial<RefreshTask> = {}) => ({
    taskId: task.id,
    configuration: toConfiguration({ ...task, ...changes }),
  });
  const missing = { taskId: task.id, configuration: toMarker('missing', task.id) };
  const paused = observed({ enabled: false });
  const hourly = { kind: 'every', everyMs: 3_600_000 } as const;
  const schedule = { kind: 'cron', expr: ' 0  9 * * * ', tz: 'Europe/Berlin' };
  const cases: [ScheduleMutation, typeof missing, typeof missing, boolean][] = [
    [{ action: 'remove' }, observed(), missing, true],
    [{ action: 'remove' }, observed(), observed(), false],
    [{ action: 'enable' }, paused, observed(), true],
    [{ action: 'enable' }, observed(), observed({ schedule: hourly }), false],
    [{ action: 'disable' }, observed(), observed(), false],
    [{ action: 'add', job: { schedule } }, missing, observed(), true],
    [{ action: 'add', job: { schedule } }, missing, paused, false],
    [{ action: 'add', job: { schedule, enabled: false } }, missing, paused, true],
    [{ action: 'add', job: {} }, missing, observed(), false],
    [{ action: 'update', patch: { schedule } }, paused, paused, true],
    [{ action: 'update', patch: { schedule: hourly } }, observed(), observed(), false],
    [{ action: 'update', patch: { schedule } }, observed(), missing, false],
  ];
  for (const [mutation, before, after, expected] of cases) {
    expect.soft(matchesMutation(mutation, before, after), JSON.stringify(mutation)).toBe(expected);
  }
});
