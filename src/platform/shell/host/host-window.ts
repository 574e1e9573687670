import { isDeepStrictEqual } from 'node:util';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { Bounds, ShellWindow, WindowOptions, WindowState } from '../api.ts';
import type { BrowserFrame } from '../browser/frame.ts';
import { ignoreGone } from '../browser/pipe.ts';
import { HostPage, type PageParts } from './host-page.ts';

type ClosingHandler = () => boolean | Promise<boolean>;

let lastId = 0;

/**
 * Represents a window to the application. It outlives the browser's window and gets a new one after a crash. In
 * any-browser mode it is the tab in which the user opened its address.
 */
export class HostWindow implements ShellWindow {
  readonly id = ++lastId;
  readonly role: string;
  readonly page: HostPage;
  isClosed = false;
  isFocused = false;
  isVisible = false;
  #frame: BrowserFrame | undefined;
  #place: { bounds: Bounds; state: WindowState };
  #watch: NodeJS.Timeout | undefined;
  #decision: Promise<boolean> | undefined;
  readonly #closingHandlers = new Set<ClosingHandler>();
  readonly #closed = new Emitter();
  readonly #focusChanged = new Emitter<boolean>();
  readonly #boundsChanged = new Emitter();

  readonly onClosed = this.#closed.on;
  readonly onFocusChanged = this.#focusChanged.on;
  readonly onBoundsChanged = this.#boundsChanged.on;

  constructor(options: WindowOptions, parts: PageParts) {
    this.role = options.role;
    this.page = new HostPage(this, options.address, parts);
    this.#place = {
      bounds: { x: 0, y: 0, width: 0, height: 0, ...options.bounds },
      state: options.state ?? 'normal',
    };
    this.page.onLoaded(() => this.#updateGuard());
  }

  /** Returns the last known state and the bounds in the normal state. */
  get place(): { bounds: Bounds; state: WindowState } {
    return this.#place;
  }

  async attach(frame: BrowserFrame): Promise<void> {
    this.#frame = frame;
    frame.onClosed(() => this.finishClosing());
    frame.onCloseRequested(() => void this.close());
    // Poll the bounds, because the browser does not report window moves.
    clearInterval(this.#watch);
    this.#watch = setInterval(() => {
      void this.#pollBounds();
      void this.page.checkForHang().catch(ignoreGone);
    }, 1000).unref();
    if (this.#place.state !== 'normal') await frame.setState(this.#place.state);
    await this.page.attach(frame);
    await this.#pollBounds();
  }

  async getBounds(): Promise<Bounds> {
    await this.#pollBounds();
    return this.#place.bounds;
  }

  async setBounds(bounds: Partial<Bounds>): Promise<void> {
    await this.#frame?.setBounds(bounds);
    await this.#pollBounds();
  }

  async getState(): Promise<WindowState> {
    await this.#pollBounds();
    return this.#place.state;
  }

  async setState(state: WindowState): Promise<void> {
    await this.#frame?.setState(state);
    await this.#pollBounds();
  }

  async focus(): Promise<void> {
    await this.#frame?.focus();
  }

  async close({ force = false } = {}): Promise<boolean> {
    if (this.isClosed) return true;
    if (!force && !(await this.#mayClose())) return false;
    // The user may have moved the window since the last poll.
    await this.#pollBounds();
    if (this.#frame) await this.#frame.close().catch(ignoreGone);
    else this.page.send('~close');
    this.finishClosing();
    return true;
  }

  onClosing(handler: ClosingHandler): Dispose {
    const entry: ClosingHandler = () => handler();
    this.#closingHandlers.add(entry);
    this.#updateGuard();
    return () => {
      this.#closingHandlers.delete(entry);
      this.#updateGuard();
    };
  }

  finishClosing(): void {
    if (this.isClosed) return;
    this.isClosed = true;
    this.isFocused = false;
    this.isVisible = false;
    clearInterval(this.#watch);
    this.page.document?.close();
    this.#closed.emit();
  }

  /** Records the focus and visibility that the page reports. */
  updateState(isFocused: boolean, isVisible: boolean): void {
    this.isVisible = isVisible;
    if (this.isFocused === isFocused) return;
    this.isFocused = isFocused;
    this.#focusChanged.emit(isFocused);
  }

  /** Runs the closing handlers. A second attempt while they are still running shares the result. */
  #mayClose(): Promise<boolean> {
    this.#decision ??= this.#askHandlers().finally(() => (this.#decision = undefined));
    return this.#decision;
  }

  async #askHandlers(): Promise<boolean> {
    for (const handler of Array.from(this.#closingHandlers)) {
      if (!(await handler())) return false;
    }
    return true;
  }

  /** Makes the page block closing while a closing handler is registered. */
  #updateGuard(): void {
    if (!this.#frame) return;
    const isGuarded = this.#closingHandlers.size > 0;
    this.page.send('~guard', isGuarded);
    // Browsers let a page block closing only after a user gesture.
    if (isGuarded) void this.#frame.evaluate('0', { withUserGesture: true }).catch(ignoreGone);
  }

  async #pollBounds(): Promise<void> {
    if (!this.#frame || this.isClosed) return;
    const seen = await this.#frame.getWindow().catch(ignoreGone);
    if (!seen) return;
    const bounds = seen.state === 'normal' ? seen.bounds : this.#place.bounds;
    const place = { bounds, state: seen.state };
    if (isDeepStrictEqual(place, this.#place)) return;
    this.#place = place;
    this.#boundsChanged.emit();
  }
}
