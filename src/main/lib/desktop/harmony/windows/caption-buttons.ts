import type { HarmonyBridge } from '#main/lib/system/platform/arkts-bridge.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { CAPTION_WIDTH_CHANGED } from '#shared/desktop-api/lower-half-split.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const minimumHeight = 37;
const maximumHeight = 112;

export interface CaptionWindow extends Pick<ShellWindow, 'id' | 'isClosed'> {
  page: Pick<ShellWindow['page'], 'id' | 'send'>;
}

interface Deps {
  callBridge: HarmonyBridge;
  /** Returns a negative number for a window that the system does not know. */
  getNativeWindowId: (window: CaptionWindow) => number;
  getZoomFactor: (window: CaptionWindow) => number;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Lets HarmonyOS draw a window's buttons inside its page, beside the page's own header. */
export class HarmonyCaptionButtons {
  readonly #deps: Deps;
  readonly #widths = new Map<number, number>();
  readonly #themes = new WeakMap<object, boolean>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Asks for the buttons. The page learns their width now and whenever it changes. */
  enableHarmonyCaptionButtons(window: CaptionWindow): void {
    const { callBridge, getNativeWindowId, log } = this.#deps;
    try {
      const nativeId = getNativeWindowId(window);
      if (nativeId < 0) return;
      const onWidth = (width: unknown): void => this.#onWidth(window, width);
      callBridge('AppWindow.EnableInlineCaptionButtons', 'void', [nativeId, onWidth]);
    } catch (error) {
      log.warn('Unable to enable native caption buttons', { error: errorMessage(error) });
    }
  }

  /** Centres the buttons in the page's header, whose height is given in page pixels. */
  setHarmonyCaptionHeight(window: CaptionWindow, height: number): void {
    const { callBridge, getNativeWindowId, getZoomFactor, log } = this.#deps;
    if (!Number.isFinite(height) || height <= 0 || !this.#widths.get(window.page.id)) return;
    try {
      const native = Math.round(height * getZoomFactor(window));
      const clamped = Math.min(maximumHeight, Math.max(minimumHeight, native));
      const args = [getNativeWindowId(window), clamped];
      callBridge('AppWindow.SetInlineCaptionHeight', 'void', args);
    } catch (error) {
      log.warn('Unable to align caption buttons', { error: errorMessage(error) });
    }
  }

  /** Tells a page the width again, because a reloaded page has forgotten it. */
  repeatWidth({ page }: CaptionWindow): void {
    const width = this.#widths.get(page.id);
    if (width) page.send(CAPTION_WIDTH_CHANGED, width);
  }

  /** Gives the buttons the colours of the page's theme. */
  setHarmonyCaptionTheme(window: CaptionWindow, isDark: boolean): void {
    const { callBridge, getNativeWindowId, log } = this.#deps;
    this.#themes.set(window, isDark);
    if (!this.#widths.get(window.page.id)) return;
    try {
      const args = [getNativeWindowId(window), isDark];
      callBridge('AppWindow.SetInlineCaptionTheme', 'void', args);
    } catch (error) {
      log.warn('Unable to colour caption buttons', { error: errorMessage(error) });
    }
  }

  /** Forgets a page whose window has closed. */
  forget(window: CaptionWindow): void {
    this.#widths.delete(window.page.id);
  }

  #onWidth(window: CaptionWindow, width: unknown): void {
    if (window.isClosed || typeof width !== 'number' || !Number.isFinite(width) || width < 0)
      return;
    const hadWidth = (this.#widths.get(window.page.id) ?? 0) > 0;
    this.#widths.set(window.page.id, width);
    const isDark = this.#themes.get(window);
    if (!hadWidth && width > 0 && isDark !== undefined) this.setHarmonyCaptionTheme(window, isDark);
    window.page.send(CAPTION_WIDTH_CHANGED, width);
  }
}
