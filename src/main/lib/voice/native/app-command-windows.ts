import type { ShellWindow, Windows } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { findFunction } from './zuz-mic-module.ts';

interface Deps {
  loadZuzMicWinAddon: () => unknown;
  findHandle: (window: ShellWindow) => Promise<number | undefined>;
  log: CategoryLogger;
}

interface Registration {
  /** Undefined until it is found. */
  hwnd?: number;
  timers: NodeJS.Timeout[];
  listeners: Dispose[];
}

type HandleFunction = (hwnd: number) => void;

/** The browser replaces the window procedure while it starts to draw, and the suppression with it. */
const refreshDelaysMs = [500, 2000];

/**
 * Keeps the volume command that the microphone's button sends on Windows away from the application's windows. The
 * native package suppresses it for the windows that are registered with it.
 */
export class AppCommandWindows {
  readonly #deps: Deps;
  readonly #registeredWindows = new Map<ShellWindow, Registration>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers every window, also those that open later, until disposed. */
  follow(windows: Pick<Windows, 'all' | 'onOpened'>): Dispose {
    const register = (window: ShellWindow): void => void this.registerWindow(window);
    windows.all().forEach(register);
    const stopFollowing = windows.onOpened(register);
    return () => {
      stopFollowing();
      for (const window of Array.from(this.#registeredWindows.keys())) {
        this.unregisterZuzMicAppCommandWindow(window);
      }
    };
  }

  async registerWindow(window: ShellWindow): Promise<void> {
    if (this.#registeredWindows.has(window)) return;
    const refresh = (): void => this.refreshZuzMicAppCommandWindow(window);
    const registration: Registration = {
      timers: [],
      listeners: [
        window.onFocusChanged((isFocused) => isFocused && refresh()),
        window.page.onLoaded(refresh),
        window.onClosed(() => this.unregisterZuzMicAppCommandWindow(window)),
      ],
    };
    this.#registeredWindows.set(window, registration);
    try {
      registration.hwnd = await this.#deps.findHandle(window);
    } catch (error) {
      this.#logFailure('Failed to find the native window', window, error);
    }
    if (this.#registeredWindows.get(window) !== registration) return;
    refresh();
    registration.timers = refreshDelaysMs.map((delay) => setTimeout(refresh, delay).unref());
  }

  /** Does nothing for a window that is not registered. */
  refreshZuzMicAppCommandWindow(window: ShellWindow): void {
    const hwnd = this.#registeredWindows.get(window)?.hwnd;
    if (hwnd === undefined || window.isClosed) return;
    try {
      this.#findFunction('registerAppCommandWindow')?.(hwnd);
    } catch (error) {
      const message = 'Failed to refresh ZUZ Mic AppCommand window suppression';
      this.#logFailure(message, window, error);
    }
  }

  /** Does nothing for a window that is not registered. */
  unregisterZuzMicAppCommandWindow(window: ShellWindow): void {
    const registration = this.#registeredWindows.get(window);
    if (!registration) return;
    this.#registeredWindows.delete(window);
    registration.timers.forEach((timer) => clearTimeout(timer));
    disposeAll(registration.listeners);
    if (registration.hwnd === undefined) return;
    const { log } = this.#deps;
    try {
      const unregister = this.#findFunction('unregisterAppCommandWindow');
      if (!unregister) return;
      unregister(registration.hwnd);
      log.info('ZUZ Mic AppCommand window suppression unregistered', { windowId: window.id });
    } catch (error) {
      const data = { windowId: window.id, error: errorMessage(error) };
      log.warn('Failed to unregister ZUZ Mic AppCommand window suppression', data);
    }
  }

  #findFunction(name: string): HandleFunction | undefined {
    const addon = this.#deps.loadZuzMicWinAddon();
    const isAvailable = isRecord(addon) && addon.isAvailable === true;
    return isAvailable ? findFunction<HandleFunction>(addon, name) : undefined;
  }

  #logFailure(message: string, { id }: ShellWindow, error: unknown): void {
    this.#deps.log.debug(message, { windowId: id, error: errorMessage(error) });
  }
}
