import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { delay, untilAborted } from './abort.ts';
import { CountedLease } from './counted-lease.ts';
import { DeadlineError, withDeadline } from './deadline.ts';
import { DisposableStore, disposeAll } from './disposable.ts';
import { Emitter } from './emitter.ts';
import { KeyedMutex } from './keyed-mutex.ts';
import { SingleFlight } from './single-flight.ts';

it('runs the work of one key in order and of others at once, also after a failure', async () => {
  const mutex = new KeyedMutex();
  const seen: string[] = [];
  const first = mutex.run('a', async () => {
    await delay(5);
    seen.push('a1');
    throw new Error('broken');
  });
  const second = mutex.run('a', () => void seen.push('a2'));
  await mutex.run('b', () => void seen.push('b'));
  await expect(first).rejects.toThrow('broken');
  await second;
  expect(seen).toEqual(['b', 'a1', 'a2']);
  await eventually(() => mutex.isBusy('a')).toBe(false);
});

it('shares one run between callers and starts afresh after it, failed or not', async () => {
  const flights = new SingleFlight<string, number>();
  const work = vi
    .fn<() => Promise<number>>()
    .mockRejectedValueOnce(new Error('no'))
    .mockResolvedValue(2);
  const shared = [flights.run('k', work), flights.run('k', work)];
  for (const flight of shared) await expect(flight).rejects.toThrow('no');
  expect(await flights.run('k', work)).toBe(2);
  expect(work).toHaveBeenCalledTimes(2);
});

describe('waiting', () => {
  it('ends with the abort reason and leaves no listener behind', async () => {
    const controller = new AbortController();
    const waits = [
      delay(60_000, controller.signal),
      untilAborted(new Promise(() => {}), controller.signal),
    ];
    controller.abort(new Error('enough'));
    for (const wait of waits) await expect(wait).rejects.toThrow('enough');
    await expect(delay(60_000, controller.signal)).rejects.toThrow('enough');
  });

  it('does not end at once when a server asks for more than a timer can hold', async () => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const ended = vi.fn<() => void>();
    void delay(2 ** 40).then(ended);
    withDeadline(2 ** 40, () => new Promise(() => {})).catch(ended);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(ended).not.toHaveBeenCalled();
  });

  it('holds a deadline over work that ignores its signal', async () => {
    let signal: AbortSignal | undefined;
    const late = withDeadline(5, (given) => {
      signal = given;
      return new Promise(() => {});
    });
    await expect(late).rejects.toBeInstanceOf(DeadlineError);
    expect(signal?.aborted).toBe(true);
    expect(await withDeadline(1000, async () => 'in time')).toBe('in time');
  });
});

it('disposes in reverse order, all of them, and takes no late ones', async () => {
  const seen: number[] = [];
  const store = new DisposableStore();
  store.add(() => void seen.push(1));
  store.add(() => {
    throw new Error('stuck');
  });
  store.add(() => void seen.push(3));
  await expect(store.dispose()).rejects.toThrow('did not close');
  store.add(() => void seen.push(4));
  expect(seen).toEqual([3, 1, 4]);

  const fail = (): never => {
    throw new Error('stuck');
  };
  expect(() => disposeAll([fail, () => void seen.push(5)])).toThrow('did not close');
  expect(seen.at(-1)).toBe(5);
});

it('tells every listener, also after one that throws or leaves', () => {
  const errors: unknown[] = [];
  const emitter = new Emitter<number>((error) => errors.push(error));
  const heard: number[] = [];
  const leave = emitter.on((value) => {
    heard.push(value);
    leave();
  });
  emitter.on(() => {
    throw new Error('bad listener');
  });
  emitter.on((value) => heard.push(value * 10));
  emitter.emit(1);
  emitter.emit(2);
  expect(heard).toEqual([1, 10, 20]);
  expect(errors).toHaveLength(2);
});

it('reports the first and the last holder of a lease only', () => {
  const changes: boolean[] = [];
  const lease = new CountedLease((held) => changes.push(held));
  const [first, second] = [lease.acquire(), lease.acquire()];
  first();
  first();
  expect(lease.isHeld).toBe(true);
  second();
  expect(changes).toEqual([true, false]);
});
