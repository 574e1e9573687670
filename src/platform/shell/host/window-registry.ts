import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Sender, ShellWindow, WindowOptions, Windows } from '../api.ts';
import type { Browser } from '../browser/browser.ts';
import type { PageParts } from './host-page.ts';
import { HostWindow } from './host-window.ts';
import type { PageDocument } from './page-document.ts';
import { CrashLoopDetector } from './crash-loop-detector.ts';

/** The role of windows that only show a dialog. */
export const dialogRole = 'dialog';

/** Tracks the open windows and reopens them after a browser crash. */
export class WindowRegistry implements Windows {
  readonly #parts: PageParts & { log: CategoryLogger };
  readonly #windows = new Set<HostWindow>();
  readonly #losses = new CrashLoopDetector();
  readonly #opened = new Emitter<ShellWindow>();
  readonly #created = new Emitter<ShellWindow>();
  readonly #allClosed = new Emitter();
  #browser: Browser | undefined;

  readonly #filePicked = new Emitter<string>();

  readonly onFilePicked = this.#filePicked.on;
  readonly onCreated = this.#created.on;
  readonly onOpened = this.#opened.on;
  readonly onAllClosed = this.#allClosed.on;

  constructor(parts: PageParts & { log: CategoryLogger }) {
    this.#parts = parts;
    const windowOf = (from: Sender): HostWindow => from.window as HostWindow;
    parts.ipc.on('~state', (from, isFocused, isVisible) => {
      windowOf(from).updateState(isFocused === true, isVisible === true);
    });
    parts.ipc.on('~loaded', (from) => windowOf(from).page.markLoaded());
    parts.ipc.handle('~path-of', async (from, id) => {
      const file = await windowOf(from).page.filePath(Number(id));
      if (file) this.#filePicked.emit(file);
      return file;
    });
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
      // Closing a dialog during start-up must not count as closing the last window.
      if (this.#windows.size === 0 && options.role !== dialogRole) this.#allClosed.emit();
    });
    this.#created.emit(window);
    try {
      if (this.#browser) await window.attach(await this.#browser.open(options.bounds));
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

  /** Reopens every window at its previous position. Returns false when recovery is no longer possible. */
  async recover(browser: Browser): Promise<boolean> {
    try {
      if (this.#losses.isTooOften()) throw new Error('The browser ends again and again');
      for (const window of this.all()) await window.attach(await browser.open(window.place.bounds));
      return true;
    } catch (error) {
      this.#parts.log.error('The windows did not come back', { error: errorMessage(error) });
      for (const window of this.all()) window.finishClosing();
      return false;
    }
  }
}
