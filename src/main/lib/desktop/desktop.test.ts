import { describe, expect, it, vi } from 'vitest';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { DeepLinks } from './deep-links/deep-links.ts';
import { PageMessages } from './deep-links/page-messages.ts';
import { QuitConfirmation } from './quit-confirmation.ts';
import { WindowBoundsMemory } from './window-bounds.ts';

const log = silentLogger;

describe('a deep link', () => {
  async function open(link: string): Promise<unknown[]> {
    const sent: unknown[] = [];
    const windows = { showMainWindow: async () => ({}) as ShellWindow };
    const messages = {
      sendDeeplinkMessage: (_window: unknown, message: unknown) => void sent.push(message),
    };
    await new DeepLinks({ windows, messages, log }).openFirst(['node', 'index.js', link, 'x']);
    return sent;
  }

  const navigate = (event: unknown) => [{ channel: 'devizovev-connector:navigate', event }];
  const connectorBrowser = (enable: boolean) => [
    { channel: 'deeplink:connector-browser', event: { enable } },
  ];

  it.each([
    ['settings', navigate({ settingsTab: 'preferences' })],
    ['settings/keyboard/x', navigate({ settingsTab: 'keyboard' })],
    ['settings/models', navigate({ settingsTab: 'models' })],
    ['settings/constructor', []],
    ['embedded-app/my-app-2/', navigate({ mainView: 'embedded-app', embeddedAppId: 'my-app-2' })],
    ['embedded-app/My-app', []],
    ['embedded-app/a--b', []],
    ['embedded-app/a%2Fb', []],
    ['connectors', navigate({ mainView: 'connectors' })],
    ['feedback', navigate({ feedback: true })],
    ['connector-browser?enable=true', connectorBrowser(true)],
    ['connector-browser?enable=TRUE', connectorBrowser(false)],
    [
      'notification-click?chatId=a&x=b',
      [{ channel: 'notification:clicked', event: { chatId: 'a' } }],
    ],
    ['toString', []],
    ['', []],
  ])('to "%s" says %j', async (address, expected) => {
    expect(await open(`nuvikwork://${address}`)).toEqual(expected);
  });

  it('of another scheme is nothing to us', async () => {
    expect(await open('https://settings')).toEqual([]);
  });
});

it('keeps messages until the page listens, also after a reload', () => {
  const send = vi.fn<(channel: string, event: { settingsTab: string }) => void>();
  const window = { page: { send } } as unknown as ShellWindow;
  const document = (isCurrent = true) => ({ window, isCurrent }) as Sender;
  const message = (settingsTab: string) =>
    ({ channel: 'devizovev-connector:navigate', event: { settingsTab } }) as const;
  const sent = () => send.mock.calls.map(([, event]) => event.settingsTab);

  const messages = new PageMessages();
  messages.sendDeeplinkMessage(window, message('1'));
  expect(sent()).toEqual([]);
  const first = { ...document() };
  messages.markReady(first);
  messages.sendDeeplinkMessage(window, message('2'));
  expect(sent()).toEqual(['1', '2']);

  Object.assign(first, { isCurrent: false });
  messages.sendDeeplinkMessage(window, message('3'));
  const second = document();
  messages.markReady(second);
  // What the first document says of itself comes late and means nothing now.
  messages.markNotReady(first);
  messages.sendDeeplinkMessage(window, message('4'));
  expect(sent()).toEqual(['1', '2', '3', '4']);
  messages.markNotReady(second);
  messages.sendDeeplinkMessage(window, message('5'));
  expect(sent()).toHaveLength(4);
});

it('asks before the last window closes while tasks are running', async () => {
  const closingHandlers: (() => boolean | Promise<boolean>)[] = [];
  const onClosing = (handler: () => boolean | Promise<boolean>) => closingHandlers.push(handler);
  const windows = [{ onClosing }] as unknown as ShellWindow[];
  const message = vi.fn<() => Promise<number>>();
  let running = 0;
  new QuitConfirmation({
    windows: { all: () => windows, onOpened: () => () => {} },
    dialogs: { message },
    countRunningTasks: async () => running,
    log,
  }).watch();
  const mayClose = (): unknown => closingHandlers[0]!();
  expect(await mayClose()).toBe(true);
  running = 1;
  message.mockResolvedValueOnce(0).mockResolvedValueOnce(1).mockRejectedValueOnce('PAGE_GONE');
  expect([await mayClose(), await mayClose(), await mayClose()]).toEqual([false, true, true]);
  windows.push(windows[0]!);
  expect(await mayClose()).toBe(true);
  expect(message).toHaveBeenCalledTimes(3);
});

describe('the main window', () => {
  const screens = [
    { x: 0, y: 30, width: 1000, height: 770 },
    { x: 1000, y: 0, width: 1000, height: 800 },
  ];

  function restore(saved: unknown) {
    return new WindowBoundsMemory({
      settings: { getSetting: () => saved, setSetting() {} },
      screens: () => ({
        all: async () =>
          screens.map((workArea) => ({ bounds: workArea, workArea, scale: 1, isPrimary: false })),
      }),
      log,
    }).getRestoredBounds();
  }

  const size = { width: 800, height: 600, isMaximized: false };
  it.each([
    ['on the second screen', { ...size, x: 1900, y: 10 }, true],
    ['all but outside on the right', { ...size, x: 1950, y: 10 }, false],
    ['all but outside on the left', { ...size, x: -750, y: 30 }, false],
    ['with its title bar above the screen', { ...size, x: 100, y: 19 }, false],
    ['just below the upper edge', { ...size, x: 100, y: 20 }, true],
    ['without a size', { x: 1, y: 40, width: 0, height: 600, isMaximized: false }, false],
    ['never saved', undefined, false],
  ])('that was %s', async (_where, saved, isRestored) => {
    const { isMaximized: _, ...bounds } = { isMaximized: false, ...saved };
    expect(await restore(saved)).toEqual(isRestored ? { bounds, state: 'normal' } : undefined);
  });
});
