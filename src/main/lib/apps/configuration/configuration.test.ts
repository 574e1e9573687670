import { expect, it } from 'vitest';
import type { ConfigValues } from '#main/lib/remote-config/service/config-client.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { sampleAppId, startTestHost, unpackSample } from '../host/test/installed-sample.ts';
import { AppMirtClientPool, type ConfigObservation } from './client-pool.ts';
import { AppConfigObservationCapability, type ConfigCaller } from './config-capability.ts';
import { createTrackingGate } from './tracking-gate.ts';

const namespace = 'com.example.notes';
const caller: ConfigCaller = {
  appId: namespace,
  installationId: 'first',
  assertCurrent: () => {},
  mayRead: (wanted) => wanted === namespace,
};

/** A client of the service whose answers the test sends. */
function createClient() {
  const fetched = new Emitter<ConfigValues>();
  const failed = new Emitter<never>();
  let values: Record<string, { value: unknown }> = {};
  let isConfirmed = false;
  return {
    getNamespaceConfigs: () => values,
    isConfirmed: () => isConfirmed,
    onFetched: fetched.on,
    onFetchError: failed.on,
    isFollowed: () => fetched.hasListeners,
    watch: () => {},
    answer(next: Record<string, unknown>) {
      isConfirmed = true;
      values = Object.fromEntries(Object.entries(next).map(([key, value]) => [key, { value }]));
      fetched.emit({ namespaces: { [namespace]: values } });
    },
    fail: () => failed.emit(undefined as never),
  };
}

function start(overrides: Record<string, unknown> = {}) {
  const client = createClient();
  const state: { client: ReturnType<typeof createClient> | undefined } = { client };
  const clientChanged = new Emitter();
  const pool = new AppMirtClientPool({
    getClient: () => state.client,
    onClientChanged: clientChanged.on,
    readLocalOverride: (_namespace, key) => overrides[key],
    log: silentLogger,
  });
  const capability = new AppConfigObservationCapability({ pool });
  const replaceClient = (next?: ReturnType<typeof createClient>): void => {
    state.client = next;
    clientChanged.emit();
  };
  const open = async (emitCurrent: boolean, keys = ['a', 'b']) => {
    const items = keys.map((key) => ({ listenerId: `on ${key}`, namespace, key }));
    const stream = (await capability.invoke(caller, 'open', { emitCurrent, items })) as object;
    return async () =>
      (await capability.invoke(caller, 'next', stream)) as {
        done: boolean;
        notifications: { listenerId: string; change: string; observation: ConfigObservation }[];
      };
  };
  return { client, pool, capability, replaceClient, open };
}

it('reads a value once the service has answered, or what this device sets in its place', async () => {
  const { client, capability, replaceClient } = start({ own: 'device' });
  const read = (key: string, budget = {}) =>
    capability.invoke(caller, 'read', { namespace, key }, budget);
  const first = read('theme');
  client.answer({ theme: { dark: true }, own: 'remote' });
  expect(await first).toMatchObject({ status: 'ready', found: true, value: { dark: true } });
  expect(await read('own')).toMatchObject({ found: true, value: 'device' });
  expect(await read('none')).toMatchObject({ found: false });

  const silent = createClient();
  replaceClient(silent);
  await expect(read('theme', { deadlineAt: Date.now() + 20 })).rejects.toMatchObject({
    code: 'DEADLINE_EXCEEDED',
  });
  await expect(read('theme', { signal: AbortSignal.abort() })).rejects.toMatchObject({
    code: 'INVOCATION_CANCELLED',
  });
  const waiting = read('theme');
  silent.fail();
  await expect(waiting).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' });
  const foreign = capability.invoke(caller, 'read', { namespace: 'feature', key: 'a' });
  await expect(foreign).rejects.toMatchObject({ code: 'PERMISSION_DENIED' });
});

it('announces only what has changed, and only the latest state of it', async () => {
  const { client, pool, open } = start();
  const lease = pool.acquire(namespace);
  const changes: unknown[] = [];
  lease.onChanged((keys) => changes.push(keys && [...keys]));
  client.answer({ a: 1 });
  client.answer({ a: 1 });
  const { revision } = lease.read('a');
  client.answer({ a: 1, b: 1 });
  expect(changes).toEqual([undefined, ['b']]);
  expect(lease.read('a').revision).toBe(revision + 1);

  const next = await open(false);
  client.answer({ a: 2, b: 1 });
  client.answer({ a: 3, b: 1 });
  client.fail();
  expect(await next()).toMatchObject({
    notifications: [
      { listenerId: 'on a', change: 'status', observation: { status: 'stale', value: 3 } },
      { listenerId: 'on b', change: 'status', observation: { value: 1 } },
    ],
  });
  const waiting = next();
  client.answer({ a: 3, b: 1 });
  expect((await waiting).notifications).toHaveLength(2);
});

