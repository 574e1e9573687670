import { expect, test, vi } from 'vitest';
import type { AppViewClosePhase, AppViewPush } from '#shared/apps/views.ts';
import { type ViewHandshake, ViewUiBridge, type ViewUiBridgeOptions } from './view-ui-bridge.ts';

const scope = { appId: 'one', installationId: 'i' };
const handshake: ViewHandshake = {
  routingSessionId: 'session',
  routeId: 'route',
  bindingId: 'b1',
  bindingRevision: 1,
  identityGeneration: 1,
  caller: { view: { viewId: 'list' } },
  webContentsId: 1,
};

function createBridge(options: Partial<ViewUiBridgeOptions> = {}) {
  const pushes: AppViewPush['message'][] = [];
  const bridge = new ViewUiBridge({
    scope,
    push: (_route, { message }) => pushes.push(message),
    invokeMain: async (_operation, payload) => payload,
    viewMounts: { assertCurrent: () => undefined, release: () => undefined },
    ...options,
  });
  const cancel = (requestId: string, routeId = 'route') =>
    bridge.cancel('session', routeId, requestId, 'standard-v1');
  const invoke = (requestId: string, bindingId = 'b1') =>
    bridge.invoke('session', 'route', { bindingId, requestId, operation: 'save', input: 1 });
  return { bridge, pushes, cancel, invoke };
}

async function connect(options: Partial<ViewUiBridgeOptions> = {}) {
  const test = createBridge(options);
  test.bridge.mainStarted('main-1');
  return { ...test, route: await test.bridge.connect(handshake, 'connect') };
}

const withCode = (code: string) => expect.objectContaining({ code }) as Error;
const failure = (code: string) => ({ result: { ok: false, error: { code } } });

test('a command may be cancelled before it arrives', async () => {
  vi.useFakeTimers();
  const { cancel, invoke } = await connect();
  expect(cancel('late')).toEqual({ cancelled: false });
  expect(await invoke('late')).toMatchObject(failure('INVOCATION_CANCELLED'));
  expect(await invoke('late')).toMatchObject({ result: { ok: true } });
  expect(() => cancel('x', 'unknown')).toThrow(withCode('ROUTE_FORBIDDEN'));

  for (let index = 0; index < 128; index += 1) cancel(`${index}`);
  expect(() => cancel('one more')).toThrow(withCode('INVALID_MESSAGE'));
  expect(cancel('127')).toEqual({ cancelled: false });
  vi.advanceTimersByTime(60_000);
  expect(cancel('one more')).toEqual({ cancelled: false });
  vi.useRealTimers();
});

test.each([
  [1, 'b2'],
  [2, 'b1'],
])('a connection of revision %i and binding %s replaces the first', async (revision, id) => {
  const { bridge, route } = await connect();
  const newer = { ...handshake, bindingRevision: revision, bindingId: id };
  expect(await bridge.connect(newer, 'again')).toMatchObject({ connected: true, bindingId: id });
  expect(route).toMatchObject({ connected: false, detachCause: { type: 'connection-replaced' } });
  expect(route.bindingAbort.signal.aborted).toBe(true);
  for (const stale of [newer, { ...newer, bindingRevision: 0, bindingId: 'b3' }]) {
    await expect(bridge.connect(stale, 'late')).rejects.toThrow('stale');
  }
});

test('a connection waits for the application, and can be given up', async () => {
  const { bridge, cancel } = createBridge();
  const first = bridge.connect(handshake, 'connect');
  expect(cancel('connect')).toEqual({ cancelled: true });
  await expect(first).rejects.toThrow(withCode('INVOCATION_CANCELLED'));
  const late = new AbortController();
  const second = bridge.connect(handshake, 'connect', { signal: late.signal });
  late.abort('deadline-exceeded');
  await expect(second).rejects.toThrow(withCode('INVOCATION_TIMEOUT'));
  const third = bridge.connect(handshake, 'connect');
  bridge.mainStarted('main-1');
  expect(await third).toMatchObject({ attachedMainInstanceId: 'main-1' });
});

