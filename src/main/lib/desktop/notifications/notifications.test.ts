import { describe, expect, it, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { silentLogger } from '#shared/logger.ts';
import {
  buildNotificationActivationUri,
  buildWindowsToastXml,
  type NotificationRequest,
} from './activation-uri.ts';
import { createNotificationDisplay } from './notification-display.ts';
import { TaskReceivers } from './task-receivers.ts';
import { TaskSystemNotifications } from './task-system-notifications.ts';

const request: NotificationRequest = { title: 'Taxes', body: 'Finished', silent: false };

describe('a task in view', () => {
  function prepare() {
    const window = {
      isClosed: false,
      isVisible: true,
      isFocused: true,
      role: 'workspace',
      page: { id: 1 },
    };
    const time = { now: 0 };
    const document = { isCurrent: true };
    const receivers = new TaskReceivers<string, typeof window>({
      getScope: () => 'ann',
      isSameScope: (a, b) => a === b,
      getWindows: () => [window],
      getMainWindow: () => window,
      now: () => time.now,
    });
    const view = { viewedLocalChatId: 'chat', viewedLocalSubChatId: 'talk', viewedSessionId: 's' };
    const subscribe = (scope = 'ann', isCovered = false) =>
      receivers.subscribeTaskNotifications(
        1,
        { scope, ...view, isCovered },
        () => {},
        () => document.isCurrent,
      );
    const isViewed = (subChatId?: string, scope = 'ann') =>
      receivers.isViewed(undefined, scope, { chatId: 'chat', subChatId });
    return { window, time, document, receivers, subscribe, isViewed };
  }

  it('counts while the focused window shows that conversation', () => {
    const { receivers, subscribe, isViewed } = prepare();
    subscribe();
    expect([isViewed(), isViewed('talk'), isViewed('other'), isViewed('talk', 'bob')]).toEqual([
      true,
      true,
      false,
      false,
    ]);
    expect([receivers.isViewed('s', 'ann'), receivers.isViewed('t', 'ann')]).toEqual([true, false]);
  });

  it.each<[string, (test: ReturnType<typeof prepare>) => void]>([
    ['the window has lost the focus', ({ window }) => (window.isFocused = false)],
    ['the window is minimised', ({ window }) => (window.isVisible = false)],
    ['the page has been silent for 16 seconds', ({ time }) => (time.now = 16_000)],
    ['the page was reloaded', ({ document }) => (document.isCurrent = false)],
    ['the panel covers the conversation', ({ subscribe }) => void subscribe('ann', true)],
  ])('does not count when %s', (_when, change) => {
    const test = prepare();
    test.subscribe();
    change(test);
    expect(test.isViewed()).toBe(false);
  });

  it('is never that of a page with another identity', () => {
    const { subscribe, isViewed, receivers } = prepare();
    subscribe('bob');
    expect([isViewed(), receivers.receiver('ann')]).toEqual([false, undefined]);
    const forget = subscribe();
    expect(receivers.receiver('ann')).toBeDefined();
    // A page that reports again replaces its own earlier report.
    subscribe();
    forget();
    expect(isViewed()).toBe(true);
  });
});

it('opens what was clicked, closes the oldest of 129, and falls back to the page', async () => {
  const shown: { signal?: AbortSignal; end: (outcome: 'clicked' | 'unavailable') => void }[] = [];
  const open = vi.fn<(target: number) => void>();
  const onUnavailable = vi.fn<(request: unknown, target: number) => void>();
  const notifications = new TaskSystemNotifications<number>({
    display: (_request, signal) => new Promise((end) => void shown.push({ signal, end })),
    open,
    onUnavailable,
    log: silentLogger,
  });
  for (let target = 0; target < 129; target++) {
    notifications.showTaskSystemNotification(request, target);
  }
  expect(shown.map(({ signal }) => signal?.aborted).indexOf(false)).toBe(1);
  shown[0]!.end('clicked');
  shown[5]!.end('clicked');
  shown[6]!.end('unavailable');
  await eventually(() => onUnavailable.mock.calls.map(([, target]) => target)).toEqual([6]);
  expect(open.mock.calls).toEqual([[5]]);
});

it('shows notifications with the Windows helper, and without it with the shell', async () => {
  let exitCode: number | null = 0;
  const ran: (string | Uint8Array | undefined)[] = [];
  const display = createNotificationDisplay({
    notifications: { show: async () => 'clicked' },
    runProgram: async (_file, _args, options) => {
      ran.push(options?.input);
      return { exitCode, stdout: '', stderr: '', timedOut: false, truncated: false };
    },
    helperPath: 'helper',
    platform: 'win32',
  });
  const { signal } = new AbortController();
  expect(await display({ ...request, taskActivationId: 'id' }, signal)).toBe('closed');
  expect(ran).toEqual([expect.stringContaining('taskActivationId=id')]);
  exitCode = null;
  expect(await display(request, signal)).toBe('clicked');
});

it.each([
  [{}, undefined, 'app://notification-click'],
  [
    { chatId: 'a b', requestId: 'r' },
    'x',
    'app://notification-click?chatId=a+b&requestId=r&activationId=x',
  ],
  [
    { chatId: 'a', taskActivationId: 'i/d' },
    'x',
    'app://notification-click?taskActivationId=i%2Fd',
  ],
])('leads a click on %j to its address', (target, activationId, uri) => {
  expect(buildNotificationActivationUri({ ...request, ...target }, activationId, 'app')).toBe(uri);
});

it('builds the document of a Windows notification, whatever the name of the task', () => {
  const named = {
    ...request,
    title: 'R&D <b>\u0001',
    body: '',
    silent: true,
    chatId: 'a',
    subChatId: 'b',
  };
  expect(buildWindowsToastXml(named, 'win32', 'app')).toBe(
    '<toast launch="app://notification-click?chatId=a&amp;subChatId=b" activationType="protocol">' +
      '<visual><binding template="ToastGeneric"><text>R&amp;D &lt;b&gt;</text></binding></visual>' +
      '<audio silent="true"/></toast>',
  );
  expect(buildWindowsToastXml(named, 'linux')).toBeUndefined();
});
