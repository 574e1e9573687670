import { expect, test, vi } from 'vitest';
import {
  type AppViewDisplayRequest,
  type AppViewDisplayResult,
  createAppViewContainerId,
  type InstalledAppEntry,
} from '#shared/apps/views.ts';
import { errorCode } from '#shared/errors.ts';
import type { CapabilityContext } from '../runtime/app-runtime.ts';
import { waitForPresentationRelease } from './presentations.ts';
import type { ViewLifecycleEvent } from './view-mount-records.ts';
import { NkappViewMountService } from './view-mount-service.ts';
import { NkappViewMountRegistry } from './view-mounts.ts';
import { serveViewRequest } from './view-requests.ts';

const scope = { appId: 'one', installationId: 'i' };
const entry: InstalledAppEntry = {
  ...scope,
  installationRevision: 'r1',
  name: 'One',
  version: '1.0.0',
  enabled: true,
  available: true,
  sidebarViewIds: [],
  views: [{ viewId: 'list', title: 'List', mainSession: 'none', runtimeRevision: '1' }],
};
const containerId = createAppViewContainerId('one', 'list', 'r1');
const session = { kind: 'native', sessionId: 's' } as const;
const noCheck = (): void => undefined;
const withCode = (code: string) => expect.objectContaining({ code }) as Error;

/** `answers` says what the window replies to each kind of request. */
function createService(
  answers: Partial<Record<AppViewDisplayRequest['kind'], AppViewDisplayResult>> = {},
) {
  const apps = new Map([['one', entry]]);
  const windows = new Map<number, () => void>();
  const displayed: string[] = [];
  const registry = new NkappViewMountRegistry({
    assertAdmitted: noCheck,
    isViewAvailable: ({ viewId }) => viewId === 'list',
    observeWindowClosed(id, onClosed) {
      windows.set(id, onClosed);
      return noCheck;
    },
  });
  const events: string[] = [];
  registry.subscribeLifecycle(({ kind }: ViewLifecycleEvent) => events.push(kind));
  const service = new NkappViewMountService({
    registry,
    findApp: (appId) => apps.get(appId),
    assertInstalledAppCanLaunch: async () => undefined,
    port: {
      async display(kind, _projection, _request, check) {
        displayed.push(kind);
        check();
        return answers[kind] ?? {};
      },
      resolveWindow: (id = 1) => id,
      require: () => ({ session, assertCurrent: noCheck }),
    },
  });
  const restore = (input?: unknown, page = 1) =>
    service.restoreForContainer('one', containerId, { viewId: 'list', input }, 'tab', page);
  const caller = { assertCurrent: noCheck, webContentsId: 1 };
  const openBeside = (key?: string) =>
    service.openForSession('one', session, { viewId: 'list', key }, {}, caller);
  const attach = (mountId: string, routeId: string, webContentsId = 1) =>
    registry.attach(scope, 'list', { mountId, routeId, bindingId: 'b', webContentsId });
  return {
    registry,
    service,
    restore,
    openBeside,
    attach,
    apps,
    windows,
    events,
    displayed,
    caller,
  };
}

test('a tab has one view, in one window', async () => {
  const { restore, service, windows, registry } = createService();
  const { viewInstanceId } = await restore([1]);
  expect(await restore([1])).toMatchObject({ viewInstanceId, layoutId: 'tab' });
  await expect(restore([2])).rejects.toThrow(withCode('INVALID_REQUEST'));
  await expect(restore([1], 2)).rejects.toThrow('another window');

  const container = { kind: 'application', id: containerId } as const;
  windows.get(1)!();
  const mount = { viewInstanceId, container };
  const close = (closesCurrent: boolean) =>
    service.close(scope, mount, { closesCurrent }, {}, { assertCurrent: noCheck });
  expect(registry.list(scope)).toEqual([]);
  expect(await close(false)).toEqual({ changed: false });
  await expect(close(true)).rejects.toThrow('already closed');
  expect(await service.closeForHost('one', viewInstanceId)).toEqual({ changed: false });
});

test('application code opens a view beside the conversation that it serves, and closes it', async () => {
  const answers = {
    open: { layoutId: 'tab' },
    presentation: { presentation: { active: false, visible: true, revision: 1 } },
    close: { closeOutcome: 'closed', changed: true },
  } as const;
  const { registry, service: mounts, attach, displayed } = createService(answers);
  const views = { registry, mounts, handleCapability: () => null };
  const call = (operation: string, payload: object, trustedContext: object = {}) => {
    const { signal } = new AbortController();
    const context = { signal, trustedContext, deadlineAt: Date.now() + 1000 };
    return serveViewRequest(views, scope, operation, payload, context as CapabilityContext);
  };
  const request = { viewId: 'list', input: { month: 5 }, key: 'k' };
  await expect(call('open', request)).rejects.toThrow(withCode('NO_ACTIVE_APP_CONTEXT'));
  await expect(call('open', { ...request, sessionId: 'foreign' })).rejects.toThrow(
    withCode('SESSION_NOT_FOUND'),
  );
  const opened = await call('open', request, { chat: { id: 's' } });
  expect(await call('open', request, { mainSession: { id: 's' } })).toEqual(opened);
  expect(displayed).toEqual(['open', 'show']);
  const view = opened as { viewInstanceId: string };
  const origin = attach(view.viewInstanceId, 'route');
  expect(registry.requireCurrent(scope, origin).context.input).toEqual({ month: 5 });
  expect(await call('presentation', view)).toEqual({ active: false, visible: true });
  expect(await call('close', view, { view: { routeId: 'route' } })).toEqual({ changed: true });
  expect(await call('close', view)).toEqual({ changed: false });
});

