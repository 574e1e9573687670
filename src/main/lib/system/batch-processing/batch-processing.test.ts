import { expect, test } from 'vitest';
import { BatchRowReader, keysetSource } from './batch-row-reader.ts';
import { BatchCapacityBudget } from './capacity-budget.ts';
import { BatchScheduler, runDurableBatches } from './durable-batches.ts';
import { lazyCollection } from './iteration.ts';

test('a budget hands out no more memory than it has', () => {
  const budget = new BatchCapacityBudget(10);
  const first = budget.acquireSync(10);
  expect(() => budget.acquireSync(1)).toThrow('BATCH_CAPACITY_EXCEEDED');
  expect(() => budget.acquireExclusiveSync()).toThrow('BATCH_CAPACITY_EXCEEDED');
  const reservation = first.reserve(4);
  expect(() => first.reserve(7)).toThrow('BATCH_CAPACITY_EXCEEDED');
  expect(() => first.release()).toThrow('BATCH_WORKSPACE_IN_USE');
  reservation.release();
  reservation.release();
  first.release();
  first.release();
  expect(() => first.reserve(1)).toThrow('BATCH_WORKSPACE_RELEASED');
  const exclusive = budget.acquireExclusiveSync();
  expect(exclusive.reserve(50).bytes).toBe(50);
  expect(budget.snapshot()).toEqual({ reservedBytes: 10 });
  expect(() => new BatchCapacityBudget(0.5)).toThrow('BATCH_INVALID_LIMIT');
});

test('rows are read in batches that fit the memory', () => {
  const sizes = [4, 4, 4, 50, 4];
  const batches: number[][] = [];
  let closed = 0;
  const open = () =>
    keysetSource({
      readSizes: (after) =>
        sizes.map((bytes, key) => ({ key, bytes })).filter(({ key }) => key > Number(after ?? -1)),
      readRows(after, last) {
        const rows = [...sizes.keys()].filter(
          (key) => key > Number(after ?? -1) && key <= Number(last),
        );
        batches.push(rows);
        return rows;
      },
      close: () => (closed += 1),
    });
  const reader = (allowOversizedItem: boolean) =>
    new BatchRowReader(() => {}, { maxWorkspaceBytes: 10, allowOversizedItem });

  expect([...reader(true).read(open)]).toEqual([0, 1, 2, 3, 4]);
  expect(batches).toEqual([[0, 1], [2], [3], [4]]);
  expect(() => [...reader(false).read(open)]).toThrow('BATCH_NO_PROGRESS');
  expect(closed).toBe(2);
});

test('files are written in groups, and directories and links alone', async () => {
  const log: string[] = [];
  let running = 0;
  const items = Array.from({ length: 130 }, (_, index) => `file-${index}`);
  const write = (scheduler: BatchScheduler, all: readonly string[]) =>
    runDurableBatches({
      scheduler,
      items: all,
      async operation(item, { syncDirectory }) {
        running += 1;
        await Promise.resolve();
        if (!item.startsWith('file')) log.push(`${item} with ${running - 1} others`);
        if (item === 'file-broken') throw new Error('The disk is full');
        syncDirectory('/target/folder');
        running -= 1;
      },
      durability: { assertExclusive() {}, syncDirectory: (directory) => log.push(directory) },
      assertCurrent() {},
      targetRoot: '/target',
      target: (item) => item,
      isDirectory: (item) => item === 'folder',
      isFile: (item) => item !== 'link',
    });

  const scheduler = new BatchScheduler();
  await write(scheduler, [...items.slice(0, 100), 'folder', ...items.slice(100), 'link']);
  expect(scheduler.targets.size).toBe(132);
  expect(log.filter((line) => line.includes('others'))).toEqual([
    'folder with 0 others',
    'link with 0 others',
  ]);
  expect(log.slice(0, 2)).toEqual(['/target/folder', '/target/folder']);
  expect(log.at(-1)).toBe('/target');

  const failed = new BatchScheduler();
  await expect(write(failed, ['file-broken', 'folder'])).rejects.toThrow('The disk is full');
  expect(() => failed.assertActive()).toThrow('The disk is full');
});

test('collections are produced anew each time', () => {
  let started = 0;
  const numbers = lazyCollection(() => {
    started += 1;
    return [1, 2, 3];
  }, 3);
  expect(numbers.map((value) => value * 2).length).toBe(3);
  expect(started).toBe(0);
  const odd = numbers.filter((value) => value % 2 === 1);
  expect([[...odd], [...odd], odd.length]).toEqual([[1, 3], [1, 3], 2]);
  expect(numbers.some((value) => value > 3)).toBe(false);
});
