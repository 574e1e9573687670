import { expect, it, onTestFinished, vi } from 'vitest';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { DesktopApiIpc } from '#main/lib/desktop/ipc/desktop-api-ipc.ts';
import type { Ipc, Sender, ShellWindow } from '#platform/shell/api.ts';
import type { MainWindowRoute } from '#shared/desktop-api/window-requests.ts';
import { errorCode } from '#shared/errors.ts';
import { OFF_POLICY } from '#shared/identity-phase.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { registerWindowHoverRegionHandlers } from './hover-regions.ts';
import { prepareIdentityWindowNavigation } from './identity-navigation.ts';
import { registerWindowHandlers } from './window-handlers.ts';

/** Creates the IPC of trusted pages. `call` acts as such a page. */
function createIpc() {
  const handlers = new Map<string, Parameters<Ipc['handle']>[1]>();
  const register = (channel: string, handler: Parameters<Ipc['handle']>[1]) => {
    handlers.set(channel, handler);
    return () => {};
  };
  const shellIpc = { handle: register, on: register } as unknown as Ipc;
  const ipc = new DesktopApiIpc({ ipc: () => shellIpc, trust: { isTrusted: () => true } });
  const call = (from: Partial<Sender>, channel: string, ...args: unknown[]) =>
    handlers.get(channel)!(from as Sender, ...args);
  return { ipc, call };
}

function fillDatabase() {
  const database = openTestDatabase();
  for (const name of ['ann', 'bob']) {
    const { identityKey } = testIdentityScope(name);
    database
      .insert(chats)
      .values({ id: `${name}-chat`, identityKey })
      .run();
    database
      .insert(subChats)
      .values({ id: `${name}-talk`, chatId: `${name}-chat` })
      .run();
  }
}

it.each<[route: MainWindowRoute, failure: string | undefined]>([
  [{ view: 'chat', chatId: 'ann-chat', subChatId: 'ann-talk' }, undefined],
  [{ view: 'cron' }, undefined],
  [{ view: 'chat' }, 'IDENTITY_OWNER_MISMATCH'],
  [{ view: 'chat', chatId: 'bob-chat' }, 'IDENTITY_OWNER_MISMATCH'],
  [{ view: 'chat', chatId: 'ann-chat', subChatId: 'bob-talk' }, 'IDENTITY_OWNER_MISMATCH'],
  [{ view: 'cron', cronTaskId: 'gone' }, 'IDENTITY_OWNER_MISMATCH'],
  [{ view: 'new-chat', newChatLocalProjectId: 'gone' }, 'IDENTITY_OWNER_MISMATCH'],
  [{ view: 'secrets' }, 'LOCAL_IDENTITY_PHASE_RESTRICTED'],
])('checks the records that %j names', (route, code) => {
  fillDatabase();
  runWithTestIdentity(() => {
    const scope = testIdentityScope('ann');
    const prepare = (): unknown => {
      try {
        return prepareIdentityWindowNavigation(route, scope);
      } catch (error) {
        return errorCode(error);
      }
    };
    expect(prepare()).toEqual(code ?? { ...route, identityScope: scope });
    expect(prepareIdentityWindowNavigation(route, scope, OFF_POLICY)).toBe(route);
    expect(() => prepareIdentityWindowNavigation(route, testIdentityScope('bob'))).toThrow(
      'IDENTITY_SCOPE_STALE',
    );
  }, 'ann');
});

it('brings the main window forward and tells it where to go', async () => {
  fillDatabase();
  const { ipc, call } = createIpc();
  const main = { isClosed: false } as ShellWindow;
  const open: ShellWindow[] = [];
  const events: unknown[] = [];
  registerWindowHandlers({
    ipc,
    messages: { sendDeeplinkMessage: (_window, { event }, scope) => events.push([event, scope]) },
    getMainWorkspaceWindow: () => open[0],
    createMainWindow: async () => main,
    bringToFront: () => events.push('front'),
    markWindowMinimizeRequested() {},
    log,
  });
  await runWithTestIdentity(async () => {
    const identityScope = testIdentityScope('ann');
    const focus = (...args: unknown[]) => call({}, 'window:focus-main-window', ...args);
    expect(focus(undefined, undefined)).toBeUndefined();
    expect(events).toEqual([]);
    await call({}, 'window:open-main-with-chat', { chatId: 'ann-chat' }, undefined);
    const route = { view: 'chat', chatId: 'ann-chat', identityScope };
    expect(events.splice(0)).toEqual(['front', [route, identityScope]]);

    open.push(main);
    expect(focus({ view: 'cloud-task' }, undefined)).toBe(false);
    focus({ view: 'cloud-task', taskId: '1' }, undefined);
    expect(events).toMatchObject(['front', [{ view: 'cloud-task', taskId: '1' }, {}]]);
  }, 'ann');
});

it('tells a page when the pointer enters and leaves a region', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ipc, call } = createIpc();
  let pointer = { x: 0, y: 0 };
  registerWindowHoverRegionHandlers({ ipc, screens: { pointer: async () => pointer } });
  const changes: unknown[] = [];
  const page = {
    evaluate: async () => [100, 50],
    send: (_channel: string, change: unknown) => changes.push(change),
  };
  const from = { isCurrent: true, window: { isClosed: false, isVisible: true }, page };
  const send = (...args: unknown[]) => call(from as unknown as Sender, ...(args as [string]));
  const region = { left: 10, top: 10, width: 20, height: 20 };
  const subscribe = (changed: object) =>
    send('window-hover-region:subscribe', {
      subscriptionId: 'a',
      region: { ...region, ...changed },
    });
  expect(() => subscribe({ width: 0 })).toThrow('Too small');
  subscribe({ left: 500 });
  subscribe({});
  for (const x of [115, 116, 131, 115]) {
    pointer = { x, y: 65 };
    await vi.advanceTimersByTimeAsync(120);
  }
  send('window-hover-region:unsubscribe', 'a');
  pointer = { x: 0, y: 0 };
  await vi.advanceTimersByTimeAsync(500);
  expect(changes).toEqual([true, false, true].map((hovered) => ({ subscriptionId: 'a', hovered })));
});
