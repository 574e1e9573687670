import { expect, test, vi } from 'vitest';
import { type CategoryLogger, silentLogger } from '#shared/logger.ts';
import { validWebAgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { EventBus } from './event-bus.ts';
import { classifySessionError } from './session-error.ts';
import {
  EventDeduper,
  normalizeEvent,
  normalizeEventSequenceMeta,
  StatusTracker,
} from './session-events.ts';
import { buildSessionListQuery, type SessionListQuery } from './session-source.ts';
import { parseDesktopExecutionTarget, parseDesktopJoinAck } from './session-target.ts';

test.each([
  [
    { event_id: 'e', seq_ids: [5, 3, 5] },
    { seqId: 3, seqIds: [3, 5], eventId: 'e' },
  ],
  [
    { event_id: 'e', seq_ids: [], seq_id: 4 },
    { seqId: 4, seqIds: [4], eventId: 'e' },
  ],
  [{ event_id: 'e', seq_ids: ['x'], seq_id: 4 }, undefined],
  [{ event_id: '', seq_id: 4 }, undefined],
  [{ event_id: 'e' }, undefined],
])('reads the place of an event from %j', (meta, expected) => {
  const warn = vi.fn<CategoryLogger['warn']>();
  expect(normalizeEventSequenceMeta(meta, { warn })).toEqual(expected);
  expect(warn).toHaveBeenCalledTimes(expected ? 0 : 1);
});

function eventAt(seqIds: number[], more: object = {}) {
  const meta = {
    event_id: `e${seqIds.join()}`,
    seq_ids: seqIds,
    created_at: '2026-01-01T00:00:00Z',
  };
  const payload = { method: 'session/update', params: {}, _meta: { ...meta, ...more } };
  return normalizeEvent(payload, 's', 'ws_live', silentLogger)!;
}

test('an event from the history takes the place of its pieces, once', () => {
  const deduper = new EventDeduper();
  expect(validWebAgentEvent(eventAt([1]))).toBe(true);
  const accepted = [[1], [2], [3], [2, 3], [3], [2, 3], [2, 3, 4], [5]].map((seqIds) =>
    deduper.accept(eventAt(seqIds)),
  );
  expect(accepted).toEqual([[], [], [], ['e2', 'e3'], undefined, undefined, ['e2,3'], []]);
  expect(deduper.accept(eventAt([6], { target_event_id: 'e5' }))).toEqual(['e5']);
  expect(deduper.accept(eventAt([5]))).toBeUndefined();
});

test('a status neither goes back nor leaves its end', () => {
  const tracker = new StatusTracker(['stopped'], ['starting', 'running', 'stopped']);
  const steps: [string, string?][] = [
    ['running'],
    ['starting'],
    ['running'],
    ['running', 'detail'],
    ['other'],
    ['stopped'],
    ['running'],
  ];
  const changes = steps.filter(([status, detail]) => tracker.tryAdvance(status, detail));
  expect(changes).toEqual([['running'], ['running', 'detail'], ['other'], ['stopped']]);
  tracker.reset();
  expect(tracker.tryAdvance('starting')).toBe(true);
});

test('a handler that fails does not keep the others from an event', () => {
  const log = { ...silentLogger, error: vi.fn<CategoryLogger['error']>() };
  const bus = new EventBus<{ news: number }>(log);
  const heard: number[] = [];
  bus.once('news', () => {
    throw new Error('broken');
  });
  const stop = bus.on('news', (value) => heard.push(value));
  bus.emit('news', 1);
  bus.emit('news', 2);
  stop();
  bus.emit('news', 3);
  expect(heard).toEqual([1, 2]);
  expect(log.error.mock.calls).toEqual([
    ['[EventBus] Handler error on channel "news":', { error: 'broken' }],
  ]);
});

test.each([
  [undefined, undefined],
  [{ execute_env: 'cloud' }, undefined],
  [{ execute_env: 'desktop_app', desktop_device_id: 'd' }, { deviceId: 'd' }],
  [
    { desktop_device_id: 'd', desktop_event_stream_id: 'e' },
    { deviceId: 'd', eventStreamId: 'e' },
  ],
])('reads where a session runs from %j', (extraData, expected) => {
  expect(parseDesktopExecutionTarget(extraData)).toEqual(expected);
});

test.each([{ compute_type: 'local' }, { desktop_device_id: 'd', desktop_event_stream_id: 1 }])(
  'refuses a session on an unknown computer: %j',
  (extraData) => {
    expect(() => parseDesktopExecutionTarget(extraData)).toThrow(
      'Desktop extra_data requires explicit device identifier',
    );
  },
);

test('a computer must answer for the history that was asked for', () => {
  const answer = { eventStreamId: 'e', desktop_execution: { status: 'ready' as const } };
  const { eventStreamId, desktop_execution: execution } = answer;
  expect(parseDesktopJoinAck(undefined, answer)).toBeUndefined();
  expect(parseDesktopJoinAck({ deviceId: 'd' }, answer)).toEqual({
    target: { deviceId: 'd', eventStreamId },
    execution,
  });
  for (const [stream, wrong] of [
    ['other', answer],
    ['e', { eventStreamId }],
  ] as const)
    expect(() => parseDesktopJoinAck({ deviceId: 'd', eventStreamId: stream }, wrong)).toThrow(
      'Invalid desktop join acknowledgement',
    );
});

test.each<[SessionListQuery, string]>([
  [{}, 'timezone=UTC'],
  [{ offset: 0, view_cloud: false }, 'timezone=UTC&offset=0&view_cloud=false'],
  [{ view_desktop_device_ids: [] }, 'timezone=UTC&view_desktop_device_id='],
  [
    { view_desktop_device_ids: ['b', 'a'] },
    'timezone=UTC&view_desktop_device_id=b&view_desktop_device_id=a',
  ],
])('asks for the list %j', (query, expected) => {
  expect(String(buildSessionListQuery(query, { timezone: 'UTC' }))).toBe(expected);
});

test('no computer cannot be listed beside others', () => {
  expect(() => buildSessionListQuery({ view_desktop_device_ids: ['', 'a'] })).toThrow(
    'An empty desktop device ID cannot be combined',
  );
});

const limited = { schemaVersion: 1, source: { namespace: 'provider', httpStatus: 429 } };
test.each([
  [{ nuvikwork: { providerFailure: limited } }, { kind: 'rate-limited', httpStatus: 429 }],
  [
    {
      nuvikwork: {
        failure: {
          ...limited,
          kind: 'dependency-unavailable',
          source: { ...limited.source, httpStatus: 428 },
        },
      },
    },
    { httpStatus: 428, failure: { stableCode: { value: 428 } } },
  ],
  [{ code: 'SIGNED_OUT' }, { kind: 'authentication-required', code: 'SIGNED_OUT' }],
  [{ retryAfter: 5 }, { kind: 'unknown_error', code: -32603, retryAfter: 5 }],
  [undefined, { kind: 'unknown_error', failure: { safeMessage: 'interrupted' } }],
])('says why a turn has failed with %j', (data, expected) => {
  const error = { code: -32603, message: 'interrupted', data };
  expect(classifySessionError({ type: 'error', error })).toMatchObject(expected);
  expect(classifySessionError({ type: 'result' })).toBeUndefined();
});
