import type { Guest } from '#platform/shell/guests/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { LayeredView, Rectangle, ViewGroup } from './lease.ts';

const nowhere: Rectangle = { x: 0, y: 0, width: 0, height: 0 };
const frameIntervalMs = 100;

/**
 * Presents a guest as a group of one view. The page draws the guest into its own placeholder, so the group only says
 * whether that shall happen.
 */
export class GuestGroup implements ViewGroup {
  readonly view: LayeredView;
  readonly views: readonly LayeredView[];
  readonly #visibility = new Emitter<boolean>();
  bounds = nowhere;
  #isVisible = false;

  readonly onVisibilityChanged = this.#visibility.on;

  constructor(guest: Pick<Guest, 'id' | 'isClosed' | 'capture' | 'onClosed'>) {
    const isVisible = (): boolean => this.#isVisible;
    this.view = {
      id: String(guest.id),
      bounds: nowhere,
      // The page's zoom enlarges the guest together with its placeholder.
      zoomFactor: 1,
      get isAlive() {
        return !guest.isClosed;
      },
      get isVisible() {
        return isVisible();
      },
      setBounds(bounds) {
        Object.assign(this, { bounds });
      },
      setZoomFactor(zoomFactor) {
        Object.assign(this, { zoomFactor });
      },
      capture: () => guest.capture(),
      onFrame(listener) {
        const timer = setInterval(() => {
          guest.capture().then(listener, () => undefined);
        }, frameIntervalMs);
        return () => clearInterval(timer);
      },
      onDestroyed: guest.onClosed,
    };
    this.views = [this.view];
  }

  get isVisible(): boolean {
    return this.#isVisible;
  }

  setBounds(bounds: Rectangle): void {
    this.bounds = bounds;
  }

  setVisible(isVisible: boolean): void {
    if (this.#isVisible === isVisible) return;
    this.#isVisible = isVisible;
    this.#visibility.emit(isVisible);
  }
}
