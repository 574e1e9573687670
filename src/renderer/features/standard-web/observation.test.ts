import { expect, test, vi } from 'vitest';
import { rateLimitStandardWebDiagnostic, WAITING_MESSAGE } from './diagnostics.ts';
import { type ObservationEvent, StandardWebObservationRegistry } from './observation-registry.ts';

test('the log says how many messages of a restless page it has left out', () => {
  const written: [string, Record<string, unknown>][] = [];
  const write = (message: string, data: unknown): void =>
    void written.push([message, data as Record<string, unknown>]);
  let now = 0;
  const diagnose = rateLimitStandardWebDiagnostic({ info: write, warn: write }, () => now);
  const repeat = (
    times: number,
    ...[level, message, phase]: ['info' | 'warn', string, string?]
  ) => {
    for (let count = 0; count < times; count += 1) diagnose(level, message, () => ({}), phase);
  };
  repeat(66, 'info', 'Loaded');
  repeat(17, 'warn', 'Failed', 'sdk');
  repeat(1, 'warn', 'Failed', 'guest_load');
  repeat(1, 'warn', WAITING_MESSAGE);
  const countOf = (message: string): number => written.filter(([text]) => text === message).length;
  expect([countOf('Loaded'), countOf('Failed')]).toEqual([64, 17]);
  expect(written.filter(([text]) => text.endsWith('rate limited'))).toEqual([
    ['Standard Web diagnostic rate limited', { kind: 'progress' }],
    ['Standard Web diagnostic rate limited', { kind: 'failure', phase: 'sdk' }],
  ]);
  // The first message after a suppressed one tells about it.
  expect(written.filter(([, data]) => 'suppressedLogs' in data)).toEqual([
    ['Failed', { suppressedLogs: 2 }],
    ['Failed', { suppressedLogs: 1 }],
  ]);
  now = 10_000;
  repeat(1, 'info', 'Loaded');
  expect(countOf('Loaded')).toBe(65);
});

function createRegistry() {
  const listening: { receive: (event: ObservationEvent) => void; fail: () => void }[] = [];
  const stop = vi.fn<() => void>();
  const registry = new StandardWebObservationRegistry<ObservationEvent>((receive, fail) => {
    listening.push({ receive, fail });
    return stop;
  });
  const observe = (documentId: string, subscriptionId: string) => {
    const observer = {
      receive: vi.fn<(event: object) => void>(),
      unavailable: vi.fn<() => void>(),
    };
    return { ...observer, end: registry.register(documentId, subscriptionId, observer) };
  };
  return { listening, stop, registry, observe };
}

test('agent events reach only the subscription that has asked for them', () => {
  const { listening, stop, observe } = createRegistry();
  const [one, two] = [observe('page', 'one'), observe('page', 'two')];
  expect(() => observe('page', 'one')).toThrow('already registered');
  const event = { documentId: 'page', subscriptionId: 'two' };
  listening[0]!.receive(event);
  expect(one.receive).not.toHaveBeenCalled();
  expect(two.receive).toHaveBeenCalledExactlyOnceWith(event);
  one.end();
  expect(stop).not.toHaveBeenCalled();
  two.end();
  expect(stop).toHaveBeenCalledTimes(1);
  listening[0]!.receive(event);
  expect(two.receive).toHaveBeenCalledTimes(1);
  observe('page', 'two');
  expect(listening).toHaveLength(2);
});

test('observers learn that the events have ended, and may ask again', () => {
  const { listening, observe } = createRegistry();
  const lost = observe('page', 'one');
  listening[0]!.fail();
  expect(lost.unavailable).toHaveBeenCalledTimes(1);
  lost.end();
  const next = observe('page', 'one');
  listening[1]!.receive({ documentId: 'page', subscriptionId: 'one' });
  expect(next.receive).toHaveBeenCalledTimes(1);
});