test('a reloaded document takes the place of the earlier one', async () => {
  const { restore, attach, registry, events } = createService();
  const { viewInstanceId } = await restore();
  const first = attach(viewInstanceId, 'route-1');
  expect(() => attach(viewInstanceId, 'route-2', 2)).toThrow('another page');
  const second = attach(viewInstanceId, 'route-2');
  expect(events).toEqual(['attached', 'detached', 'attached']);
  expect(() => registry.requireCurrent(scope, first)).toThrow('has changed');
  const current = registry.requireCurrent(scope, second);
  registry.release(scope, first);
  current.assertCurrent();
  registry.release(scope, second);
  expect(current.assertCurrent).toThrow(withCode('CAPABILITY_REVOKED'));
});

test.each(['k', undefined])('an application opens a view with the key %s once', async (key) => {
  const { openBeside, displayed, registry, apps, service, caller } = createService({
    open: { layoutId: 'tab' },
    close: { closeOutcome: 'closed', changed: true },
  });
  const { viewInstanceId, layoutId } = await openBeside(key);
  expect(layoutId).toBe('tab');
  expect((await openBeside(key)).viewInstanceId).toBe(viewInstanceId);
  const mount = { viewInstanceId, container: { kind: 'session', session } } as const;
  expect(await service.close(scope, mount, {}, {}, caller)).toEqual({ changed: true });
  expect(displayed).toEqual(['open', 'show', 'close']);
  expect(registry.list(scope)).toEqual([]);

  apps.set('one', { ...entry, available: false });
  await expect(openBeside()).rejects.toThrow(withCode('VIEW_NOT_FOUND'));
});

test('a window that shows nothing leaves no view behind', async () => {
  const { openBeside, registry } = createService();
  await expect(openBeside()).rejects.toThrow('has no module');
  expect(registry.list(scope)).toEqual([]);
});

test.each<[AppViewDisplayResult, boolean, object | string, boolean]>([
  [{ closeOutcome: 'closed', changed: true }, true, { changed: true }, true],
  [{ closeOutcome: 'cancelled', changed: false }, true, { changed: false }, false],
  [{ closeOutcome: 'stale' }, true, 'CAPABILITY_REVOKED', false],
  [{ closeOutcome: 'stale' }, false, { changed: false }, false],
])('a file view whose window answers %j', async (close, closesCurrent, expected, isClosed) => {
  const { registry, service, caller } = createService({ close });
  const container = { kind: 'application', id: containerId } as const;
  const { context } = registry.create({
    scope,
    container,
    viewId: 'list',
    installationRevision: 'r1',
    runtimeRevision: '1',
    contentOwner: { type: 'file' },
  });
  const closing = service.close(scope, { ...context, container }, { closesCurrent }, {}, caller);
  expect(await closing.catch(errorCode)).toEqual(expected);
  expect(registry.list(scope)).toHaveLength(isClosed ? 0 : 1);
});

test('a document is told how it is presented', async () => {
  const presentation = { active: true, visible: true, revision: 3 };
  const answers = { presentation: { presentation } };
  const { restore, attach, registry, service } = createService(answers);
  const { viewInstanceId } = await restore();
  const origin = attach(viewInstanceId, 'route');
  const present = vi.fn<() => void>();
  const release = registry.presentations.observe(scope, origin, present);
  expect(await service.withPresentation(scope, origin)).toEqual(presentation);
  await service.withPresentation(scope, origin);
  expect(present.mock.calls).toEqual([[presentation]]);

  answers.presentation.presentation = { ...presentation, revision: 0 };
  await expect(service.withPresentation(scope, origin)).rejects.toThrow(
    'Invalid View presentation',
  );
  const seen = { active: true, visible: true };
  expect(await service.presentationForHost(scope, viewInstanceId)).toEqual(seen);

  let finish = noCheck;
  release(new Promise<void>((resolve) => (finish = () => resolve())));
  release(Promise.reject(new Error('Ignored')));
  const { container } = registry.get(scope, viewInstanceId);
  const [pending] = registry.presentations.listPending(scope, container);
  const wait = (deadlineAt?: number) => waitForPresentationRelease(pending!, { deadlineAt });
  await expect(wait(Date.now())).rejects.toThrow(withCode('DEADLINE_EXCEEDED'));
  finish();
  await wait();
  expect(registry.presentations.listPending(scope, container)).toEqual([]);
});
