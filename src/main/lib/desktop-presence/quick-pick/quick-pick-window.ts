import type { Bounds, Screen, Screens, ShellWindow, Windows } from '#platform/shell/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const width = 640;
const initialHeight = 400;
/** The height that the window is centred for, so that its upper edge stays where it is while the list grows. */
const usualHeight = 440;

interface Deps {
  windows: Pick<Windows, 'open'>;
  screens: Screens;
  log: CategoryLogger;
}

/** Shows the small window in which the user starts or opens a task while another program is in front. */
export class QuickPickWindow {
  readonly #deps: Deps;
  readonly #opening = new SingleFlight<string, ShellWindow>();
  #window: ShellWindow | undefined;
  /** Where the window was shown last. Moving it takes longer than showing it. */
  #place: Pick<Bounds, 'x' | 'y'> | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Opens the window without showing it, so that `show` only has to put it on the screen. */
  prepare(): Promise<ShellWindow> {
    if (this.#window) return Promise.resolve(this.#window);
    return this.#opening.run('', async () => {
      this.#place = await this.#findPlace();
      const window = await this.#deps.windows.open({
        role: 'quick-pick',
        address: '/quick-pick.html',
        style: 'panel',
        isHidden: true,
        bounds: { width, height: initialHeight, ...this.#place },
      });
      window.onClosed(() => (this.#window = undefined));
      window.onFocusChanged((isFocused) => {
        if (!isFocused) void this.hide();
      });
      this.#window = window;
      return window;
    });
  }

  /** Shows the window if it is hidden, and hides it otherwise. */
  readonly toggle = (): void => {
    const isShown = this.#window && !this.#window.isHidden;
    const change = isShown ? this.hide() : this.show();
    change.catch((error: unknown) => {
      this.#deps.log.warn('Failed to show the quick pick', { error: errorMessage(error) });
    });
  };

  async show(): Promise<void> {
    const window = await this.prepare();
    const place = await this.#findPlace();
    if (place && (place.x !== this.#place?.x || place.y !== this.#place.y)) {
      this.#place = place;
      await window.setBounds(place);
    }
    await window.show();
    window.page.send('quickpick:shown');
  }

  async hide(): Promise<void> {
    if (this.#window && !this.#window.isHidden) await this.#window.hide();
  }

  /** Fits the window to its content, within the screen that it is on. */
  async resizeQuickPickWindowToContentHeight(contentHeight: number): Promise<void> {
    const window = this.#window;
    if (!window || !Number.isFinite(contentHeight)) return;
    const rounded = Math.round(contentHeight);
    if (rounded <= 0) return;
    const bounds = await window.getBounds();
    const screen = findNearest(await this.#deps.screens.all(), bounds);
    const height = Math.min(rounded, screen?.workArea.height ?? rounded);
    if (height !== bounds.height) await window.setBounds({ height });
  }

  /** Returns a place in the middle of the screen that the user is working on. */
  async #findPlace(): Promise<Pick<Bounds, 'x' | 'y'> | undefined> {
    const { screens } = this.#deps;
    const [all, pointer] = await Promise.all([screens.all(), screens.pointer()]);
    const screen = pointer ? findNearest(all, pointer) : all.find(({ isPrimary }) => isPrimary);
    if (!screen) return undefined;
    const { workArea } = screen;
    return {
      x: Math.round(workArea.x + (workArea.width - width) / 2),
      y: Math.round(workArea.y + Math.max(0, (workArea.height - usualHeight) / 2)),
    };
  }
}

function findNearest(screens: readonly Screen[], point: { x: number; y: number }) {
  const distanceTo = ({ bounds }: Screen): number => {
    const right = bounds.x + bounds.width - 1;
    const bottom = bounds.y + bounds.height - 1;
    const dx = Math.max(bounds.x - point.x, 0, point.x - right);
    const dy = Math.max(bounds.y - point.y, 0, point.y - bottom);
    return Math.hypot(dx, dy);
  };
  return screens.toSorted((a, b) => distanceTo(a) - distanceTo(b))[0];
}
