import { expect, it } from 'vitest';
import { ReadWriteLock } from './read-write-lock.ts';

it('lets readers share but never overtake a waiting writer', async () => {
  const lock = new ReadWriteLock();
  const events: string[] = [];
  const releases = new Map<string, () => void>();
  const enter = (name: string, isWriter: boolean): Promise<void> =>
    lock.run(isWriter, async () => {
      events.push(name);
      await new Promise<void>((release) => releases.set(name, release));
    });
  const settle = (): Promise<void> => new Promise((resolve) => setImmediate(resolve));

  const first = [enter('reader 1', false), enter('reader 2', false)];
  const writer = enter('writer', true);
  const last = enter('reader 3', false);
  await settle();
  expect(events).toEqual(['reader 1', 'reader 2']);

  releases.get('reader 1')?.();
  await settle();
  expect(events).toHaveLength(2);
  releases.get('reader 2')?.();
  await Promise.all(first);
  await settle();
  expect(events).toEqual(['reader 1', 'reader 2', 'writer']);

  releases.get('writer')?.();
  await writer;
  await settle();
  expect(events.at(-1)).toBe('reader 3');
  releases.get('reader 3')?.();
  await last;
});

it('is released by a task that fails', async () => {
  const lock = new ReadWriteLock();
  await expect(lock.run(true, () => Promise.reject(new Error('failed')))).rejects.toThrow('failed');
  expect(await lock.run(true, () => 'next')).toBe('next');
});
