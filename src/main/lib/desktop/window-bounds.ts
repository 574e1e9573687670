import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import type { Bounds, Screens, ShellWindow, WindowOptions } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const WINDOW_BOUNDS_SETTING_KEY = 'mainWindowBounds';
/** This many pixels of a window must be on a screen, so that the user can find and drag it. */
const visibleMargin = 50;
const topTolerance = 10;
const titleBarHeight = 40;

const savedBoundsSchema = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
  /** The rectangle describes the normal state even if this is true. */
  isMaximized: z.boolean(),
});

type SavedBounds = z.infer<typeof savedBoundsSchema>;

export const windowBoundsSetting = defineSetting({
  key: WINDOW_BOUNDS_SETTING_KEY,
  schema: savedBoundsSchema.optional(),
  default: undefined,
  scope: 'device',
});

type Size = Pick<Bounds, 'width' | 'height'>;

/** Returns the size of the main window while it shows only the sign-in form. */
export function resolveLoginWindowSize(isCustomerProfile: boolean): Size {
  return isCustomerProfile ? { width: 960, height: 680 } : { width: 480, height: 680 };
}

interface Deps {
  settings: { read(): SavedBounds | undefined; write(bounds: SavedBounds): void };
  screens: () => Pick<Screens, 'all'>;
  loginWindowSize: () => Size;
  log: CategoryLogger;
}

/** Saves and restores the position and size of the main window. */
export class WindowBoundsMemory {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the saved bounds, or undefined if there are none or the window would open off screen. */
  async getRestoredBounds(): Promise<Pick<WindowOptions, 'bounds' | 'state'> | undefined> {
    const { settings, log } = this.#deps;
    try {
      const saved = settings.read();
      if (!saved) return undefined;
      const areas = await this.#readWorkAreas();
      if (!areas) return undefined;
      if (areas.some((area) => isWithinReach(saved, area))) {
        const { isMaximized, ...bounds } = saved;
        return { bounds, state: isMaximized ? 'maximized' : 'normal' };
      }
      log.info('Saved window bounds outside visible displays, using defaults');
    } catch (error) {
      log.warn('Failed to restore window bounds', { error: errorMessage(error) });
    }
    return undefined;
  }

  /** Returns the size, or as much of it as fits on the primary screen together with a title bar. */
  async fitToScreen({ width, height }: Size): Promise<Size> {
    const screens = await this.#deps.screens().all();
    const area = screens.find(({ isPrimary }) => isPrimary)?.workArea;
    if (!area) return { width, height };
    return {
      width: Math.min(width, area.width),
      height: Math.min(height, area.height - titleBarHeight),
    };
  }

  /** Saves the bounds after each change as long as the window is open. */
  follow(window: ShellWindow): void {
    window.onBoundsChanged(() => void this.#saveWindowBounds(window));
  }

  async #readWorkAreas(): Promise<Bounds[] | undefined> {
    const { screens, log } = this.#deps;
    try {
      return (await screens().all()).map((screen) => screen.workArea);
    } catch (error) {
      log.warn('getRestoredBounds: screen.getAllDisplays() failed', { error: errorMessage(error) });
      return undefined;
    }
  }

  async #saveWindowBounds(window: ShellWindow): Promise<void> {
    const { settings, loginWindowSize, log } = this.#deps;
    if (window.isClosed) return;
    try {
      const state = await window.getState();
      const bounds = await window.getBounds();
      const { width, height } = loginWindowSize();
      const hasLoginSize = bounds.width === width && bounds.height === height;
      if (state === 'normal' && hasLoginSize) return;
      const rectangle = state === 'normal' ? bounds : (settings.read() ?? bounds);
      settings.write({ ...rectangle, isMaximized: state === 'maximized' });
    } catch (error) {
      log.warn('Failed to save window bounds', { error: errorMessage(error) });
    }
  }
}

function isWithinReach(window: Bounds, area: Bounds): boolean {
  return (
    window.x < area.x + area.width - visibleMargin &&
    window.x + window.width > area.x + visibleMargin &&
    window.y >= area.y - topTolerance &&
    window.y < area.y + area.height - visibleMargin
  );
}
