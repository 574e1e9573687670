import type { Bounds, Screens, ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { findMatchingScreen, moveInside } from './screen-areas.ts';

type MovableWindow = Pick<
  ShellWindow,
  'id' | 'isClosed' | 'getBounds' | 'setBounds' | 'getState' | 'setState'
>;

type LoginWindow = MovableWindow & Pick<ShellWindow, 'onBoundsChanged' | 'onClosed'>;

/** The space between two windows that are placed side by side. */
const tileGap = 8;

interface Deps {
  screens: () => Pick<Screens, 'all'>;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/** Resizes and arranges windows on the screen that they are on. */
export class WindowGeometry {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Widens a window around its centre, as far as its screen has room. */
  async expandWindowBy(window: MovableWindow | undefined, amount: number): Promise<void> {
    if (!window || window.isClosed || !Number.isFinite(amount) || amount <= 0) return;
    const state = await window.getState();
    if (state === 'maximized' || state === 'fullscreen') return;
    const bounds = await window.getBounds();
    const area = await this.#findWorkArea(bounds);
    if (!area) return;
    const width = Math.max(bounds.width, Math.min(Math.ceil(bounds.width + amount), area.width));
    if (width <= bounds.width) return;
    const x = Math.round(bounds.x + bounds.width / 2 - width / 2);
    await window.setBounds(moveInside({ ...bounds, x, width }, area));
  }

  /** Puts a window on the left half of its screen, and the one that opened it on the right half. */
  async tilePopWindowBesideOpener(
    popWindow: MovableWindow | undefined,
    openerWindow: MovableWindow,
  ): Promise<void> {
    if (!popWindow || popWindow.isClosed || openerWindow.isClosed) return;
    const area = await this.#findWorkArea(await popWindow.getBounds());
    if (!area) return;
    const { x, y, height } = area;
    const left = Math.floor((area.width - tileGap) / 2);
    const right = area.width - tileGap - left;
    if ((await popWindow.getState()) !== 'normal') await popWindow.setState('normal');
    await popWindow.setBounds({ x, y, width: left, height });
    await openerWindow.setBounds({ x: x + left + tileGap, y, width: right, height });
  }

  /** Resolves when a full-screen window on macOS has left full screen, or has closed. */
  async leaveFullscreenBeforeEnteringLoginMode(window: LoginWindow): Promise<void> {
    const { platform, log } = this.#deps;
    if (platform !== 'darwin' || (await window.getState()) !== 'fullscreen') return;
    log.info('Exiting fullscreen before entering login mode', { id: window.id });
    const stops: Dispose[] = [];
    const left = new Promise<void>((resolve) => {
      const check = async (): Promise<void> => {
        if ((await window.getState()) !== 'fullscreen') resolve();
      };
      stops.push(
        window.onClosed(resolve),
        window.onBoundsChanged(() => void check()),
      );
    });
    try {
      await window.setState('normal');
      await left;
    } finally {
      disposeAll(stops);
    }
  }

  async #findWorkArea(bounds: Bounds): Promise<Bounds | undefined> {
    return findMatchingScreen(await this.#deps.screens().all(), bounds)?.workArea;
  }
}
