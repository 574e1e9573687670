import { expect, test } from 'vitest';
import { AsyncInputQueue } from './async-input-queue.ts';

test('delivers what was pushed before it ended, then the end or the failure', async () => {
  const closed = new AsyncInputQueue<number>();
  closed.push(1);
  closed.push(2);
  closed.close();
  closed.fail(new Error('too late'));
  const read: number[] = [];
  for await (const value of closed) read.push(value);
  expect(read).toEqual([1, 2]);
  expect(() => closed.push(3)).toThrow('AsyncInputQueue is closed');

  const failed = new AsyncInputQueue<number>();
  failed.push(1);
  failed.fail(new Error('broken'));
  failed.close();
  expect(await failed.next()).toEqual({ done: false, value: 1 });
  await expect(failed.next()).rejects.toThrow('broken');
  await expect(failed.next()).rejects.toThrow('broken');
});

test('serves waiting readers in the order they asked', async () => {
  const queue = new AsyncInputQueue<string>();
  const reads = [queue.next(), queue.next(), queue.next()];
  queue.push('first');
  queue.push('second');
  queue.close();
  const values = (await Promise.all(reads)).map((read) => read.value);
  expect(values).toEqual(['first', 'second', undefined]);
});

test('ends for the producer when the reader leaves', async () => {
  const queue = new AsyncInputQueue<number>();
  queue.push(1);
  for await (const value of queue) {
    expect(value).toBe(1);
    break;
  }
  expect(() => queue.push(2)).toThrow('AsyncInputQueue is closed');
});