test('a restart of the application fails its calls and keeps its views', async () => {
  const never = new Promise(() => undefined);
  const { bridge, pushes, invoke, route } = await connect({ invokeMain: () => never });
  const running = invoke('running');
  const releasePresentation = vi.fn<(settled: Promise<unknown>) => void>();
  route.releasePresentation = releasePresentation;
  bridge.mainStarted('main-2');
  expect(await running).toMatchObject(failure('WORKER_EXITED'));
  await expect(releasePresentation.mock.calls[0]![0]).rejects.toThrow('restarting');
  const again = invoke('again');
  await vi.waitFor(() => expect(route.attachedMainInstanceId).toBe('main-2'));
  bridge.dispose();
  expect(await again).toMatchObject(failure('INVOCATION_CANCELLED'));
  expect(pushes).toEqual([{ bindingId: 'b1', kind: 'closed' }]);
  expect(() => bridge.requireRoute('session', 'route')).toThrow(withCode('ROUTE_FORBIDDEN'));
});

const request = {
  operationId: 'o',
  reason: 'external-open',
  deadlineAt: Date.now() + 60_000,
} as const;

test.each<[string, (phase: AppViewClosePhase) => unknown, [AppViewClosePhase, string][]]>([
  [
    'agrees',
    () => null,
    [
      ['prepare', 'prepared'],
      ['commit', 'committed'],
    ],
  ],
  [
    'is told of the end',
    () => null,
    [
      ['prepare', 'prepared'],
      ['cancel', 'cancelled'],
    ],
  ],
  ['has unsaved work', () => ({ blocked: true }), [['prepare', 'blocked']]],
  [
    'fails',
    (phase) => {
      if (phase === 'commit') throw new Error('Disk full');
      return null;
    },
    [
      ['prepare', 'prepared'],
      ['commit', 'unknown'],
    ],
  ],
])('an application that %s decides about closing its view', async (_case, decide, phases) => {
  const { bridge } = await connect({
    viewCloseLifecycle: 'prepare-commit-v1',
    invokeMain: async (_operation, payload) =>
      decide((payload as { name: AppViewClosePhase }).name),
  });
  for (const [phase, outcome] of phases) {
    const result = await bridge.closeView('session', 'route', { ...request, phase });
    expect(result).toMatchObject({ operationId: 'o', outcome });
  }
  const early = bridge.closeView('session', 'route', {
    ...request,
    operationId: 'x',
    phase: 'commit',
  });
  await expect(early).rejects.toThrow('not prepared');
});

test('a close that the application has not answered is neither done nor undone', async () => {
  const never = new Promise(() => undefined);
  const { bridge, route } = await connect({
    viewCloseLifecycle: 'prepare-commit-v1',
    invokeMain: () => never,
  });
  const pending = bridge.closeView('session', 'route', { ...request, phase: 'prepare' });
  await vi.waitFor(() => expect(route.closeInFlight).toBe(1));
  expect(() => bridge.replaceBoundRoute(route, 2, 'b2')).toThrow('must be settled');
  bridge.mainStopped();
  expect(route.closeResult).toMatchObject({ code: 'VIEW_CLOSE_STATE_UNKNOWN' });
  bridge.detach('session', 'route');
  expect(await pending).toMatchObject({ outcome: 'unknown' });
});

test('a close that never reached the application is undone', async () => {
  const { bridge, route } = await connect({ viewCloseLifecycle: 'prepare-commit-v1' });
  bridge.mainStopped();
  const pending = bridge.closeView('session', 'route', { ...request, phase: 'prepare' });
  bridge.detach('session', 'route');
  expect(await pending).toMatchObject({ outcome: 'aborted', code: 'VIEW_CLOSE_NOT_DISPATCHED' });
  expect(route.closeResult).toMatchObject({ outcome: 'aborted' });
});

test('a floating window ends only its own view', async () => {
  const { bridge } = createBridge();
  bridge.mainStarted('main-1');
  await bridge.connect({ ...handshake, floatingSurfaceWebContentsId: 7 }, 'connect');
  bridge.revokeFloatingSurfaceRoute('session', 'route', 8);
  expect(bridge.detach('session', 'route')).toEqual({ detached: true });
  await bridge.connect({ ...handshake, floatingSurfaceWebContentsId: 7 }, 'connect');
  bridge.revokeFloatingSurfaceRoute('session', 'route', 7);
  expect(bridge.detach('session', 'route')).toEqual({ detached: false });
});
