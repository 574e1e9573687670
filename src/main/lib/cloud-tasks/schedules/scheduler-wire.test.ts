import { describe, expect, test } from 'vitest';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { errorCode } from '#shared/errors.ts';
import { SchedulerReadCache } from './read-cache.ts';
import { readDeletedTaskReason } from './scheduler-client.ts';
import {
  mapSchedulerList,
  parseSchedulerJson,
  schedulerConfigurationFingerprint,
  schedulerTriggerToWire,
} from './scheduler-wire.ts';

/** Returns the result, or the code of the error. */
function attempt(read: () => unknown): unknown {
  try {
    return read();
  } catch (error) {
    return errorCode(error);
  }
}

describe('an edited trigger', () => {
  test('keeps the start of its interval and what other versions have added', () => {
    const previous = parseSchedulerJson(
      '{"kind":"every","jitter":1,"spec":{"interval_ns":3600000000000,"start_from":"old","note":12345678901234567890}}',
    ) as Record<string, unknown>;
    const intervalNs = 31_536_000_000_000_001n;
    const startFrom = '2027-01-01T00:00:00Z';
    const edited = schedulerTriggerToWire({ kind: 'every', intervalNs, startFrom }, previous);
    expect(parseSchedulerJson(toExactJson(edited))).toEqual({
      kind: 'every',
      jitter: 1,
      spec: { interval_ns: intervalNs, start_from: 'old', note: 12_345_678_901_234_567_890n },
    });
  });

  test('loses only the fields of its former kind', () => {
    const previous = { kind: 'cron', spec: { expr: '* * * * *', tz: 'UTC', note: 'a' } };
    const fire = '2027-01-01T00:00:00Z';
    expect(schedulerTriggerToWire({ kind: 'at', fire }, previous)).toEqual({
      kind: 'at',
      spec: { fire, note: 'a' },
    });
  });
});

test.each([
  ['"total": 100, "has_more": false', '', false],
  ['"total": 100', '', false],
  ['"total": 101', '', true],
  ['"total": 100, "has_more": true', '', 'PROTOCOL_UNSUPPORTED'],
  ['"total": 9223372036854775808', '', 'PROTOCOL_UNSUPPORTED'],
  ['"no_page": true, "has_more": false', '', 'PROTOCOL_UNSUPPORTED'],
  ['"no_page": false', '', false],
  ['"no_page": null', '', 'PROTOCOL_UNSUPPORTED'],
  ['"has_more": false', '{"id": "incomplete"}', 'PROTOCOL_UNSUPPORTED'],
  ['"has_more": false', '{"id": "7", "name": "Of another program", "status": "active"}', false],
])('page 2 with %s and the items [%s] has more: %s', (paging, items, expected) => {
  const text = `{"items": [${items}], "paging": {"page": 2, "size": 50, ${paging}}}`;
  const result = attempt(() => mapSchedulerList(parseSchedulerJson(text), 2, 50).hasMore);
  expect(result).toBe(expected);
});

test.each([
  ['{"name":1,"name":1}', false],
  [String.raw`{"name":1,"n\u0061me":1}`, false],
  ['{"a":{"__proto__" : {}}}', false],
  ['["a":1]', false],
  ['{"a":{"name":"a\\":b"},"b":[{"name":"name"},"name"]}', true],
  ['['.repeat(64) + ']'.repeat(64), true],
  ['['.repeat(65) + ']'.repeat(65), false],
  ['{"cut', false],
])('the answer %s is accepted: %s', (text, isAccepted) => {
  const expected = isAccepted ? (JSON.parse(text) as unknown) : 'PROTOCOL_UNSUPPORTED';
  expect(attempt(() => parseSchedulerJson(text))).toEqual(expected);
});

test('only what the user decides changes the fingerprint', () => {
  const task = { name: 'a', next_fire: 1, trigger: { kind: 'every', spec: { a: 1n, b: [1, 2] } } };
  const print = schedulerConfigurationFingerprint(task);
  const same = { trigger: { spec: { b: [1, 2], a: 1 }, kind: 'every' }, next_fire: 2, name: 'a' };
  expect(schedulerConfigurationFingerprint(same)).toBe(print);
  const other = { ...task, trigger: { kind: 'every', spec: { a: 1n, b: [2, 1] } } };
  expect(schedulerConfigurationFingerprint(other)).not.toBe(print);
});

test.each([
  ['application/problem+json; charset=utf-8', '{"reason":"task_deleted"}', 'task_deleted'],
  ['text/plain', '{"reason":"task_deleted"}', undefined],
  ['application/json', '{"reason":"other"}', undefined],
  ['application/json', `{"reason":"task_deleted"}${' '.repeat(16_384)}`, undefined],
])('a 404 of type %s', async (type, body, expected) => {
  const response = new Response(body, { status: 404, headers: { 'content-type': type } });
  expect(await readDeletedTaskReason(response)).toBe(expected);
});

test('a 404 that never ends is given up', async () => {
  const headers = { 'content-type': 'application/json' };
  const response = new Response(new ReadableStream(), { status: 404, headers });
  expect(await readDeletedTaskReason(response)).toBeUndefined();
  expect(response.body?.locked).toBe(false);
});

test('the cache forgets old, outdated and surplus answers', () => {
  let now = 0;
  const cache = new SchedulerReadCache(() => now);
  const before = cache.epoch;
  cache.set('a', { value: 1n }, before);
  now = 14_999;
  expect(cache.get('a')).toEqual({ value: 1n });
  now = 15_000;
  expect(cache.get('a')).toBeUndefined();
  cache.invalidate();
  cache.set('a', {}, before);
  expect(cache.get('a')).toBeUndefined();
  for (let index = 0; index < 129; index++) cache.set(`k${index}`, {}, cache.epoch);
  expect([cache.get('k0'), cache.get('k1')]).toEqual([undefined, {}]);
  const large = { text: 'a'.repeat(3 * 1024 * 1024) };
  cache.set('large', large, cache.epoch);
  cache.set('larger', large, cache.epoch);
  expect([cache.get('large'), cache.get('larger')]).toEqual([undefined, large]);
});
