import { beforeEach, expect, it, vi } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import type { Sender, ShellWindow, TrayContent, TrayMenuEntry } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { authorizeDesktopChat, captureDesktopIdentityScope } from '../desktop-identity.ts';
import { readDesktopChats, readDesktopRecentChats } from './recent-chats.ts';
import { TrayService } from './tray-service.ts';

const scope = testIdentityScope();

beforeEach(() => void openTestDatabase());

function prepare({ platform = 'linux', isIdentityMode = true, hasWindow = true } = {}) {
  const sent: unknown[] = [];
  const window = {
    isClosed: false,
    page: { id: 1, send: (...message: unknown[]) => void sent.push(message) },
    onClosed: () => () => {},
  } as unknown as ShellWindow;
  const identityChanged = new Emitter();
  const metadataChanged = new Emitter();
  const menus: (readonly TrayMenuEntry[])[] = [];
  let open = hasWindow ? window : undefined;
  const createMainWindow = vi.fn<() => Promise<ShellWindow>>(async () => (open = window));
  const bringToFront = vi.fn<() => void>();
  const service = new TrayService({
    tray: {
      create: async () => ({
        update({ menu }: Partial<TrayContent>) {
          if (menu) menus.push(menu);
        },
        onClicked: () => () => {},
        close: async () => {},
      }),
    },
    readIcon: async () => new Uint8Array(),
    getTitle: () => 'NuvikWork',
    t: createTranslator('en'),
    platform,
    identity: {
      isIdentityMode,
      areDesktopNotificationsEnabled: true,
      authorizeDesktopChat,
      captureDesktopIdentityScope,
      onStatusChanged: identityChanged.on,
    },
    chats: { readRecent: readDesktopRecentChats, readByIds: readDesktopChats },
    metadata: {
      list: () => [{ token: 'phone', name: 'On the phone' }],
      has: (token) => token === 'phone',
      subscribe: metadataChanged.on,
    },
    marks: { init() {}, clearUnseenTasks() {}, dispose() {}, onTrayClick() {} },
    bringToFront,
    requestAppQuit: async () => {},
    log: silentLogger,
  });
  const start = () => {
    service.init({ getMainWorkspaceWindow: () => open, createMainWindow });
    return service.createTray();
  };
  const becomeReady = () =>
    service.releaseNavigation({ window, page: window.page, isCurrent: true } as Sender, scope);
  return {
    service,
    start,
    sent,
    menus,
    createMainWindow,
    bringToFront,
    becomeReady,
    identityChanged,
    metadataChanged,
  };
}

const labels = (menu: readonly TrayMenuEntry[] = []): string[] =>
  menu.map((entry) => ('label' in entry ? entry.label : '-'));

it('lists waiting and recent tasks, each once, and names a run after its schedule', async () => {
  installTestIdentity();
  const [plain, run, earlierRun] = ['Taxes', '', ''].map(
    (name) => createTestConversation({ name }).chatId,
  ) as [string, string, string];
  for (const [runAt, name] of ['Old news', 'Daily news'].entries()) {
    const task = { id: name, name, identityKey: scope.identityKey, schedule: '', payload: '' };
    getDatabase().insert(scheduledTasks).values(task).run();
    const log = { taskId: name, chatId: run, runAt, status: 'ok' } as const;
    const earlier = { ...log, chatId: earlierRun, runAt: runAt - 5 };
    getDatabase().insert(taskRunLogs).values([earlier, log]).run();
  }
  const recent = readDesktopRecentChats(scope).map(({ name }) => name);
  expect(recent).toHaveLength(2);
  expect(recent).toEqual(expect.arrayContaining(['Daily news', 'Taxes']));

  const { service, start, menus } = prepare();
  await start();
  service.updatePendingChats([plain]);
  const menu = labels(menus.at(-1));
  expect(menu.slice(0, 5)).toEqual(['Open window', 'New task', '-', 'Waiting for you', 'Taxes']);
  expect(menu.filter((label) => label === 'Taxes')).toHaveLength(1);
  expect(menu).toEqual(expect.arrayContaining(['Daily news', 'On the phone', 'Quit']));
});

it('has one separator without tasks, and on HarmonyOS no way to quit', () => {
  expect(labels(prepare().service.buildBaseTrayMenu())).toEqual([
    'Open window',
    'New task',
    '-',
    'Quit',
  ]);
  expect(labels(prepare({ platform: 'openharmony' }).service.buildBaseTrayMenu())).not.toContain(
    'Quit',
  );
});

it('opens a task once the page listens, and never for another identity', async () => {
  const signOut = installTestIdentity();
  const { chatId } = createTestConversation();
  const { service, start, sent, becomeReady, createMainWindow } = prepare({ hasWindow: false });
  await start();
  expect(await service.openIdentityChat({ chatId })).toBe(true);
  expect(createMainWindow).toHaveBeenCalledOnce();
  expect(sent).toEqual([]);
  becomeReady();
  expect(sent).toEqual([['tray:open-chat', { chatId, identityScope: scope }]]);

  signOut();
  installTestIdentity('stranger');
  expect(await service.openIdentityChat({ chatId })).toBe(false);
  expect(sent).toHaveLength(1);
});

it('leads to the sign-in when the sign-in has expired since the menu was built', async () => {
  const expire = installTestIdentity();
  createTestConversation({ name: 'Taxes' });
  const { start, menus, sent, bringToFront } = prepare();
  await start();
  expire();
  const entry = menus.at(-1)?.find((each) => 'label' in each && each.label === 'Taxes');
  if (entry && 'onClick' in entry) entry.onClick?.();
  await vi.waitFor(() => expect(bringToFront).toHaveBeenCalled());
  expect(sent).toEqual([]);
});

it('drops what a page was to open when the identity changes, and waits for the new one', async () => {
  const signOut = installTestIdentity();
  const { chatId } = createTestConversation();
  const { service, start, sent, becomeReady, identityChanged } = prepare();
  await start();
  await service.openIdentityChat({ chatId });
  signOut();
  identityChanged.emit();
  installTestIdentity();
  becomeReady();
  expect(sent).toEqual([]);

  identityChanged.emit();
  await service.openIdentityChat({ chatId });
  expect(sent).toEqual([]);
  becomeReady();
  expect(sent).toHaveLength(1);
});

it('starts a new task, and without identities only opens a missing window', async () => {
  const choose = (entries: readonly TrayMenuEntry[]): void => {
    const entry = entries[1];
    if (entry && 'onClick' in entry) entry.onClick?.();
  };
  installTestIdentity();
  const isolated = prepare();
  await isolated.start();
  isolated.becomeReady();
  choose(isolated.service.buildBaseTrayMenu());
  await vi.waitFor(() =>
    expect(isolated.sent).toEqual([
      ['host:command', { id: 'chat.new', source: 'tray', identityScope: scope }],
    ]),
  );

  const shared = prepare({ isIdentityMode: false, hasWindow: false });
  await shared.start();
  choose(shared.service.buildBaseTrayMenu());
  await vi.waitFor(() => expect(shared.bringToFront).toHaveBeenCalled());
  expect(shared.sent).toEqual([]);
});

it('builds the menu once for several changes of the other devices', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  installTestIdentity();
  const { start, menus, metadataChanged } = prepare();
  await start();
  menus.length = 0;
  for (let change = 0; change < 5; change++) metadataChanged.emit();
  vi.advanceTimersByTime(250);
  vi.useRealTimers();
  expect(menus.filter((menu) => labels(menu).includes('On the phone'))).toHaveLength(1);
});