it('gives the current state first if asked, and goes on with the next account', async () => {
  const { client, open, replaceClient } = start();
  client.answer({ a: 1 });
  const next = await open(true, ['a']);
  const [before] = (await next()).notifications;
  expect(before).toMatchObject({ change: 'value', observation: { value: 1 } });
  const other = createClient();
  other.answer({ a: 1 });
  replaceClient(other);
  const [after] = (await next()).notifications;
  expect(after?.observation).toMatchObject({ status: 'ready', value: 1 });
  expect(after?.observation.contextId).not.toBe(before?.observation.contextId);
});

it.runIf((await findConfinementObstacle()) === undefined)(
  'tells the code of an application each value that it follows, until it has heard enough',
  async () => {
    const { client, capability } = start();
    client.answer({ rate: 1 });
    const { host } = await startTestHost({
      capabilities: {
        configuration: (_app, operation, payload, budget) =>
          capability.invoke(caller, operation, payload, budget),
      },
    });
    const main = `export const commands = { async follow(query, { progress }) {
      const seen = [(await nuvikwork.configuration.read({ ...query, key: 'rate' })).value];
      for await (const { value } of nuvikwork.configuration.observe({ ...query, keys: ['rate'] })) {
        progress(value);
        if (seen.push(value) === 3) return seen;
      }
    } };`;
    await host.discoverInstalled(await unpackSample('operation-1', { 'dist/main.mjs': main }));
    const follow = { name: 'follow', input: { namespace } };
    const target = { kind: 'main' } as const;
    const seen = host.invokeInstalled(sampleAppId, target, 'runtime.command.invoke', follow, {
      onProgress: () => client.answer({ rate: 2 }),
    });
    expect(await seen).toEqual([1, 1, 2]);
    await eventually(client.isFollowed).toBe(false);
  },
);

it('refuses requests that it cannot serve, and streams of others', async () => {
  const { capability, client, open } = start();
  const item = { listenerId: 'a', namespace, key: 'a' };
  const many = Array.from({ length: 65 }, (_, index) => ({ ...item, listenerId: `${index}` }));
  const requests: [string, unknown, string][] = [
    ['read', [], 'invalid_input'],
    ['read', { namespace, key: 'a', more: 1 }, 'invalid_input'],
    ['write', {}, 'unknown_operation'],
    ['open', { emitCurrent: true, items: [] }, 'invalid_input'],
    ['open', { emitCurrent: true, items: many }, 'invalid_input'],
    ['open', { emitCurrent: true, items: [{ ...item, more: 1 }] }, 'invalid_input'],
    ['open', { emitCurrent: true, items: [item, item] }, 'duplicate_listener'],
  ];
  for (const [operation, payload, reason] of requests) {
    await expect(capability.invoke(caller, operation, payload)).rejects.toThrow(reason);
  }
  client.answer({ a: 'x'.repeat(1024 * 1024), b: 1 });
  await expect(open(true)).rejects.toThrow('queue_full');
  expect(client.isFollowed()).toBe(false);

  const request = { emitCurrent: false, items: [item] };
  const stream = await capability.invoke(caller, 'open', request);
  const other = { ...caller, installationId: 'second' };
  await expect(capability.invoke(other, 'next', stream)).rejects.toThrow('unknown_stream');
  const waiting = capability.invoke(caller, 'next', stream);
  await capability.invoke(caller, 'return', stream);
  expect(await waiting).toEqual({ done: true, notifications: [] });
  expect(await capability.invoke(caller, 'next', stream)).toMatchObject({ done: true });
});

it('reports usage of the office component only for a user whose account allows it', () => {
  const changed = new Emitter();
  const state = { isOpen: false, user: { id: '7', orgId: null as string | null } };
  const sent: unknown[] = [];
  const gate = createTrackingGate({
    gate: { get: () => state.isOpen, onChange: changed.on },
    accounts: { getUser: () => state.user as never, onAuthContextChanged: changed.on as never },
    publish: () => sent.push(gate.read()),
    log: silentLogger,
  });
  expect(gate.read()).toEqual({ enabled: false, userId: '7', orgId: '', revision: 0 });
  state.isOpen = true;
  changed.emit();
  changed.emit();
  state.user = { id: '7', orgId: 'org' };
  changed.emit();
  expect(sent).toEqual([
    { enabled: true, userId: '7', orgId: '', revision: 1 },
    { enabled: true, userId: '7', orgId: 'org', revision: 2 },
  ]);
});
