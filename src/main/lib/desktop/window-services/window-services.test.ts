import { expect, it, onTestFinished, vi } from 'vitest';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Guest, GuestKey } from '#platform/shell/guests/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { PageMessages } from '../deep-links/page-messages.ts';
import { createAgentConversationNavigationPort } from './conversation-navigation.ts';
import { installWebviewDevToolsShortcuts } from './guest-dev-tools.ts';
import { initGuestWebviewCrashObservability } from './guest-observation.ts';
import { bindIdentityWindow } from './identity-window.ts';
import { DesktopPerformanceMonitor, readDestination } from './performance.ts';

it('ends a window with its identity, at the latest when the authorisation runs out', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const changed = new Emitter();
  const scope = { identityKey: 'a' } as LocalIdentityScope;
  const state = { isCurrent: true, validUntil: Date.now() + 1000 };
  const expired = vi.fn<() => void>();
  const identity = {
    isCurrent: () => state.isCurrent,
    readValidUntil: () => state.validUntil,
    onStatusChanged: changed.on,
  };
  bindIdentityWindow(scope, expired, identity);
  const unbind = bindIdentityWindow(scope, () => expect.fail('The binding had ended'), identity);
  unbind();
  state.validUntil = Date.now() + 5000;
  changed.emit();
  vi.advanceTimersByTime(4000);
  expect(expired).not.toHaveBeenCalled();
  state.isCurrent = false;
  vi.advanceTimersByTime(1001);
  changed.emit();
  expect(expired).toHaveBeenCalledOnce();
});

function createWindow() {
  const [closed, navigated] = [new Emitter(), new Emitter()];
  const focusChanged = new Emitter<boolean>();
  const send = vi.fn<(channel: string, ...args: unknown[]) => void>();
  const page = { id: 7, send, onNavigated: navigated.on };
  const window = {
    isClosed: false,
    isVisible: true,
    isFocused: true,
    page,
    onClosed: closed.on,
    onFocusChanged: focusChanged.on,
  } as unknown as ShellWindow;
  return { window, send, navigated };
}

it('opens a conversation in the main window, if there is one', () => {
  const { window, send } = createWindow();
  let main: ShellWindow | undefined = window;
  const messages = new PageMessages();
  const port = createAgentConversationNavigationPort({
    getMainWorkspaceWindow: () => main,
    bringToFront() {},
    messages,
  });
  const conversation = { chatId: 'chat', subChatId: 'sub' };
  expect(port.open(conversation)).toBe(true);
  expect(send).not.toHaveBeenCalled();
  messages.markReady({ window, isCurrent: true } as Sender);
  expect(send.mock.calls).toEqual([['main-window:navigate', { view: 'chat', ...conversation }]]);
  main = undefined;
  expect(port.open(conversation)).toBe(false);
});

it('forwards reports of the current document, at most one a second', () => {
  let now = 0;
  const posted: unknown[] = [];
  const monitor = new DesktopPerformanceMonitor({
    getWorker: () => ({ post: (message) => posted.push(message) }),
    now: () => now,
  });
  const { window, navigated } = createWindow();
  monitor.attachDesktopPerformanceWindow(window);
  const report = (kind: string, generation = monitor.getContext(7)): void =>
    monitor.receiveDesktopPerformanceReport(7, { kind, generation, durationMs: 20 });
  const first = monitor.getContext(7);
  report('ready');
  report('ready');
  report('interaction');
  report('interaction');
  navigated.emit();
  now = 2000;
  report('interaction', first);
  expect(posted).toEqual([{ kind: 'ready' }, { kind: 'interaction', durationMs: 20 }]);
  report('interaction');
  expect(posted).toHaveLength(3);
});

const endpoint = 'https://metrics.example/v1/metrics';

it.each([
  [{ endpoint, tenant: 'a' }, {}, true],
  [{ tenant: 'a' }, { endpoint, tokenFile: '/etc/token' }, true],
  [{ endpoint, tenant: 'a' }, { tokenFile: '/etc/token' }, false],
  [{ tenant: 'a' }, { endpoint, tokenFile: 'token' }, false],
  [{ endpoint, tenant: 'a.b' }, {}, false],
  [{ endpoint: `${endpoint}/`, tenant: 'a' }, {}, false],
  [{ endpoint: `${endpoint}?a=1`, tenant: 'a' }, {}, false],
  [{ endpoint: endpoint.replace('https', 'http'), tenant: 'a' }, {}, false],
  [{ endpoint: endpoint.replace('//', '//user@'), tenant: 'a' }, {}, false],
])('accepts %j with %j as the destination of metrics: %s', (builtIn, override, isAccepted) => {
  expect(readDestination(builtIn, override) !== undefined).toBe(isAccepted);
});

it('opens the developer tools of a site while those of our own page are open', () => {
  const opened = new Emitter<Guest>();
  let isHostInspected = false;
  installWebviewDevToolsShortcuts({
    guests: { onOpened: opened.on },
    isHostInspected: () => isHostInspected,
    platform: 'linux',
    log: silentLogger,
  });
  let takesKey: (key: GuestKey) => boolean = () => false;
  const guest = {
    isInspected: false,
    onKey: (handler: typeof takesKey) => (takesKey = handler),
    openDevTools: async () => void (guest.isInspected = true),
    closeDevTools: () => void (guest.isInspected = false),
  };
  opened.emit(guest as unknown as Guest);
  const press = (code: string, change: Partial<GuestKey> = {}): [boolean, boolean] => {
    const key = { kind: 'down', key: code, code, isRepeat: false, altKey: false } as const;
    const modifiers = { ctrlKey: false, metaKey: false, shiftKey: false };
    return [takesKey({ ...key, ...modifiers, ...change }), guest.isInspected];
  };
  expect(press('F12')).toEqual([false, false]);
  isHostInspected = true;
  expect(press('KeyI')).toEqual([false, false]);
  expect(press('F12')).toEqual([true, true]);
  expect(press('F12', { isRepeat: true })).toEqual([true, true]);
  expect(press('F12', { kind: 'up' })).toEqual([true, true]);
  expect(press('KeyI', { ctrlKey: true, shiftKey: true })).toEqual([true, false]);
});

it('records the sites that crash or hang, but not what their addresses contain', () => {
  const opened = new Emitter<Guest>();
  const [crashed, unresponsive] = [new Emitter(), new Emitter()];
  const records: unknown[][] = [];
  const record = (...entry: unknown[]): void => void records.push(entry);
  initGuestWebviewCrashObservability({ onOpened: opened.on }, { error: record, warn: record });
  const address = 'https://user:word@site.test/reset?token=secret';
  const guest = { id: 4, address, onCrashed: crashed.on, onUnresponsive: unresponsive.on };
  opened.emit(guest as unknown as Guest);
  unresponsive.emit();
  crashed.emit();
  const facts = { webContentsId: 4, url: 'https://site.test' };
  expect(records).toEqual([
    ['[GUEST]', 'guest unresponsive', facts],
    ['[GUEST]', 'guest render process gone', facts],
  ]);
});
