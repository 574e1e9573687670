import type { EmbeddedFrame } from '#platform/shell/api.ts';
import { describe, expect, onTestFinished, test } from 'vitest';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { InstalledAppEntry } from '#shared/apps/views.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventually } from '#test/eventually.ts';
import { AppRuntimeHost } from '../runtime/runtime-host.ts';
import { createTestApplication } from '../runtime/test/test-application.ts';
import { type EndpointOwner, StandardAppEndpoints } from './standard-app-endpoints.ts';
import { NkappViewMountService } from './view-mount-service.ts';
import { provideViewSignOn, type SignedInView } from './view-sign-on.ts';
import { NkappViewMountRegistry } from './view-mounts.ts';
import { ViewUiBridge } from './view-ui-bridge.ts';

const obstacle = await findConfinementObstacle();
const scope = { appId: 'one', installationId: 'installation' };
const identity: LocalIdentityScope = { identityKey: 'ann', identityVersion: 1, activationId: 'a' };

const source = `
  let count = 0;
  export const commands = {
    add({ by }, { progress }) {
      progress('half');
      count += by;
      nuvikwork.emit('changed', count);
      return count;
    },
    wait: (_input, { signal }) => new Promise((resolve) => signal.addEventListener('abort', resolve)),
    fail() { throw new Error('Broken'); },
  };`;

/** Shows a view of an application whose Main runs in a real worker. */
async function showView() {
  const { hostOptions, placement } = await createTestApplication(source);
  const app: { current: InstalledAppEntry } = {
    current: {
      ...scope,
      installationRevision: 'r1',
      name: 'One',
      version: '1.0.0',
      enabled: true,
      available: true,
      sidebarViewIds: [],
      views: [{ viewId: 'list', title: 'List', mainSession: 'none', runtimeRevision: '1' }],
    },
  };
  const findApp = (appId: string) => (appId === 'one' ? app.current : undefined);
  const main = { ...placement, workerId: 'one:main', role: 'app', serviceId: undefined } as const;
  const allowedHostCapabilities = ['views'];
  const runtime = new AppRuntimeHost<null>({
    hostProcessOptions: hostOptions,
    adapter: {
      resolveSource: async () => ({
        placementIdentity: '1.0.0',
        plan: { scope, workers: [{ ...main, allowedHostCapabilities }] },
      }),
      capabilityHandler: () => (call) => {
        const { event, payload } = call.payload as { event: string; payload: unknown };
        bridge.emit(event, payload);
        return null;
      },
      project: () => ({ isRegistered: () => true, dispose: () => undefined }),
    },
  });
  onTestFinished(() => runtime.shutdown('test'));
  const registry = new NkappViewMountRegistry({
    assertAdmitted: () => undefined,
    isViewAvailable: () => true,
    observeWindowClosed: () => () => undefined,
  });
  const mounts = new NkappViewMountService({
    registry,
    findApp,
    assertInstalledAppCanLaunch: async () => undefined,
    port: {
      display: async () => ({}),
      resolveWindow: () => 1,
      require() {
        throw new Error('No sessions');
      },
    },
  });
  const bridge = new ViewUiBridge({
    scope,
    push: (route, push) => endpoints.push(route, push),
    prepareRuntime: async () =>
      (await runtime.activate({ ownerId: 'one', input: null })).workerProcesses[0]!
        .processInstanceId,
    invokeMain: (...call) => runtime.invoke('one', { kind: 'main' }, ...call),
    viewMounts: {
      assertCurrent: (origin) => registry.requireCurrent(scope, origin).assertCurrent(),
      release: (origin) => registry.release(scope, origin),
    },
  });
  const forgotten: unknown[] = [];
  const endpoints: StandardAppEndpoints = new StandardAppEndpoints({
    registry,
    mounts,
    findApp,
    getBridge: () => bridge,
    findBridge: () => bridge,
    hasConversation: () => false,
    getAuthorizationCodes: () => ({
      register: () => undefined,
      answer: async () => undefined,
      forget: (...gone) => forgotten.push(gone),
    }),
    listSignOnOrigins: () => ['https://login.example'],
  });
  const [closed, navigated, crashed, frameNavigated] = [
    new Emitter(),
    new Emitter(),
    new Emitter(),
    new Emitter<{ previousAddress: string; address: string }>(),
  ];
  const owner = {
    window: { isClosed: false, onClosed: closed.on },
    page: {
      id: 1,
      onNavigated: navigated.on,
      onCrashed: crashed.on,
      onFrameNavigated: frameNavigated.on,
    },
    documentId: 'page',
    isCurrent: true,
  } as unknown as EndpointOwner;
  const open = () =>
    endpoints.open(owner, identity, { appId: 'one', viewId: 'list', layoutId: 'tab' });
  const document = await open();
  const { documentId } = document;
  const pushes: unknown[] = [];
  endpoints.subscribe(owner, identity, documentId, ({ message }) => pushes.push(message));
  const send = (message: Parameters<typeof endpoints.handleStandardAppEndpoint>[3], from = owner) =>
    endpoints.handleStandardAppEndpoint(from, identity, documentId, message);
  const connect = async () => {
    const reply = await send({ kind: 'connect', requestId: 'connect' });
    if (!reply.ok) throw new Error(reply.error.message);
    return reply.value as { bindingId: string };
  };
  const { bindingId } = await connect();
  const call = (operation: string, input: unknown = {}, requestId = operation) =>
    send({ kind: 'invoke', delivery: 'standard-v1', bindingId, requestId, operation, input });
  return {
    app,
    runtime,
    endpoints,
    owner,
    open,
    document,
    pushes,
    send,
    call,
    bindingId,
    frameNavigated,
    forgotten,
  };
}

