import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { EventUploader, RetryableError } from './event-uploader.ts';
import { DedupSet, FlushGate, SessionBridge, type SessionBridgeOptions } from './session-bridge.ts';
import { startRemoteControlServer } from './test/remote-control-server.ts';

async function setUp(options: Partial<SessionBridgeOptions> = {}) {
  const server = await startRemoteControlServer();
  const handled: unknown[] = [];
  const sequences: number[] = [];
  const onTurnComplete = vi.fn<() => void>();
  const onDisconnected = vi.fn<(reason: string) => void>();
  const bridge = new SessionBridge({
    sessionId: 'remote',
    subChatId: 'conversation',
    config: server.config,
    fetch,
    onInboundEnvelope: async ({ payload }) => void handled.push(payload),
    onInboundSeq: (sequence) => sequences.push(sequence),
    onDisconnected,
    onTurnComplete,
    getArtifactSnapshot: async () => undefined,
    firstRetryMs: 1,
    log,
    ...options,
  });
  onTestFinished(() => bridge.close('test'));
  return { server, bridge, handled, sequences, onTurnComplete, onDisconnected };
}

test('an event of the remote session is handled once, also after the connection broke', async () => {
  const { server, bridge, handled, sequences } = await setUp();
  expect(await bridge.connect()).toBe(true);
  server.push({ event_id: 'a', payload: 'a' });
  server.push({ event_id: 'own', source: 'worker', payload: 'own' });
  await eventually(() => handled).toEqual(['a']);
  server.dropStreams();
  server.push({ event_id: 'b', payload: 'b' });
  await eventually(() => handled).toEqual(['a', 'b']);
  server.repeat();
  server.push({ payload: 'c' });
  await eventually(() => sequences).toEqual([1, 3, 4]);
  expect(handled).toEqual(['a', 'b', 'c']);
  const readReports = () =>
    server.requestsTo('worker/events/delivery').flatMap(({ body }) => body.updates);
  await eventually(() => readReports().length).toBe(4);
});

test('an event whose handling fails is handled again, and stops no others', async () => {
  const attempts: unknown[] = [];
  const { server, bridge, sequences } = await setUp({
    async onInboundEnvelope({ payload }) {
      attempts.push(payload);
      if (payload === 'bad' || attempts.length === 1) throw new Error('busy');
    },
  });
  await bridge.connect();
  for (const payload of ['slow', 'bad', 'good']) server.push({ event_id: payload, payload });
  await eventually(() => sequences).toEqual([1, 3]);
  expect(attempts).toEqual(['slow', 'slow', 'bad', 'bad', 'bad', 'good']);
  server.push({ event_id: 'bad', payload: 'now good' });
  await eventually(() => sequences).toEqual([1, 3, 4]);
});

test('events arrive although credentials expire and the service refuses one of them', async () => {
  const { server, bridge } = await setUp();
  server.refuses = ({ type }) => type === 'refused';
  server.faults.set('worker/events', [401, 500]);
  await bridge.connect();
  bridge.emit(['a', 'refused', 'b', 'c'].map((type) => ({ type })));
  await eventually(() => server.published().map(({ type }) => type)).toEqual(['a', 'b', 'c']);
  expect(server.requestsTo('bridge')).toHaveLength(2);
});

test('credentials that are refused again and again are renewed less and less often', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const send = vi.fn<() => Promise<void>>(() => Promise.reject(new RetryableError('renewed')));
  const delays = { baseDelayMs: 500, maxDelayMs: 30_000, jitterMs: 0 };
  const uploader = new EventUploader({ maxBatchSize: 1, maxQueueSize: 1, ...delays, send, log });
  uploader.enqueue(['event']);
  await vi.advanceTimersByTimeAsync(60_000);
  uploader.close();
  expect(send.mock.calls.length).toBeLessThan(10);
});

test('the state of the turn is reported when it changes', async () => {
  const { server, bridge, onTurnComplete } = await setUp({
    getArtifactSnapshot: async () => ({ artifacts: [] }),
  });
  await bridge.connect();
  for (const status of ['requires_action', 'running', 'idle', 'idle'] as const)
    bridge.doReportStatus(status);
  expect(onTurnComplete).toHaveBeenCalledTimes(2);
  await eventually(() =>
    server.published().map((event) => event.worker_status ?? event.metadata),
  ).toEqual(['requires_action', 'running', { pending_action: null }, 'idle', { artifacts: [] }]);
  await eventually(() =>
    server.requestsTo('worker/state').map(({ body }) => body.worker_status),
  ).toEqual(['requires_action', 'running', 'idle']);
});

test('closing sends what waits, and nothing afterwards', async () => {
  const { server, bridge } = await setUp();
  await bridge.connect();
  bridge.flushGate.start();
  bridge.emit([{ type: 'held' }]);
  await Promise.all([bridge.close('first'), bridge.close('second')]);
  bridge.emit([{ type: 'late' }]);
  bridge.doReportStatus('idle');
  expect(server.published()).toMatchObject([{ type: 'held' }]);
  expect(await bridge.connect()).toBe(false);
});

test('a refused connection is reported', async () => {
  const { server, bridge, onDisconnected } = await setUp();
  server.faults.set('bridge', [401]);
  expect(await bridge.connect()).toBe(false);
  expect(onDisconnected).toHaveBeenCalledWith('fetch-credentials-failed');
});

test('the oldest id is forgotten first', () => {
  const ids = new DedupSet(2);
  for (const id of ['a', 'b', 'a', 'c']) ids.add(id);
  expect(['a', 'b', 'c'].map((id) => ids.has(id))).toEqual([false, true, true]);
  ids.clear();
  expect(ids.size).toBe(0);
});

test('a gate holds items only while it is active', () => {
  const gate = new FlushGate<number>();
  expect(gate.enqueue(0)).toBe(false);
  gate.start();
  expect(gate.enqueue(1, 2)).toBe(true);
  gate.deactivate();
  expect([gate.active, gate.pendingCount, gate.end()]).toEqual([false, 2, [1, 2]]);
  gate.start();
  gate.enqueue(1, 2, 3);
  expect([gate.drop(), gate.end()]).toEqual([3, []]);
});
