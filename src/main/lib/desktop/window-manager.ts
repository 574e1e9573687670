import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow, Windows } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getShell } from './shell.ts';
import { WindowBoundsMemory } from './window-bounds.ts';

const mainRole = 'workspace';
const defaultSize = { width: 1280, height: 820 };

interface Deps {
  windows: () => Pick<Windows, 'all' | 'open'>;
  bounds: Pick<WindowBoundsMemory, 'getRestoredBounds' | 'follow'>;
  log: CategoryLogger;
}

/** Knows which window is the main one and brings it up. */
export class WindowManager {
  readonly #deps: Deps;
  readonly #opening = new SingleFlight<typeof mainRole, ShellWindow>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getMainWindow(): ShellWindow | undefined {
    return this.#deps
      .windows()
      .all()
      .find((window) => window.role === mainRole);
  }

  /** Names what a window keeps for itself, such as its drafts. The same after a restart. */
  getStorageId(window: ShellWindow): string {
    return window.role === mainRole ? 'main' : window.role;
  }

  /** The main window, in front of all others; opened if there is none. */
  async showMainWindow(): Promise<ShellWindow> {
    const open = this.getMainWindow();
    if (!open) return this.#opening.run(mainRole, () => this.#createMainWindow());
    await open.focus();
    return open;
  }

  async #createMainWindow(): Promise<ShellWindow> {
    const { windows, bounds, log } = this.#deps;
    const window = await windows().open({
      role: mainRole,
      address: '/index.html',
      bounds: defaultSize,
      ...(await bounds.getRestoredBounds()),
    });
    bounds.follow(window);
    const about = { windowId: window.id };
    window.page.onCrashed(() => log.error('The page has crashed', about));
    window.onClosed(() => log.info('Window closed', about));
    return window;
  }
}

const log = createCategoryLogger('MainWindow');

export const windowManager = new WindowManager({
  windows: () => getShell().windows,
  bounds: new WindowBoundsMemory({
    settings: { getSetting, setSetting },
    screens: () => getShell().screens,
    log,
  }),
  log,
});
