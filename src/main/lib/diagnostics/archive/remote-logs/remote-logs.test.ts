import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { connectComputer, setUpGateway } from '#main/lib/device-sync/gateway/test/test-gateway.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { encodeUploadLogsRequest } from '#shared/device-sync/push-pack.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { handleDownlink } from './downlink.ts';
import {
  type LogDelivery,
  maxPreparationFailures,
  RemoteLogCollectionService,
  type RequestContext,
} from './remote-log-collection.ts';
import { type LogRequest, LogRequestStore, validCommandMetadata } from './request-store.ts';
import { bindDeviceLogUploadSyncLifecycle, DeviceLogUploadSync } from './upload-sync.ts';
import { commandRequestId, decodeDeviceLogUploadCommand, isForPlatform } from './upload-command.ts';

const start = Date.parse('2026-01-01T00:00:00Z');
const hour = 3_600_000;
const at = (ms: number): string => new Date(start + ms).toISOString();

function createRequest(change: Partial<LogRequest> = {}): LogRequest {
  return { requestId: 'r1', targetUid: 'me', requestedAt: at(0), expiresAt: at(hour), ...change };
}

/** Creates the service with a delivery and a collector that tests control. */
function setUp({ userId = 'me' } = {}) {
  const state = {
    now: start,
    owner: 'me@home',
    failure: undefined as Error | undefined,
    enqueueFailure: undefined as Error | undefined,
    gate: Promise.resolve(),
    cleanups: 0,
    collections: 0,
  };
  const deliveries = new Map<string, LogDelivery>();
  const requests = new LogRequestStore(path.join(temporaryDirectory(), 'requests'));
  const getContext = (): RequestContext => {
    const { owner } = state;
    return {
      userId,
      owner,
      endpoint: 'https://a.example',
      assertActive() {
        if (state.owner !== owner) throw new Error('Another account');
      },
    };
  };
  const service = new RemoteLogCollectionService({
    requests,
    getContext,
    getDelivery: async (requestId, owner) => deliveries.get(`${owner}/${requestId}`),
    async collect() {
      state.collections += 1;
      await state.gate;
      if (state.failure) throw state.failure;
      return {
        zipPath: 'a.zip',
        cleanup: async () => {
          state.cleanups += 1;
        },
      };
    },
    async enqueue({ requestId }, _zipPath, binding) {
      if (state.enqueueFailure) throw state.enqueueFailure;
      deliveries.set(`${state.owner}/${requestId}`, {
        state: 'queued',
        endpoint: 'https://a.example',
        extra: JSON.stringify({ remoteLogBinding: binding }),
      });
    },
    now: () => state.now,
    log,
  });
  return { state, deliveries, requests, service, getContext };
}

/** Makes the collector wait until the returned function is called. */
function holdCollection(state: { gate: Promise<void> }): () => void {
  let release = (): void => {};
  state.gate = new Promise((resolve) => (release = resolve));
  return release;
}

it('collects the logs once, and then answers with the state of their delivery', async () => {
  const { service, state, deliveries } = setUp();
  const request = createRequest();
  const release = holdCollection(state);
  expect(await service.accept(request)).toEqual({ request, state: 'preparing', status: 202 });
  expect(await service.accept(request)).toMatchObject({ state: 'preparing', status: 202 });
  expect(await service.accept(createRequest({ requestId: 'r2' }))).toMatchObject({
    state: 'needs-attention',
    status: 429,
    code: 'COLLECTOR_BUSY',
  });
  await expect(service.accept(createRequest({ expiresAt: at(2 * hour) }))).rejects.toThrow(
    'REMOTE_LOG_REQUEST_CONFLICT',
  );
  release();
  await eventually(() => state.cleanups).toBe(1);
  expect(await service.accept(request)).toEqual({ request, state: 'queued', status: 200 });
  const delivery = deliveries.get('me@home/r1')!;
  deliveries.set('me@home/r1', { ...delivery, state: 'completed', url: 'https://a.example/1' });
  expect(await service.accept(request)).toMatchObject({
    state: 'completed',
    url: 'https://a.example/1',
  });
  deliveries.set('me@home/r1', { ...delivery, endpoint: 'https://b.example' });
  await expect(service.accept(request)).rejects.toThrow('REMOTE_LOG_REQUEST_CONFLICT');
  expect(state.collections).toBe(1);
});

it.each([
  ['another user', { targetUid: 'you' }, { status: 403, code: 'ACCOUNT_MISMATCH' }],
  ['an end before the start', { expiresAt: at(-1) }, { status: 400, code: 'INVALID_REQUEST_TIME' }],
  ['the far future', { expiresAt: at(1000 * hour) }, { status: 400, code: 'INVALID_REQUEST_TIME' }],
  [
    'the past',
    { requestedAt: at(-2 * hour), expiresAt: at(0) },
    { status: 410, code: 'REQUEST_EXPIRED' },
  ],
])('refuses a request for %s', async (_name, change, expected) => {
  const { service, state } = setUp();
  expect(await service.accept(createRequest(change))).toMatchObject(expected);
  expect(state.collections).toBe(0);
});

