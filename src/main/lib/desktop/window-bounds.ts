import * as z from 'zod';
import type { Bounds, Screens, ShellWindow, WindowOptions } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const WINDOW_BOUNDS_SETTING_KEY = 'mainWindowBounds';
/** How much of a window must lie on a screen, so that it can be found and dragged. */
const visibleMargin = 50;
const topTolerance = 10;

const savedBoundsSchema = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().positive(),
  height: z.number().positive(),
  /** The rectangle is that of the normal state all the same. */
  isMaximized: z.boolean(),
});

type SavedBounds = z.infer<typeof savedBoundsSchema>;

interface Deps {
  settings: { getSetting(key: string): unknown; setSetting(key: string, value: unknown): void };
  screens: () => Pick<Screens, 'all'>;
  log: CategoryLogger;
}

/** Opens the main window where its owner left it. */
export class WindowBoundsMemory {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Nothing when no bounds are saved or the window would open out of sight. */
  async getRestoredBounds(): Promise<Pick<WindowOptions, 'bounds' | 'state'> | undefined> {
    const { settings, screens, log } = this.#deps;
    try {
      const saved = savedBoundsSchema.safeParse(
        settings.getSetting(WINDOW_BOUNDS_SETTING_KEY),
      ).data;
      if (!saved) return undefined;
      const areas = (await screens().all()).map((screen) => screen.workArea);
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

  /** Saves the bounds after each change as long as the window is open. */
  follow(window: ShellWindow): void {
    window.onBoundsChanged(() => void this.#saveWindowBounds(window));
  }

  async #saveWindowBounds(window: ShellWindow): Promise<void> {
    const { settings, log } = this.#deps;
    try {
      const isMaximized = (await window.getState()) === 'maximized';
      const bounds: SavedBounds = { ...(await window.getBounds()), isMaximized };
      settings.setSetting(WINDOW_BOUNDS_SETTING_KEY, bounds);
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
