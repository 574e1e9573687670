import { afterEach, expect, it, vi } from 'vitest';
import { collectErrorInfo } from '../network-error.ts';
import { normalizeRouteSourceForAttempt } from './attempt-log.ts';
import { capRecord } from './cap-record.ts';
import { wrapResponseBody } from './response-body.ts';
import { RingBuffer } from './ring-buffer.ts';
import { SlidingWindowCounter } from './sliding-window-counter.ts';
import { createSystemDnsObservation, observedLookup } from './system-dns.ts';

afterEach(() => void vi.useRealTimers());

it('keeps the latest records and cuts the large ones', () => {
  const ring = new RingBuffer<number>(3);
  for (const value of [1, 2, 3, 4, 5]) ring.push(value);
  expect([ring.values(), ring.values(2), ring.values(0)]).toEqual([[3, 4, 5], [4, 5], []]);

  const phases = Array.from({ length: 25 }, (_, index) => index);
  const cut = capRecord({ raw_error_message: 'x'.repeat(10_000), phases });
  expect(cut).toMatchObject({
    truncated: true,
    raw_error_message: `${'x'.repeat(512)}...[truncated]`,
    phases: phases.slice(0, 10),
  });
  const stillLarge = capRecord({ raw_error_message: 'x', phases: ['y'.repeat(10_000)] });
  expect(stillLarge).toEqual({ truncated: true });
});

it('counts the successes of the last while only', () => {
  vi.useFakeTimers();
  const counter = new SlidingWindowCounter(1000, 10);
  expect(counter.successRate()).toBe(1);
  counter.record(false);
  vi.advanceTimersByTime(500);
  counter.record(true);
  expect(counter.successRate()).toBe(0.5);
  vi.advanceTimersByTime(600);
  expect(counter.successRate()).toBe(1);
});

it('hears how a body is read, and ends it when the reader leaves', async () => {
  const ends: unknown[] = [];
  const observer = {
    recordPhaseStart() {},
    recordPhaseEnd: (phase: string, { outcome }: { outcome: string }) =>
      void ends.push(`${phase} ${outcome}`),
  };
  const wrapped = wrapResponseBody(new Response('{"a":1}', { status: 201 }), observer);
  expect([wrapped.status, wrapped.ok, wrapped instanceof Response]).toEqual([201, true, true]);
  expect(await wrapped.clone().json()).toEqual({ a: 1 });

  let isCancelled = false;
  const silent = new ReadableStream({ cancel: () => void (isCancelled = true) });
  const reader = wrapResponseBody(new Response(silent), observer).body!.getReader();
  const read = reader.read();
  await reader.cancel();
  expect(await read).toEqual({ done: true, value: undefined });
  expect([isCancelled, ends]).toEqual([true, ['read_body success', 'read_body cancelled']]);
});

it('counts the lookups that began inside it', async () => {
  const observation = createSystemDnsObservation();
  const lookup = (host: string) =>
    new Promise((resolve) => observedLookup(host, {}, (...answer) => resolve(answer)));
  await observation.run(() => Promise.all([lookup('localhost'), lookup('nowhere.invalid')]));
  observation.run(() => void lookup('localhost'));
  await lookup('localhost');
  expect(observation.finish()).toMatchObject({
    dns_lookup_count: 3,
    dns_error_count: 1,
    dns_error_code: 'ENOTFOUND',
  });
});

it('reads errors that go round in a circle once', () => {
  const error = Object.assign(new Error('outer'), { code: 'A' });
  const inner = { message: 'inner', address: '1.2.3.4', port: 5, errors: [error] };
  error.cause = inner;
  expect(collectErrorInfo(error)).toEqual({
    codes: ['A'],
    names: ['Error'],
    messages: ['outer', 'inner'],
    addresses: [{ address: '1.2.3.4', port: 5 }],
  });
});

it.each([
  ['Disk_Cache', 'disk-cache'],
  ['fallback', 'fallback-ip'],
  ['disk_cache_miss', 'direct'],
  ['something', 'proxy'],
])('calls the route %s %s', (route, expected) => {
  expect(normalizeRouteSourceForAttempt(route, 'proxy')).toBe(expected);
});
