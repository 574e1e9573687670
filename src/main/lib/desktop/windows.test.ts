import { setImmediate } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import type { ShellWindow, WindowOptions, WindowState } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { registerPrivilegedSchemes } from './privileged-schemes.ts';
import { WindowBoundsMemory } from './window-bounds.ts';
import { WindowManager } from './window-manager.ts';

it.each([
  ['workspace', [0, 1, 2]],
  ['preview', [0, 0, 0]],
] as const)(
  'aborts the tasks of a %s window, except for one reload after a crash',
  async (role, counts) => {
    const [crashed, navigated, closed] = [new Emitter(), new Emitter(), new Emitter()];
    const page = { id: 9, address: '/', onCrashed: crashed.on, onNavigated: navigated.on };
    const window = { id: 1, role, page, onClosed: closed.on } as unknown as ShellWindow;
    const dialog = { role: 'dialog', page: { id: 8 } } as ShellWindow;
    const open = async (_options: WindowOptions) => window;
    const manager = new WindowManager({
      windows: () => ({ all: () => [dialog, window], open, focused: () => undefined }),
      bounds: {
        getRestoredBounds: async () => undefined,
        fitToScreen: async (size) => size,
        follow() {},
      },
      log,
    });
    const abort = vi.fn<(pageId: number) => Promise<void>>().mockRejectedValue(new Error('no'));
    manager.attachedTasks = { abortAttachedTasksForWindow: abort };
    await manager.createWindow({ role, address: '/' });
    expect([manager.getMainWindow(), manager.findByWebContentsId(9)]).toEqual([window, window]);
    crashed.emit();
    const seen = [navigated, navigated, closed].map((event) => {
      event.emit();
      return abort.mock.calls.length;
    });
    expect(seen).toEqual(counts);
  },
);

it('saves the normal rectangle, but not the sign-in size or the maximised one', async () => {
  let saved:
    | { x: number; y: number; width: number; height: number; isMaximized: boolean }
    | undefined;
  const changed = new Emitter();
  const window = { onBoundsChanged: changed.on } as ShellWindow;
  new WindowBoundsMemory({
    settings: { read: () => saved, write: (bounds) => (saved = bounds) },
    screens: () => ({ all: async () => [] }),
    loginWindowSize: () => ({ width: 400, height: 600 }),
    log,
  }).follow(window);
  const resize = async (width: number, state: WindowState) => {
    window.getBounds = async () => ({ x: 0, y: 0, width, height: 600 });
    window.getState = async () => state;
    changed.emit();
    await setImmediate();
    return saved;
  };
  expect(await resize(400, 'normal')).toBeUndefined();
  expect(await resize(800, 'normal')).toMatchObject({ width: 800, isMaximized: false });
  expect(await resize(2000, 'maximized')).toMatchObject({ width: 800, isMaximized: true });
});

it.each([
  ['Shop', {}, 'must match'],
  ['local-file', {}, 'conflicts with a built-in or browser scheme'],
  ['https', {}, 'conflicts with a built-in or browser scheme'],
  ['first', {}, 'is declared more than once'],
  ['shop', { root: 'yes' }, 'declares unsupported privilege "root"'],
  ['shop', { secure: 'yes' }, 'privilege "secure" must be a boolean'],
])('refuses the profile scheme %s with %j', (scheme, privileges, problem) => {
  const declare = vi.fn<() => void>();
  const schemes = [
    { scheme: 'first', privileges: { secure: true } },
    { scheme, privileges: privileges as never },
  ];
  expect(() => registerPrivilegedSchemes({ declare }, schemes)).toThrow(
    `Profile privileged scheme "${scheme}" ${problem}`,
  );
  expect(declare).not.toHaveBeenCalled();
});
