import { describe, expect, it, vi } from 'vitest';
import type { Sender, ShellWindow } from '#platform/shell/api.ts';
import { silentLogger } from '#shared/logger.ts';
import { PageMessages } from './deep-links/page-messages.ts';
import { WindowBoundsMemory, windowBoundsSetting } from './window-bounds.ts';

const log = silentLogger;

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
  // A late message from the first document must not affect the second.
  messages.markNotReady(first);
  messages.sendDeeplinkMessage(window, message('4'));
  expect(sent()).toEqual(['1', '2', '3', '4']);
  messages.markNotReady(second);
  messages.sendDeeplinkMessage(window, message('5'));
  expect(sent()).toHaveLength(4);
});

describe('the main window', () => {
  const screens = [
    { x: 0, y: 30, width: 1000, height: 770 },
    { x: 1000, y: 0, width: 1000, height: 800 },
  ];

  function restore(saved: unknown) {
    return new WindowBoundsMemory({
      settings: { read: () => windowBoundsSetting.schema.safeParse(saved).data, write() {} },
      screens: () => ({
        all: async () =>
          screens.map((workArea) => ({ bounds: workArea, workArea, scale: 1, isPrimary: false })),
      }),
      loginWindowSize: () => ({ width: 1, height: 1 }),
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
