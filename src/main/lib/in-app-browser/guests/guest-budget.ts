import type { GuestSuspendRequest } from '#shared/in-app-browser/records.ts';
import { type InAppBrowserTab, sessionRefOf } from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';

interface Deps {
  tabs: TabStore;
  limit: number;
  requestSuspension: (input: GuestSuspendRequest, windowId: number) => void;
}

/** How long a page may take to unmount a guest before the request is dropped. */
const answerTimeoutMs = 10_000;

/**
 * Limits the number of mounted guests. It asks pages to unmount those that were out of sight for longest. Pages that
 * hold the user's input may exceed the limit.
 */
export class GuestBudget {
  readonly #deps: Deps;
  readonly #suspending = new Map<string, NodeJS.Timeout>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  isSuspending(tab: InAppBrowserTab): boolean {
    return this.#suspending.has(tab.tabId);
  }

  cancelSuspension(tab: InAppBrowserTab): void {
    clearTimeout(this.#suspending.get(tab.tabId));
    this.#suspending.delete(tab.tabId);
  }

  /** Checks the number of guests again, after one was mounted, loaded or hidden. */
  reschedule(): void {
    const { tabs, limit, requestSuspension } = this.#deps;
    const mounted = tabs.all().filter((tab) => tabs.guestOf(tab) && !this.isSuspending(tab));
    // A page stays while it loads, is shown or is in use. One that its opener has written could not be loaded again.
    const idle = mounted
      .filter((tab) => !tab.presented && tab.loadState !== 'loading' && !isWritten(tab))
      .filter((tab) => !tabs.guestOf(tab)?.isInUse)
      .toSorted((a, b) => a.lastPresentedAt - b.lastPresentedAt);
    for (const tab of idle.slice(0, Math.max(0, mounted.length - limit))) {
      const { tabId, guestGeneration, webContentsId, windowId } = tab;
      const timer = setTimeout(() => this.#suspending.delete(tabId), answerTimeoutMs);
      this.#suspending.set(tabId, timer.unref());
      const ids = { tabId, guestGeneration, webContentsId: webContentsId! };
      requestSuspension({ ...sessionRefOf(tab), ...ids }, windowId);
    }
  }

  dispose(): void {
    for (const timer of this.#suspending.values()) clearTimeout(timer);
    this.#suspending.clear();
  }
}

function isWritten({ loadState, url, displayOrigin }: InAppBrowserTab): boolean {
  return loadState === 'loaded' && !url && !displayOrigin;
}
