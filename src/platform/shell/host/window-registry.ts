import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Bounds, Sender, ShellWindow, WindowOptions, Windows } from '../api.ts';
import type { Browser } from '../browser/browser.ts';
import { HostWindow, type WindowParts } from './host-window.ts';
import type { PageDocument } from './page-document.ts';
import { CrashLoopDetector } from './crash-loop-detector.ts';

/** The role of windows that only show a dialog. */
export const dialogRole = 'dialog';

/** Tracks the open windows and reopens them after a browser crash. */
export class WindowRegistry implements Windows {
  readonly #parts: WindowParts & { log: CategoryLogger };
  readonly #windows = new Set<HostWindow>();
  readonly #losses = new CrashLoopDetector();
  readonly #opened = new Emitter<ShellWindow>();
  readonly #created = new Emitter<ShellWindow>();
  readonly #allClosed = new Emitter();
  #browser: Browser | undefined;
  #lastRecovery = 0;

  readonly #pickListeners = new Set<(file: string) => Promise<void>>();

  readonly onCreated = this.#created.on;
  readonly onOpened = this.#opened.on;
  readonly onAllClosed = this.#allClosed.on;

  constructor(parts: WindowParts & { log: CategoryLogger }) {
    this.#parts = parts;
    const windowOf = (from: Sender): HostWindow => from.window as HostWindow;
    parts.ipc.on('~state', (from, isFocused, isVisible) => {
      windowOf(from).updateState(isFocused === true, isVisible === true);
    });
    parts.ipc.on('~loaded', (from) => windowOf(from).page.markLoaded());
    parts.ipc.handle('~path-of', async (from, id) => {
      const file = await windowOf(from).page.filePath(Number(id));
      if (file) await Promise.all(Array.from(this.#pickListeners, (listen) => listen(file)));
      return file;
    });
  }

  onFilePicked(listener: (file: string) => Promise<void>): Dispose {
    this.#pickListeners.add(listener);
    return () => void this.#pickListeners.delete(listener);
  }

  /** False in any-browser mode, where windows wait for the user to open their address. */
  get hasBrowser(): boolean {
    return this.#browser !== undefined;
  }

  useBrowser(browser: Browser): void {
    this.#browser = browser;
  }

  async open(options: WindowOptions): Promise<ShellWindow> {
    const window = new HostWindow(options, this.#parts);
    this.#windows.add(window);
    window.onClosed(() => {
      this.#windows.delete(window);
      this.#parts.addresses.forget(window);
      // Panels accompany the other windows. Closing a dialog during start-up must not count as closing the last one.
      const isLast = this.all().every((other) => other.isPanel);
      if (isLast && !window.isPanel && options.role !== dialogRole) this.#allClosed.emit();
    });
    this.#created.emit(window);
    try {
      if (this.#browser) await this.#attach(window, this.#browser, options.bounds);
    } catch (error) {
      window.finishClosing();
      throw error;
    }
    this.#opened.emit(window);
    return window;
  }

  all(): HostWindow[] {
    return Array.from(this.#windows);
  }

  focused(): HostWindow | undefined {
    return this.all().find((window) => window.isFocused);
  }

  documents(): PageDocument[] {
    return this.all().flatMap((window) => window.page.document ?? []);
  }

  /**
   * Reopens every window at its previous position, unless the user has quit the browser. Returns false when recovery is
   * no longer possible, or when the browser has been lost again, because the recovery from that takes over.
   */
  async recover(browser: Browser): Promise<boolean> {
    const recovery = ++this.#lastRecovery;
    try {
      if (await browser.hasBeenQuit()) {
        this.#forgetAll();
        return false;
      }
      if (this.#losses.isTooOften()) throw new Error('The browser ends again and again');
      for (const window of this.all()) {
        if (recovery !== this.#lastRecovery) return false;
        if (!window.isClosed) await this.#attach(window, browser, window.place.bounds);
      }
      return recovery === this.#lastRecovery;
    } catch (error) {
      if (recovery !== this.#lastRecovery) return false;
      this.#parts.log.error('The windows did not come back', { error: errorMessage(error) });
      this.#forgetAll();
      return false;
    }
  }

  #forgetAll(): void {
    for (const window of this.all()) window.finishClosing();
  }

  async #attach(window: HostWindow, browser: Browser, bounds?: Partial<Bounds>): Promise<void> {
    const stop = window.opensConcealed ? await this.#parts.nativeWindows.conceal() : undefined;
    try {
      await window.attach(await browser.open(bounds));
    } finally {
      stop?.();
    }
  }
}