describe.runIf(obstacle === undefined)('the endpoint of a view', () => {
  test('reaches the application, also after it was idle', async () => {
    const { call, pushes, runtime, bindingId, send } = await showView();
    const done = { lastProgressSequence: 1, result: { ok: true, value: 2 } };
    expect(await call('add', { by: 2 })).toEqual({ ok: true, value: done });
    const progress = { kind: 'progress', requestId: 'add', sequence: 1, progress: 'half' };
    await eventually(() => pushes).toEqual([
      { bindingId, ...progress },
      { bindingId, event: 'changed', payload: 2 },
    ]);
    for (const [name, code] of [
      ['fail', 'HANDLER_FAILED'],
      ['missing', 'TARGET_NOT_FOUND'],
    ]) {
      expect(await call(name!)).toMatchObject({
        value: { result: { ok: false, error: { code } } },
      });
    }

    const waiting = call('wait');
    const cancel = { kind: 'cancel', delivery: 'standard-v1', requestId: 'wait' } as const;
    await eventually(async () => (await send(cancel)).ok).toBe(true);
    expect(await waiting).toMatchObject({
      value: { result: { error: { code: 'INVOCATION_CANCELLED' } } },
    });

    await runtime.deactivate('one', 'idle');
    expect(await call('add', { by: 1 })).toMatchObject({ value: { result: { value: 1 } } });
  });

  test('has the sites in its frames signed in before it loads, until it closes', async () => {
    const views: SignedInView[] = [];
    onTestFinished(provideViewSignOn(async (view) => void views.push(view)));
    const { document, send } = await showView();
    const [view] = views;
    expect(view).toMatchObject({
      documentId: document.documentId,
      origins: ['https://login.example'],
      signal: { aborted: false },
    });
    const shows = (url: string) => view!.isFrame({ url } as EmbeddedFrame);
    expect([shows(document.address), shows(`${document.origin}/list/index.html`)]).toEqual([
      true,
      false,
    ]);
    await send({ kind: 'release' });
    expect(view!.signal.aborted).toBe(true);
  });

  test('closes if its application says more than the page can take', async () => {
    const { call, owner, pushes } = await showView();
    Object.assign(owner, { waitingBytes: 2 ** 30 });
    await call('add', { by: 1 });
    await expect.poll(() => pushes).toMatchObject([{ kind: 'closed' }]);
  });

  test('ends with its document, its page and its installation', async () => {
    const { forgotten, ...view } = await showView();
    const { app, call, document, endpoints, frameNavigated, open, owner, pushes, send } = view;
    const refusal = { ok: false, error: { code: 'CAPABILITY_REVOKED' } };
    const other = { ...owner, documentId: 'other page' };
    expect(await send({ kind: 'release' }, other)).toEqual({ ok: true, value: null });
    expect(await send({ kind: 'connect', requestId: 'x' }, other)).toMatchObject(refusal);
    const isLocal = { kind: 'authorization-code-available' } as const;
    expect(await send(isLocal)).toEqual({ ok: true, value: false });

    // The view has reloaded itself. Its tab shows the same view again.
    const previousAddress = document.address.replace('frame/', '');
    frameNavigated.emit({ previousAddress, address: previousAddress });
    expect(pushes.at(-1)).toMatchObject({ kind: 'closed' });
    expect(forgotten).toEqual([['page', document.documentId]]);
    expect(await call('add')).toMatchObject(refusal);
    const next = await open();
    expect(next).toMatchObject({ viewInstanceId: document.viewInstanceId });
    expect(next.documentId).not.toBe(document.documentId);

    app.current = { ...app.current, installationRevision: 'r2' };
    const late = { kind: 'connect', requestId: 'y' } as const;
    expect(
      await endpoints.handleStandardAppEndpoint(owner, identity, next.documentId, late),
    ).toMatchObject(refusal);
  });
});
