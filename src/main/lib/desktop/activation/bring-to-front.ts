import type { ShellWindow } from '#platform/shell/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Systems may refuse the first attempts while another program has the focus. */
const WINDOWS_FOCUS_RETRY_DELAYS_MS = [80, 200, 500];
const DEFAULT_FOCUS_RETRY_DELAYS_MS = [100, 300];
const WINDOWS_ALWAYS_ON_TOP_RELEASE_DELAY_MS = 700;
const WINDOWS_FLASH_FRAME_DELAY_MS = 1000;

type ActivatedWindow = Pick<
  ShellWindow,
  | 'id'
  | 'isClosed'
  | 'isFocused'
  | 'isAlwaysOnTop'
  | 'show'
  | 'setAlwaysOnTop'
  | 'flash'
  | 'onFocusChanged'
>;

interface Options {
  /** Repeats the activation, for requests that come while another program is in front. */
  retry?: boolean;
}

interface Deps<Window> {
  getWindows: () => readonly Window[];
  /** Keeps a window that is about to hide. On macOS it may have to leave full screen first. */
  cancelHide?: (window: Window) => void;
  platform: NodeJS.Platform;
  log: CategoryLogger;
}

/** Puts windows in front of the user, also where the system resists. */
export class WindowActivation<Window extends ActivatedWindow> {
  readonly #deps: Deps<Window>;
  /** The windows that the user has minimised since they were last brought to the front. */
  readonly #minimized = new WeakSet<Window>();

  constructor(deps: Deps<Window>) {
    this.#deps = deps;
  }

  /** Activates the window, or the first open one. */
  readonly bringToFront = (requested?: Window, { retry = false }: Options = {}): void => {
    const { getWindows, cancelHide, platform } = this.#deps;
    const window = requested ?? getWindows().find(({ isClosed }) => !isClosed);
    if (!window || window.isClosed) return;
    cancelHide?.(window);
    this.#minimized.delete(window);
    const isWindows = platform === 'win32';
    const wasOnTop = window.isAlwaysOnTop;
    if (isWindows && !wasOnTop) this.#attempt(window, () => window.setAlwaysOnTop(true));
    const activate = (): void => this.#attempt(window, () => window.show());
    const repeat = (): void => {
      if (!window.isFocused && !this.#minimized.has(window)) activate();
    };
    activate();
    if (retry) {
      const delays = isWindows ? WINDOWS_FOCUS_RETRY_DELAYS_MS : DEFAULT_FOCUS_RETRY_DELAYS_MS;
      for (const delay of delays) later(delay, repeat);
    }
    if (!isWindows || wasOnTop) return;
    later(WINDOWS_ALWAYS_ON_TOP_RELEASE_DELAY_MS, () => {
      this.#attempt(window, () => window.setAlwaysOnTop(false));
      repeat();
    });
    later(WINDOWS_FLASH_FRAME_DELAY_MS, () => this.#flash(window));
  };

  /** Ends the attempts to bring the window to the front, which would undo that the user minimises it. */
  readonly markWindowMinimizeRequested = (window: Window): void => {
    this.#minimized.add(window);
  };

  /** Asks for attention at the taskbar until the user looks at the window. */
  #flash(window: Window): void {
    if (window.isClosed || window.isFocused || this.#minimized.has(window)) return;
    this.#attempt(window, () => window.flash(true));
    const stop = window.onFocusChanged((isFocused) => {
      if (!isFocused) return;
      stop();
      this.#attempt(window, () => window.flash(false));
    });
  }

  #attempt(window: Window, action: () => Promise<unknown>): void {
    if (window.isClosed) return;
    action().catch((error: unknown) => {
      const data = { windowId: window.id, error: errorMessage(error) };
      this.#deps.log.warn('Failed to activate a window', data);
    });
  }
}

function later(delay: number, action: () => void): void {
  setTimeout(action, delay).unref();
}
