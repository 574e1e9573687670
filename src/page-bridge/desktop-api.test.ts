import { expect, it, vi } from 'vitest';
import { DESKTOP_PERFORMANCE_IPC, NATIVE_VOICE_CAPTURE_IPC } from '#shared/desktop-api/channels.ts';
import { Bridge, type BridgeShell } from './bridge.ts';
import { createDesktopApi, type DesktopApi } from './desktop-api.ts';
import { exposeDesktopApi } from './expose.ts';
import { createDesktopPerformanceApi } from './groups/performance.ts';

function createShell(reply?: unknown) {
  const sent: unknown[][] = [];
  const subscriptions = new Set<{ channel: string; listener: (payload: unknown) => void }>();
  const shell: BridgeShell = {
    async invoke(...message) {
      sent.push(message);
      return reply;
    },
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      const subscription = { channel, listener };
      subscriptions.add(subscription);
      return () => void subscriptions.delete(subscription);
    },
  };
  const push = (channel: string, payload: unknown): void => {
    for (const item of subscriptions) if (item.channel === channel) item.listener(payload);
  };
  return { shell, sent, subscriptions, push, bridge: new Bridge(shell, new Set()) };
}

function loadPage({ access = 'allowed', pathname = '/index.html', isFrame = false } = {}) {
  const connection = createShell();
  const scope = Object.assign(new EventTarget(), {
    top: {},
    location: { pathname },
    shell: { invokeSync: () => access },
  });
  if (!isFrame) scope.top = scope;
  exposeDesktopApi(
    (revocations) => createDesktopApi(new Bridge(connection.shell, revocations)),
    scope,
  );
  const api = Reflect.get(scope, 'desktopApi') as DesktopApi;
  return { ...connection, api, hide: () => scope.dispatchEvent(new Event('pagehide')) };
}

it.each([{ access: 'denied' }, { isFrame: true }, { pathname: '/~refused' }])(
  'exposes nothing for %j',
  (page) => expect(loadPage(page).api).toBeUndefined(),
);

it('revokes members and subscriptions when the page is hidden, unless access is unrestricted', async () => {
  const { api, hide, sent, subscriptions } = loadPage();
  api.onFileChanged(() => {});
  expect(subscriptions.size).toBe(1);
  hide();
  expect(subscriptions.size).toBe(0);
  expect(() => api.openExternal('https://example.com')).toThrow('desktopApi access denied');
  expect(() => api.nativeVoiceCapture.available()).toThrow('desktopApi access denied');
  expect(sent).toEqual([]);

  const unrestricted = loadPage({ access: 'unrestricted', isFrame: true });
  unrestricted.hide();
  await unrestricted.api.quickPickHide();
  expect(unrestricted.sent).toEqual([['quickpick:hide']]);
});

it('sends no trailing empty argument and no unlisted channel', async () => {
  const { api, sent } = loadPage();
  await api.openPath('/a');
  const options = {
    maxRecordingMs: 1,
    sourceBufferBudget: { maxAudioMs: 1, maxBytes: 1, maxUnits: 1 },
  };
  await api.nativeVoiceCapture.open('a', options);
  await api.invoke('load-skill-examples', 'pdf');
  expect(() => api.invoke('file:read-local', '/a')).toThrow(
    'Unauthorized channel: file:read-local',
  );
  expect(sent).toStrictEqual([
    ['shell:open-path', '/a'],
    [NATIVE_VOICE_CAPTURE_IPC.open, 'a', options],
    ['load-skill-examples', 'pdf'],
  ]);
});

it('normalizes identity statuses and filters voice events by operation', () => {
  const { api, push } = loadPage();
  const received: unknown[] = [];
  api.onLocalIdentityStatusChanged((status) => received.push(status));
  api.nativeVoiceCapture.onEvent('a', (event) => received.push(event));
  for (const status of ['lease-renewed', 'other']) push('local-identity:status', status);
  for (const operationId of ['a', 'b']) push(NATIVE_VOICE_CAPTURE_IPC.event, { operationId });
  expect(received).toEqual(['lease-renewed', 'invalidated', { operationId: 'a' }]);
});

it('shares one performance subscription and adds heap sizes to reports', () => {
  const { bridge, push, sent, subscriptions } = createShell();
  const api = createDesktopPerformanceApi(bridge, () => ({
    usedJSHeapSize: 1,
    jsHeapSizeLimit: 2,
  }));
  const listener = vi.fn<() => void>();
  const removers = [
    api.onDesktopPerformanceContext(() => {
      throw new Error('Broken listener');
    }),
    api.onDesktopPerformanceContext(listener),
  ];
  for (const value of [3, 3, -1, 1.5, '4']) push(DESKTOP_PERFORMANCE_IPC.context, value);
  expect(listener).toHaveBeenCalledOnce();
  expect(api.getDesktopPerformanceContext()).toBe(3);
  for (const remove of removers) remove();
  expect([api.getDesktopPerformanceContext(), subscriptions.size]).toEqual([undefined, 0]);
  const report = { kind: 'heartbeat', generation: 3 } as const;
  api.reportDesktopPerformance(report);
  expect(sent).toEqual([
    [DESKTOP_PERFORMANCE_IPC.requestContext],
    [DESKTOP_PERFORMANCE_IPC.report, { ...report, heapUsed: 1, heapLimit: 2 }],
  ]);
});
