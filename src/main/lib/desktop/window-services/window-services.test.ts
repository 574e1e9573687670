import { expect, it, onTestFinished, vi } from 'vitest';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { FileSelectionMessage } from '#shared/desktop-api/window-services.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { Guest, GuestKey } from '#platform/shell/guests/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { PageMessages } from '../deep-links/page-messages.ts';
import { createAgentConversationNavigationPort } from './conversation-navigation.ts';
import { type FileSelectionPort, FileSelectionWindowService } from './file-selection.ts';
import { installWebviewDevToolsShortcuts } from './guest-dev-tools.ts';
import { initGuestWebviewCrashObservability } from './guest-observation.ts';
import { bindIdentityWindow } from './identity-window.ts';
import { DesktopPerformanceMonitor, readDestination } from './performance.ts';

const request = { chatId: 'chat', payload: 'c2VsZWN0aW9u' };
const target = { destinationIncarnation: 'load-1', targetLease: 'composer-1' };

/** Prepares a transfer whose destination offers its composer. */
async function prepareSelection() {
  const messages: FileSelectionMessage[] = [];
  const isCurrent = { source: true };
  const source: FileSelectionPort = { id: 's', isCurrent: () => isCurrent.source, post() {} };
  const destination: FileSelectionPort = {
    id: 'd',
    isCurrent: () => true,
    post: (message) => messages.push(message),
  };
  const service = new FileSelectionWindowService({ findDestination: () => destination });
  const prepared = service.prepare(source, request);
  const { ticketId } = messages[0]!;
  service.respond(destination, { type: 'target', ticketId, target });
  expect(await prepared).toEqual({ ...request, status: 'ready', ticketId });
  const claim = (changes = {}) => service.claim(destination, { ticketId, ...target, ...changes });
  return { service, source, destination, ticketId, claim, messages, isCurrent };
}

it('hands a selection over once, to the composer that offered itself', async () => {
  const { service, source, destination, ticketId, claim } = await prepareSelection();
  expect(claim()).toEqual({ status: 'rejected', reason: 'stale' });
  const again = await prepareSelection();
  const outcome = again.service.commit(again.source, { ticketId: again.ticketId });
  expect(again.claim({ targetLease: 'composer-2' })).toMatchObject({ status: 'rejected' });
  expect(again.claim()).toEqual({ status: 'claimed' });
  again.service.respond(again.destination, {
    type: 'receipt',
    ticketId: again.ticketId,
    isAccepted: true,
  });
  expect(await outcome).toEqual({ ...request, status: 'accepted' });
  // The first transfer ended with the claim that came before its commit.
  expect(await service.commit(source, { ticketId })).toBeUndefined();
  service.respond(destination, { type: 'receipt', ticketId, isAccepted: true });
});

it('tells the source how an interrupted transfer ended', async () => {
  const left = await prepareSelection();
  const cancelled = left.service.commit(left.source, { ticketId: left.ticketId });
  left.service.invalidateTargets(left.destination);
  expect(await cancelled).toMatchObject({ status: 'rejected', reason: 'stale' });
  expect(left.messages.at(-1)).toEqual({ type: 'cancel', ticketId: left.ticketId });

  const admitted = await prepareSelection();
  const unconfirmed = admitted.service.commit(admitted.source, { ticketId: admitted.ticketId });
  admitted.claim();
  admitted.service.invalidateTargets(admitted.destination);
  expect(await unconfirmed).toMatchObject({ status: 'unconfirmed' });

  const gone = await prepareSelection();
  const rejected = gone.service.commit(gone.source, { ticketId: gone.ticketId });
  gone.isCurrent.source = false;
  expect(gone.claim()).toMatchObject({ status: 'rejected' });
  expect(await rejected).toMatchObject({ status: 'rejected', reason: 'stale' });
});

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
