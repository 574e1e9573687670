import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { fixedToken } from '#main/auth/api/api-session.ts';
import { silentLogger } from '#shared/logger.ts';
import {
  ClientConfigAdapterRegistry,
  type ModuleRegistration,
  type ModuleState,
} from '../adapter-registry.ts';
import { ClientConfigService } from '../client-config-service.ts';
import type { SourceStrategy } from '../sources/source-strategy.ts';
import { decideServerRevision } from './server-revision.ts';

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

/** Serves the modules "a" and "b" from a source whose answers take one second. */
function start(
  registration: Partial<ModuleRegistration> = {},
  strategy: Partial<SourceStrategy> = {},
) {
  const server = { isDown: false, requests: [] as string[] };
  const states: Record<string, ModuleState<unknown> | undefined> = {};
  const registry = new ClientConfigAdapterRegistry({ log: silentLogger });
  for (const moduleKey of ['a', 'b']) {
    registry.registerModule({
      sourceId: 'settings',
      moduleKey,
      syncMode: 'pull-primary',
      refreshPolicy: {
        requestTimeoutMs: 500,
        minimumAttemptIntervalMs: 5000,
        failureRetryDelaysMs: [10_000, 20_000],
      },
      cachePolicy: { persistence: 'memory' },
      prepare: (value) => ({ ok: true, value }),
      onState: (state) => (states[moduleKey] = state),
      ...registration,
    });
  }
  const source: SourceStrategy = {
    id: 'settings',
    payloadKind: 'module-config',
    resolveSourceAuthorityKey: () => 'authority',
    async fetch(_context, { modules = [] }) {
      server.requests.push(modules.join());
      await new Promise((resolve) => setTimeout(resolve, 1000));
      if (server.isDown) throw new Error('down');
      return { kind: 'ok', config: { a: 'A', b: 'B' }, serverVersion: 1 };
    },
    ...strategy,
  };
  const primaryWithoutEndpoint = {
    ...source,
    id: 'primary',
    resolveSourceAuthorityKey: () => undefined,
  };
  const service = new ClientConfigService({
    registry,
    resolveStrategies: () => [primaryWithoutEndpoint, source],
    cache: {
      readClientConfigCache: () => undefined,
      clearClientConfigCache() {},
      async writeClientConfigCache() {},
      async pruneClientConfigCache() {},
    },
    moduleCacheRepository: { read: () => undefined, async write() {} },
    monotonicNow: () => Date.now(),
    now: () => Date.now(),
    log: silentLogger,
  });
  const edition = { tier: 'personal', deployment: 'saas' } as const;
  const transport = { fetch, tokens: fixedToken('token') };
  service.activateIdentity(
    { identityKey: 'ann', accountId: 'ann', edition, apiOrigin: '', transport },
    'login',
  );
  onTestFinished(() => service.deactivateCurrentIdentity('test'));
  return { service, server, states };
}

it('combines the requests that arrive during a refresh into one more', async () => {
  const { service, server } = start();
  await vi.advanceTimersByTimeAsync(1);
  const statuses = ['b', 'a', 'b'].map((key) =>
    service.requestModuleRefresh('settings', key, 'force', 'test'),
  );
  await vi.advanceTimersByTimeAsync(5000);
  expect(await Promise.all(statuses)).toEqual(['unchanged', 'unchanged', 'unchanged']);
  expect(server.requests).toEqual(['a,b', 'b,a']);
});

it('backs off after failures and recovers by itself', async () => {
  const { service, server, states } = start();
  server.isDown = true;
  await vi.advanceTimersByTimeAsync(9000);
  expect(states.a?.phase).toBe('unavailable');
  expect(await service.requestModuleRefresh('settings', 'a', 'respect-backoff', 'test')).toBe(
    'skipped',
  );
  await vi.advanceTimersByTimeAsync(22_000);
  expect(server.requests).toHaveLength(2);
  server.isDown = false;
  await vi.advanceTimersByTimeAsync(3000);
  expect(states.a).toMatchObject({ phase: 'ready', value: 'A' });
});

it('says in a receipt where the result came from, and drops it when the identity ends', async () => {
  const { service, states } = start();
  const first = service.awaitModuleRefresh('settings', 'a', 'force');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await first).toMatchObject({
    requestId: 'req-1',
    origin: 'network',
    outcome: { kind: 'applied', projection: 'A' },
  });
  expect(await service.awaitModuleRefresh('settings', 'a', 'if-due')).toMatchObject({
    resultId: 'req-2-none',
    outcome: { kind: 'not-performed', status: 'skipped' },
  });

  const late = service.awaitModuleRefresh('settings', 'a', 'force');
  await vi.advanceTimersByTimeAsync(1);
  service.deactivateCurrentIdentity('logout');
  await vi.advanceTimersByTimeAsync(1000);
  expect(await late).toMatchObject({ origin: 'none', outcome: { status: 'stale' } });
  expect(states.a).toBeUndefined();
  expect(vi.getTimerCount()).toBe(0);
});

it('makes a value unavailable when it is too old', async () => {
  const { states } = start({ cachePolicy: { persistence: 'memory', maxAgeMs: 30_000 } });
  await vi.advanceTimersByTimeAsync(30_000);
  expect(states.a?.phase).toBe('ready');
  await vi.advanceTimersByTimeAsync(2000);
  expect(states.a).toMatchObject({ phase: 'unavailable', value: 'A' });
});

it('ignores bad pushes, pulls when the subscription ends, and subscribes again', async () => {
  let subscriptions = 0;
  const { states, server } = start(
    { syncMode: 'push-primary-with-pull-fallback' },
    {
      async *subscribeSnapshots() {
        subscriptions += 1;
        yield 'no batch';
        yield {
          modules: { a: { revision: '5', value: 'pushed' }, b: { value: 'no revision' }, c: {} },
        };
      },
    },
  );
  await vi.advanceTimersByTimeAsync(2000);
  expect(server.requests).toEqual(['a,b']);
  // The pull has an older revision than the push.
  expect([states.a?.value, states.b?.value]).toEqual(['pushed', 'B']);
  expect(subscriptions).toBe(1);
  await vi.advanceTimersByTimeAsync(9000);
  expect(subscriptions).toBe(2);
});

it('gives up on a push-only module whose source cannot push', async () => {
  const { states, server } = start({ syncMode: 'push-only' });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(states.a?.phase).toBe('unavailable');
  expect(server.requests).toEqual([]);
});

it.each([
  [undefined, undefined, 'new', 'accept'],
  ['9', undefined, 'new', 'reject-missing'],
  ['9', 'ten', 'new', 'reject-invalid'],
  [undefined, '1', 'held', 'confirm'],
  ['10', '9', 'new', 'reject-stale'],
  ['9', '10', 'new', 'accept'],
  ['9', '9', 'held', 'confirm'],
  ['9', '9', 'new', 'reject-conflict'],
])(
  'with revision %s held, answers revision %s with %s content by %s',
  (serverRevision, revision, hash, decision) => {
    expect(decideServerRevision({ serverRevision, contentHash: 'held' }, revision, hash)).toBe(
      decision,
    );
  },
);
