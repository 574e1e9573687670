import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { ShellWindow, WindowOptions, Windows } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { WindowActivation } from './activation/bring-to-front.ts';
import type { ClosePolicy } from './activation/close-policy.ts';
import { getShell } from './shell.ts';
import {
  resolveLoginWindowSize,
  WindowBoundsMemory,
  windowBoundsSetting,
} from './window-bounds.ts';
import { type AttachedTasks, watchWindowLifecycle } from './window-lifecycle.ts';

const windowRoles = [
  'workspace',
  'preview',
  'mcp-app-preview',
  'pop',
  'floating-surface',
  'lower-half',
] as const;

type WindowRole = (typeof windowRoles)[number];

const defaultSize = { width: 1280, height: 820 };

interface Deps {
  windows: () => Pick<Windows, 'all' | 'open' | 'focused'>;
  bounds: Pick<WindowBoundsMemory, 'getRestoredBounds' | 'fitToScreen' | 'follow'>;
  log: CategoryLogger;
}

/** Creates the application's windows and finds them by role. */
export class WindowManager {
  /** Set by the area that ties tasks to the page that started them. */
  attachedTasks: AttachedTasks | undefined;
  /** Set by the quit sequence's owner; only the log uses it. */
  isAppQuitting = (): boolean => false;
  /** Set by the quit sequence's owner. The tray tells it that the user can come back to a hidden window. */
  closePolicy: ClosePolicy | undefined;
  readonly #deps: Deps;
  readonly #opening = new SingleFlight<WindowRole, ShellWindow>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the open windows, oldest first, without those that the shell opens for its dialogs. */
  getAll(): ShellWindow[] {
    const windows = this.#deps.windows().all();
    return windows.filter((window) => this.getRole(window) !== undefined);
  }

  getRole(window: ShellWindow): WindowRole | undefined {
    return windowRoles.find((role) => role === window.role);
  }

  getMainWorkspaceWindow(): ShellWindow | undefined {
    return this.getAll().find((window) => window.role === 'workspace');
  }

  /** Returns the main workspace window, or the oldest window if that is closed. */
  getMainWindow(): ShellWindow | undefined {
    return this.getMainWorkspaceWindow() ?? this.getAll()[0];
  }

  findByWebContentsId(pageId: number): ShellWindow | undefined {
    return this.getAll().find((window) => window.page.id === pageId);
  }

  /** Returns the id under which a window stores its own state, such as drafts. It survives restarts. */
  getStorageId(window: ShellWindow): string {
    return window.role === 'workspace' ? 'main' : window.role;
  }

  /** Returns an id that tells windows of one role apart and survives reloads of the page. */
  getStableId(window: ShellWindow): string {
    return window === this.getMainWorkspaceWindow() ? 'main' : `${window.role}-${window.id}`;
  }

  /** Brings the main workspace window to the front, and creates it if there is none. */
  async showMainWindow(): Promise<ShellWindow> {
    const open = this.getMainWorkspaceWindow();
    if (!open) return this.createMainWindow();
    await open.show();
    return open;
  }

  /** Opens the main workspace window at its saved position. Concurrent calls share one window. */
  createMainWindow(): Promise<ShellWindow> {
    const { bounds } = this.#deps;
    return this.#opening.run('workspace', async () => {
      const restored = await bounds.getRestoredBounds();
      const place = restored ?? { bounds: await bounds.fitToScreen(defaultSize) };
      const options = { role: 'workspace', address: '/index.html' } as const;
      const window = await this.createWindow({ ...options, ...place });
      bounds.follow(window);
      return window;
    });
  }

  async createWindow(options: WindowOptions & { role: WindowRole }): Promise<ShellWindow> {
    const window = await this.#deps.windows().open(options);
    watchWindowLifecycle(window, {
      abortAttachedTasks: async (pageId) => this.attachedTasks?.abortAttachedTasksForWindow(pageId),
      isAppQuitting: () => this.isAppQuitting(),
      log: this.#deps.log,
    });
    return window;
  }

  /** Returns what the log records about a window that another launch activates. */
  async describeWindowForActivation(window: ShellWindow): Promise<object> {
    const { id, page, isClosed: isDestroyed, isVisible, isFocused } = window;
    if (isDestroyed) return { id, isDestroyed };
    return {
      id,
      webContentsId: page.id,
      stableId: this.getStableId(window),
      role: this.getRole(window),
      isDestroyed,
      isVisible,
      isMinimized: (await window.getState()) === 'minimized',
      isFocused,
      isLoading: page.isLoading,
    };
  }
}

const log = createCategoryLogger('MainWindow');

export const windowManager = new WindowManager({
  windows: () => getShell().windows,
  bounds: new WindowBoundsMemory({
    settings: {
      read: () => getSetting(windowBoundsSetting),
      write: (bounds) => setSetting(windowBoundsSetting, bounds),
    },
    screens: () => getShell().screens,
    loginWindowSize: () => resolveLoginWindowSize(AppProfile.isCustomerProfile),
    log,
  }),
  log,
});

/** Puts a window in front of the user. Without one, it takes the oldest. */
export const { bringToFront, markWindowMinimizeRequested } = new WindowActivation<ShellWindow>({
  getWindows: () => windowManager.getAll(),
  cancelHide: (window) => windowManager.closePolicy?.cancelHide(window),
  platform: process.platform,
  log,
});

/** Brings the main workspace window to the front, or asks for one. */
export function activateMainWorkspaceWindow(source: string, requestMainWindow: () => void): void {
  const target = windowManager.getMainWorkspaceWindow();
  const windows = windowManager.getAll().map((window) => ({
    id: window.id,
    role: window.role,
    isVisible: window.isVisible,
  }));
  const data = { source, targetWindowId: target?.id ?? null, windows };
  log.info('Activating main workspace window', data);
  if (target) {
    bringToFront(target, { retry: true });
    return;
  }
  requestMainWindow();
  log.info('Requested main workspace window', { source });
}
