import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { JitteredBackoff } from './jittered-backoff.ts';
import { startRemoteControlServer } from './test/remote-control-server.ts';
import { parseCredentials, uploadArtifactFile, WorkerTransport } from './worker-transport.ts';

async function setUp() {
  const server = await startRemoteControlServer();
  const onLeaseRefreshFailed = vi.fn<() => void>();
  const transport = new WorkerTransport({
    sessionId: 'remote',
    config: server.config,
    fetch,
    onLeaseRefreshFailed,
    firstRetryMs: 1,
    log,
  });
  onTestFinished(() => transport.dispose());
  return { server, transport, onLeaseRefreshFailed };
}

test('credentials need an epoch, as a number or as its text', () => {
  const credentials = { worker_jwt: 'a', api_base_url: 'b', expires_in: 1, worker_epoch: 7 };
  expect(parseCredentials({ ...credentials, worker_epoch: '7' })).toEqual(credentials);
  for (const fault of [{ worker_epoch: 'seven' }, { worker_epoch: '' }, { expires_in: undefined }])
    expect(parseCredentials({ ...credentials, ...fault })).toBeUndefined();
});

test.each([
  ['a server error and a lost answer', [500, 503], true, 3],
  ['a refusal', [403], false, 1],
  ['an endless outage', [500, 500, 500, 500, 500, 500], false, 5],
])('%s decides how often credentials are asked for', async (_name, faults, expected, requests) => {
  const { server, transport } = await setUp();
  server.faults.set('bridge', faults);
  expect(await transport.fetchCredentials()).toBe(expected);
  expect(server.requestsTo('bridge')).toHaveLength(requests);
});

test('credentials are renewed before they expire', async () => {
  const { server, transport } = await setUp();
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await transport.fetchCredentials();
  vi.advanceTimersByTime(2879_000);
  expect(server.requestsTo('bridge')).toHaveLength(1);
  vi.advanceTimersByTime(1000);
  await vi.waitFor(() => expect(transport.getWorkerEpoch()).toBe(2));
});

test('each answer of the worker API has its consequence', async () => {
  const { server, transport, onLeaseRefreshFailed } = await setUp();
  expect(await transport.publishEvents([{}])).toBe('unknown');
  await transport.fetchCredentials();
  server.faults.set('worker/events', [401, 409, 400, 403, 404, 500]);
  const outcomes = [];
  for (let index = 0; index < 7; index++) outcomes.push(await transport.publishEvents([{}]));
  expect(outcomes).toEqual(['retry', 'retry', 'fatal', 'fatal', 'fatal', 'unknown', 'ok']);

  server.faults.set('worker/heartbeat', [409]);
  await transport.sendHeartbeat();
  expect(onLeaseRefreshFailed).toHaveBeenCalledTimes(1);

  server.faults.set('worker/state', [500, 405]);
  server.faults.set('worker/events/delivery', [404]);
  for (let index = 0; index < 3; index++) {
    expect(await transport.putWorkerState({})).toBe(false);
    expect(await transport.reportDelivery('e', 'received')).toBe(false);
  }
  expect(server.requestsTo('worker/state')).toHaveLength(2);
  expect(server.requestsTo('worker/events/delivery')).toHaveLength(1);
});

test('a title is sent once', async () => {
  const { server, transport } = await setUp();
  server.faults.set('', [500]);
  for (const title of [' ', 'Report', ' Report ', 'Report'])
    await transport.patchSessionTitle(title);
  const body = { title: 'Report', is_ai_title_generated: true };
  const request = { path: '', method: 'PATCH', body, authorization: 'Bearer device' };
  expect(server.received).toEqual([{ ...request, isRefused: true }, request]);
});

test('the stream of events goes on where it ended', async () => {
  const { server, transport } = await setUp();
  await transport.fetchCredentials();
  for (const payload of ['a', 'b']) server.push({ payload });
  const { signal } = new AbortController();
  for await (const { payload } of transport.openEventStream(undefined, signal))
    if (payload === 'b') break;
  const next = transport.openEventStream(undefined, signal);
  expect((await next.next()).value).toMatchObject({ payload: 'b', sequence_num: 2 });
  await next.return();
  const queries = server.requestsTo('worker/events/stream').map(({ body }) => body);
  expect(queries).toEqual([{}, { from_sequence_num: '1' }]);
});

test('a file is uploaded and confirmed', async () => {
  const { server, transport } = await setUp();
  const directory = temporaryDirectory();
  const file = path.join(directory, 'notes.txt');
  writeFileSync(file, 'Hello');
  await expect(uploadArtifactFile(transport, directory)).rejects.toThrow('artifact_not_a_file');
  await expect(uploadArtifactFile(transport, file)).rejects.toThrow('no credentials');
  await transport.fetchCredentials();
  expect(await uploadArtifactFile(transport, file)).toBe('a1');
  expect(server.received.slice(-3).map(({ path: at, body }) => [at, body])).toMatchObject([
    ['worker/artifacts', { filename: 'notes.txt', content_type: 'text/plain', content_length: 5 }],
    ['upload', { content: 'Hello' }],
    ['worker/artifacts/a1/complete', { artifact_id: 'a1', source_path: file, size_bytes: 5 }],
  ]);
  server.faults.set('worker/artifacts', [413]);
  await expect(uploadArtifactFile(transport, file)).rejects.toThrow('request failed: 413');
});

test('delays grow up to a limit', () => {
  const backoff = new JitteredBackoff({ min: 1000, max: 30_000, jitter: 0 });
  const next = () => backoff.next();
  expect([next(), next(), next(), next(), next(), next()]).toEqual([
    1000, 2000, 4000, 8000, 16_000, 30_000,
  ]);
  backoff.reset();
  expect(next()).toBe(1000);
  for (const bounds of [
    { min: 0, max: 1 },
    { min: 5, max: 4 },
  ])
    expect(() => new JitteredBackoff(bounds)).toThrow('invalid bounds');
});