it.each([
  ['failed', 'PREPARATION_FAILED', 0],
  ['expired', 'REQUEST_EXPIRED', hour],
])('remembers that a collection has %s', async (answer, code, passed) => {
  const { service, state, requests } = setUp();
  const release = holdCollection(state);
  state.failure = passed ? undefined : new Error('disk');
  const request = createRequest();
  await service.accept(request);
  state.now += passed;
  release();
  await eventually(() => requests.get('r1', 'me@home')?.failure).toBe(code);
  expect(await service.accept(request)).toEqual({ request, state: answer, status: 200, code });
});

it('stops when another account signs in', async () => {
  const { service, state, deliveries, requests } = setUp();
  const release = holdCollection(state);
  await service.accept(createRequest());
  state.owner = 'you@home';
  release();
  await eventually(() => state.cleanups).toBe(1);
  await eventually(() => service.isBusy).toBe(false);
  expect(deliveries.size).toBe(0);
  expect(requests.get('r1', 'me@home')?.failure).toBeUndefined();
});

it('uploads the logs for a pushed command once, after failures and repeated pushes, unless the user refuses', async () => {
  const account = await setUpGateway();
  const { devices } = account.backend;
  const { userId } = account.backend.accounts.identities[0];
  const context = setUp({ userId });
  const { state, service, requests, getContext, deliveries } = context;
  state.now = Date.now();
  const answers = [false, true];
  const askUser = async (): Promise<boolean> => answers.shift()!;
  const deps = { service, requests, getContext, askUser, firstRetryMs: 5, log };
  const sync = new DeviceLogUploadSync(deps);
  onTestFinished(sync.followPushes());
  state.failure = new Error('disk');
  await connectComputer(account);
  devices.requestLogs('local', 'somebody else');
  devices.requestLogs('local', userId);
  await eventually(() => answers).toEqual([true]);
  await sync.reconcile();
  expect(state.collections).toBe(0);
  devices.requestLogs('local', userId);
  await eventually(() => state.collections).toBeGreaterThan(1);
  state.failure = undefined;
  await eventually(() => deliveries.size).toBe(1);
  // The refused one stays, so that a repeated push does not ask again.
  await eventually(() => requests.listWaitingCommands('me@home', state.now)).toHaveLength(1);
  const { collections } = state;
  await sync.reconcile();
  expect(state.collections).toBe(collections);
});

it('answers another device of the same user over the gateway', async () => {
  const account = await setUpGateway();
  const { service, deliveries } = setUp();
  const gateway = await connectComputer(account);
  const answer = (_method: string, params: unknown) => service.accept(params as LogRequest);
  const stop = gateway.serveMethod('collectLogs', answer);
  const ask = () =>
    account.backend.devices.request('local', 'desk', 'collectLogs', createRequest());
  expect(await ask()).toMatchObject({ state: 'preparing', status: 202 });
  await eventually(() => deliveries.size).toBe(1);
  expect(await ask()).toMatchObject({ state: 'queued', status: 200 });
  stop();
  await expect(ask()).rejects.toThrow('does not accept requests');
});

it('gives up a command after several failures, and notices a delivery in spite of one', async () => {
  const { state, service, requests, getContext, deliveries } = setUp();
  const command = { commandId: 'c', uid: 'me', platform: 'all' } as const;
  const record = {
    request: createRequest(),
    binding: 'a'.repeat(64),
    owner: 'me@home',
    endpoint: 'https://a.example',
    syncCommand: command,
    preparationAttempts: 1,
  };
  const prepare = async (preparationFailures = 0): Promise<unknown> =>
    service.prepareDeviceCommand({ ...record, preparationFailures }, getContext()).then(
      () => 'done',
      ({ code, isRetryable }: { code: string; isRetryable: boolean }) => [code, isRetryable],
    );
  state.failure = new Error('disk');
  expect(await prepare()).toEqual(['PREPARATION_FAILED', true]);
  expect(requests.get('r1', 'me@home')?.preparationFailures).toBe(1);
  expect(await prepare(maxPreparationFailures - 1)).toEqual(['PREPARATION_RETRY_EXHAUSTED', false]);
  state.failure = undefined;
  state.enqueueFailure = new Error('disk');
  expect(await prepare()).toEqual(['PERSISTENCE_UNAVAILABLE', true]);
  const extra = JSON.stringify({ remoteLogBinding: record.binding });
  deliveries.set('me@home/r1', { state: 'queued', endpoint: record.endpoint, extra });
  expect(await prepare()).toBe('done');
  expect(requests.get('r1', 'me@home')).toMatchObject({ handedOffAt: at(0) });
  deliveries.set('me@home/r1', { state: 'queued', endpoint: 'https://b.example', extra });
  expect(await prepare()).toEqual(['COMMAND_CONFLICT', false]);
  deliveries.clear();
  state.now += hour;
  expect(await prepare()).toEqual(['LOCAL_ACCEPTANCE_EXPIRED', false]);
});

