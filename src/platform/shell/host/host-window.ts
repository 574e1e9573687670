import { isDeepStrictEqual } from 'node:util';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { Bounds, ShellWindow, WindowOptions, WindowState } from '../api.ts';
import type { BrowserFrame } from '../browser/frame.ts';
import { ignoreGone } from '../browser/pipe.ts';
import { HostPage, type PageParts } from './host-page.ts';
import type { NativeWindow, NativeWindows } from './native-window.ts';

type ClosingHandler = () => boolean | Promise<boolean>;

/** Each look wakes the browser and this process, which adds up in an idle window. */
const lookIntervalMs = 5000;

export interface WindowParts extends PageParts {
  nativeWindows: NativeWindows;
}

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
  readonly isPanel: boolean;
  isFocused = false;
  isHidden: boolean;
  isAlwaysOnTop: boolean;
  readonly #nativeWindows: NativeWindows;
  #isPageVisible = false;
  /** True if the desktop lets us hide the window no further than in its taskbar. */
  #hidesInTaskbar = false;
  #frame: BrowserFrame | undefined;
  #native: Promise<NativeWindow | undefined> | undefined;
  #clickableArea: readonly Bounds[] | null = null;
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

  constructor(options: WindowOptions, parts: WindowParts) {
    this.role = options.role;
    this.isPanel = options.style === 'panel';
    this.isHidden = options.isHidden ?? false;
    this.isAlwaysOnTop = this.isPanel;
    this.#nativeWindows = parts.nativeWindows;
    this.page = new HostPage(this, options.address, parts);
    this.#place = {
      bounds: { x: 0, y: 0, width: 0, height: 0, ...options.bounds },
      state: options.state ?? 'normal',
    };
    this.page.onLoaded(() => this.#updateGuard());
  }

  get isVisible(): boolean {
    // The page of a hidden window does not notice that it is hidden.
    return this.#isPageVisible && !this.isHidden;
  }

  /** True if the browser's window must stay out of sight until it has its style. */
  get opensConcealed(): boolean {
    return this.isPanel || this.isHidden;
  }

  /** Returns the last known state and the bounds in the normal state. */
  get place(): { bounds: Bounds; state: WindowState } {
    return this.#place;
  }

  async attach(frame: BrowserFrame): Promise<void> {
    this.#frame = frame;
    this.#native = undefined;
    frame.onClosed(() => this.finishClosing());
    frame.onCloseRequested(() => void this.close());
    // Poll the bounds, because the browser does not report window moves.
    clearInterval(this.#watch);
    this.#watch = setInterval(() => {
      void this.#pollBounds();
      void this.page.checkForHang().catch(ignoreGone);
    }, lookIntervalMs).unref();
    if (this.#place.state !== 'normal') await frame.setState(this.#place.state);
    const native = await this.#applyStyle(frame);
    await this.page.attach(frame);
    if (native && this.opensConcealed && !this.isHidden) await native.show({ focus: true });
    if (this.#clickableArea) await this.setClickThrough(this.#clickableArea);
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
    if (this.isHidden) return this.show();
    await this.#frame?.focus();
    // The window manager may ignore the browser while another program is in front.
    if (!this.isFocused && !this.page.isLoading) await (await this.#findNative())?.activate();
  }

  async show({ focus = true } = {}): Promise<void> {
    const wasHidden = this.isHidden;
    this.isHidden = false;
    const native = await this.#findNative();
    if (wasHidden && native) {
      await native.show({ focus });
    } else {
      if (wasHidden) await this.setState('normal');
      if (focus) await this.focus();
    }
  }

  async hide(): Promise<void> {
    this.isHidden = true;
    const native = await this.#findNative();
    this.#hidesInTaskbar = !native;
    if (native) await native.hide();
    else await this.setState('minimized');
  }

  async setAlwaysOnTop(isOnTop: boolean): Promise<boolean> {
    const native = await this.#findNative();
    if (!native) return false;
    this.isAlwaysOnTop = isOnTop;
    await native.setAlwaysOnTop(isOnTop);
    return true;
  }

  async flash(isFlashing: boolean): Promise<void> {
    await (await this.#findNative())?.flash(isFlashing);
  }

  async setClickThrough(except: readonly Bounds[] | null): Promise<boolean> {
    const native = await this.#findNative();
    if (!native || !this.#frame) return false;
    this.#clickableArea = except;
    const scale = except ? Number(await this.#frame.evaluate('devicePixelRatio')) : 1;
    await native.setClickableArea(except && except.map((area) => toPixels(area, scale)));
    return true;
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
    this.#isPageVisible = false;
    clearInterval(this.#watch);
    this.page.document?.close();
    this.#closed.emit();
  }

  /** Records the focus and visibility that the page reports. */
  updateState(isFocused: boolean, isVisible: boolean): void {
    this.#isPageVisible = isVisible;
    if (this.isFocused === isFocused) return;
    this.isFocused = isFocused;
    void this.#pollBounds();
    this.#focusChanged.emit(isFocused);
  }

  async #findNative(): Promise<NativeWindow | undefined> {
    if (!this.#frame) return undefined;
    this.#native ??= this.#nativeWindows.find(this.#frame);
    const search = this.#native;
    const native = await search;
    // The search may succeed later, for example when the page has loaded.
    if (!native && this.#native === search) this.#native = undefined;
    return native;
  }

  /** Gives a new browser window the style of this one, before its page appears. */
  async #applyStyle(frame: BrowserFrame): Promise<NativeWindow | undefined> {
    if (!this.opensConcealed && !this.isAlwaysOnTop) return undefined;
    const native = await this.#findNative();
    if (!native) {
      this.isAlwaysOnTop = false;
      this.#hidesInTaskbar = true;
      if (this.isHidden) await frame.setState('minimized');
      return undefined;
    }
    if (this.opensConcealed) await native.hide();
    if (this.isPanel) await native.makePanel();
    if (this.isAlwaysOnTop) await native.setAlwaysOnTop(true);
    return native;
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
    // The window manager forgets that a hidden window is maximised, but the user does not.
    const isWithdrawn = this.isHidden && !this.#hidesInTaskbar;
    if (isWithdrawn && this.#place.state === 'maximized') return;
    const seen = await this.#frame.getWindow().catch(ignoreGone);
    if (!seen) return;
    const isRestored = this.#place.state === 'minimized' && seen.state !== 'minimized';
    // The user can bring back a minimised window without us.
    if (isRestored && this.#hidesInTaskbar) this.isHidden = false;
    const bounds = seen.state === 'normal' ? seen.bounds : this.#place.bounds;
    const place = { bounds, state: seen.state };
    if (isDeepStrictEqual(place, this.#place)) return;
    this.#place = place;
    this.#boundsChanged.emit();
  }
}

function toPixels({ x, y, width, height }: Bounds, scale: number): Bounds {
  const [left, top] = [Math.floor(x * scale), Math.floor(y * scale)];
  const [right, bottom] = [Math.ceil((x + width) * scale), Math.ceil((y + height) * scale)];
  return { x: left, y: top, width: right - left, height: bottom - top };
}
