import type { BrowserTab } from '#shared/app-connectors/browser-relay.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';

/** Passes on the tabs about which the user wants to ask, from the extension's menu to the main window. */
export class BrowserTabRequests {
  readonly #requested = new Emitter<BrowserTab>();
  /** Waits for a main window that is still opening. */
  #waiting: BrowserTab | undefined;

  readonly onRequested = (listener: (tab: BrowserTab) => void): Dispose => {
    const stop = this.#requested.on(listener);
    const waiting = this.#waiting;
    this.#waiting = undefined;
    if (waiting) listener(waiting);
    return stop;
  };

  request(tab: BrowserTab): void {
    if (this.#requested.hasListeners) this.#requested.emit(tab);
    else this.#waiting = tab;
  }

  /** Keeps the next user from seeing a tab of the one who has signed out. */
  forget(): void {
    this.#waiting = undefined;
  }
}

export const browserTabRequests = new BrowserTabRequests();