it('reads commands in both forms, and refuses any other', () => {
  const command = { commandId: 'c1', uid: 'u1', platform: 'Linux' };
  const decode = (data: Uint8Array | string, id = 'event'): unknown =>
    decodeDeviceLogUploadCommand(id, Buffer.from(data));
  const json = { command_id: 'c1', params: { uid: 'u1', platform: 'Linux' } };
  const expected = { ...command, identifier: 'event' };
  expect(decode(encodeUploadLogsRequest(command))).toEqual(expected);
  expect(decode(` ${JSON.stringify(json)}`)).toEqual(expected);
  const invalid = [
    '',
    '{',
    JSON.stringify({ ...json, more: 1 }),
    JSON.stringify({ ...json, params: { ...json.params, more: 1 } }),
    encodeUploadLogsRequest({ ...command, platform: 'Amiga' }),
    encodeUploadLogsRequest({ ...command, commandId: 'a b' }),
    encodeUploadLogsRequest({ ...command, commandId: 'c'.repeat(129) }),
    encodeUploadLogsRequest({ ...command, uid: 'u'.repeat(5000) }),
  ];
  for (const data of invalid) expect(decode(data)).toBeUndefined();
  expect(decode(encodeUploadLogsRequest(command), 'a b')).toBeUndefined();
  expect(['linux', 'darwin'].map((own) => isForPlatform({ platform: 'Linux' }, own))).toEqual([
    true,
    false,
  ]);
  expect(commandRequestId(command, 's')).toMatch(
    /^[\da-f]{8}-[\da-f]{4}-8[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/,
  );
  expect(commandRequestId(command, 's')).not.toBe(commandRequestId(command, 't'));
});

it.each([
  [true, {}],
  [false, { preparationAttempts: 0 }],
  [true, { syncCommand: 'me', preparationAttempts: 0 }],
  [false, { syncCommand: 'me' }],
  [false, { syncCommand: 'you', preparationAttempts: 0 }],
])(
  'says %s for the metadata %j',
  (expected, { syncCommand: uid, ...rest }: Record<string, unknown>) => {
    const syncCommand = uid
      ? { commandId: 'c', uid: uid as string, platform: 'all' as const }
      : undefined;
    expect(validCommandMetadata({ request: createRequest(), syncCommand, ...rest })).toBe(expected);
  },
);

it('follows the account and the gateway', () => {
  const names = [
    'onIdentityCalibrated',
    'onAuthLoginCompleted',
    'onLocalIdentityStatusChanged',
    'onAuthContextChanged',
    'onAuthContextCleared',
    'onAuthExpired',
  ];
  const emitters = new Map([...names, 'gateway'].map((name) => [name, new Emitter<object>()]));
  const auth = Object.fromEntries(names.map((name) => [name, emitters.get(name)!.on]));
  const calls: string[] = [];
  const sync = {
    reconcile: async () => void calls.push('reconcile'),
    stop: () => void calls.push('stop'),
  };
  const dispose = bindDeviceLogUploadSyncLifecycle(
    auth as unknown as Parameters<typeof bindDeviceLogUploadSyncLifecycle>[0],
    sync,
    emitters.get('gateway')!.on as never,
    log,
  );
  for (const name of names.slice(0, 3)) emitters.get(name)!.emit({});
  for (const reason of ['login', 'logout']) emitters.get('onAuthContextChanged')!.emit({ reason });
  for (const name of names.slice(4)) emitters.get(name)!.emit({});
  for (const kind of ['registered', 'state', 'degraded']) emitters.get('gateway')!.emit({ kind });
  const [on, off] = ['reconcile', 'stop'];
  expect(calls).toEqual([on, on, on, on, on, off, off, off, on, on]);
  dispose();
  emitters.get('gateway')!.emit({ kind: 'registered' });
  expect(calls.slice(10)).toEqual([off]);
});

it('warns once about a message that takes long', async () => {
  const lines: string[] = [];
  const note = (message: string): void => void lines.push(message);
  const answer = handleDownlink(
    'collectLogs',
    { mid: 'm1' },
    async () => {
      await eventually(() => lines.length).toBe(2);
      return 'answer';
    },
    { ...log, info: note, warn: note },
    1,
  );
  expect(await answer).toBe('answer');
  expect(lines).toEqual([
    'Downlink received',
    'Downlink handler still pending past budget',
    'Downlink settled',
  ]);
});
