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
 * A window as the application knows it. It outlives the browser's window and gets another one after a
 * crash. In any-browser mode it has none and is wherever the person opened its address.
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

  /** Where the window was when last seen, with the bounds of its normal state. */
  get place(): { bounds: Bounds; state: WindowState } {
    return this.#place;
  }

  async attach(frame: BrowserFrame): Promise<void> {
    this.#frame = frame;
    frame.onClosed(() => this.finishClosing());
    frame.onCloseRequested(() => void this.close());
    // The browser does not tell when a window moves.
    clearInterval(this.#watch);
    this.#watch = setInterval(() => {
      void this.#look();
      void this.page.feelPulse().catch(ignoreGone);
    }, 1000).unref();
    if (this.#place.state !== 'normal') await frame.setState(this.#place.state);
    await this.page.attach(frame);
    await this.#look();
  }

  async getBounds(): Promise<Bounds> {
    await this.#look();
    return this.#place.bounds;
  }

  async setBounds(bounds: Partial<Bounds>): Promise<void> {
    await this.#frame?.setBounds(bounds);
    await this.#look();
  }

  async getState(): Promise<WindowState> {
    await this.#look();
    return this.#place.state;
  }

  async setState(state: WindowState): Promise<void> {
    await this.#frame?.setState(state);
    await this.#look();
  }

  async focus(): Promise<void> {
    await this.#frame?.focus();
  }

  async close({ force = false } = {}): Promise<boolean> {
    if (this.isClosed) return true;
    if (!force && !(await this.#mayClose())) return false;
    // The person may have moved it since the last look.
    await this.#look();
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

  /** What the page says of itself. */
  updateState(isFocused: boolean, isVisible: boolean): void {
    this.isVisible = isVisible;
    if (this.isFocused === isFocused) return;
    this.isFocused = isFocused;
    this.#focusChanged.emit(isFocused);
  }

  /** The person may click again while a handler still asks: one answer serves both. */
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

  /** Lets the page hold the window back while a closing handler wants to be asked. */
  #updateGuard(): void {
    if (!this.#frame) return;
    const isGuarded = this.#closingHandlers.size > 0;
    this.page.send('~guard', isGuarded);
    // Only a page that somebody has used may hold its window back.
    if (isGuarded) void this.#frame.evaluate('0', { asPerson: true }).catch(ignoreGone);
  }

  async #look(): Promise<void> {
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
