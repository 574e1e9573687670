import type { InAppBrowserSessionSnapshot } from '#shared/in-app-browser/records.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';
import type { BrowserEvents } from '../browser-events.ts';
import type { SessionSnapshots } from '../restore/session-snapshots.ts';
import type { TabStore } from './tab-store.ts';

interface Deps {
  tabs: TabStore;
  snapshots: SessionSnapshots;
  events: BrowserEvents;
  peekIdentityGeneration: () => number;
}

/** Sends a session's new state to the window that shows it. */
export class TabPublisher {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Records a change of the session or one of its tabs, and sends and returns the new snapshot. */
  publish(session: InAppBrowserSessionRef & { windowId?: number }): InAppBrowserSessionSnapshot {
    const { tabs, events } = this.#deps;
    tabs.advance(session);
    const snapshot = this.describe(session);
    events.emit({ type: 'session-snapshot', snapshot }, session.windowId);
    return snapshot;
  }

  /** Like `publish`, for a change that has to come back after a restart. */
  publishAndSave(
    session: InAppBrowserSessionRef & { windowId?: number },
  ): InAppBrowserSessionSnapshot {
    this.#deps.snapshots.persistRestoreEntries(session);
    return this.publish(session);
  }

  describe(session: InAppBrowserSessionRef): InAppBrowserSessionSnapshot {
    const { snapshots, peekIdentityGeneration } = this.#deps;
    return snapshots.buildInAppBrowserSessionSnapshot(session, peekIdentityGeneration());
  }
}
