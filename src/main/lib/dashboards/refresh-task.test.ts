import { expect, test } from 'vitest';
import { type RefreshTask, targetsDashboard } from './refresh-task.ts';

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
