import { expect, it } from 'vitest';
import type { Bounds, Screen, ShellWindow, WindowState } from '#platform/shell/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { WindowGeometry } from './window-geometry.ts';

const screenOf = (x: number, width: number): Screen => {
  const bounds = { x, y: 0, width, height: 1080 };
  return { bounds, workArea: { ...bounds, y: 30, height: 1050 }, scale: 1, isPrimary: x === 0 };
};

function createWindow(bounds: Bounds, state: WindowState = 'normal') {
  const changed = new Emitter();
  const window = {
    bounds,
    state,
    isClosed: false,
    getBounds: async () => window.bounds,
    setBounds: async (next: Bounds) => void (window.bounds = next),
    getState: async () => window.state,
    setState: async (next: WindowState) => void (window.state = next),
    onBoundsChanged: changed.on,
    onClosed: new Emitter().on,
  };
  return Object.assign(window as typeof window & ShellWindow, { changed });
}

const createGeometry = (screens: Screen[], platform: NodeJS.Platform = 'linux') =>
  new WindowGeometry({ screens: () => ({ all: async () => screens }), platform, log });

it.each([
  ['around its centre', { x: 500, y: 40, width: 800, height: 600 }, 100.5, [450, 101 + 800]],
  ['inside its screen', { x: 1100, y: 40, width: 800, height: 600 }, 300, [820, 1100]],
  ['as far as there is room', { x: 100, y: 40, width: 800, height: 600 }, 5000, [0, 1920]],
  ['not at all for a bad amount', { x: 1, y: 40, width: 8, height: 6 }, Number.NaN, [1, 8]],
])('widens a window %s', async (_how, bounds, amount, [x, width]) => {
  const window = createWindow(bounds);
  await createGeometry([screenOf(0, 1920)]).expandWindowBy(window, amount);
  expect(window.bounds).toEqual({ ...bounds, x, width });
  const maximized = createWindow(bounds, 'maximized');
  await createGeometry([screenOf(0, 1920)]).expandWindowBy(maximized, 10);
  expect(maximized.bounds).toBe(bounds);
});

it('puts two windows side by side on the screen of the first', async () => {
  const popWindow = createWindow({ x: 2000, y: 90, width: 700, height: 500 }, 'fullscreen');
  const opener = createWindow({ x: 10, y: 90, width: 900, height: 500 });
  const geometry = createGeometry([screenOf(0, 1920), screenOf(1920, 1921)]);
  await geometry.tilePopWindowBesideOpener(popWindow, opener);
  expect([popWindow.bounds, opener.bounds, popWindow.state]).toEqual([
    { x: 1920, y: 30, width: 956, height: 1050 },
    { x: 2884, y: 30, width: 957, height: 1050 },
    'normal',
  ]);
});

it('waits on macOS until the window has left full screen', async () => {
  const bounds = { x: 0, y: 0, width: 9, height: 9 };
  const window = createWindow(bounds, 'fullscreen');
  await createGeometry([]).leaveFullscreenBeforeEnteringLoginMode(window);
  expect(window.state).toBe('fullscreen');
  window.setState = async () => {
    window.changed.emit();
    window.state = 'normal';
    window.changed.emit();
  };
  await createGeometry([], 'darwin').leaveFullscreenBeforeEnteringLoginMode(window);
  expect([window.state, window.changed.hasListeners]).toEqual(['normal', false]);
});
