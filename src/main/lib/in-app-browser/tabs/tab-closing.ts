import type { Guest } from '#platform/shell/guests/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { BrowserResult } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BrowserEvents } from '../browser-events.ts';
import type { GuestClosing } from '../guests/guest-closing.ts';
import type { ManagedPages } from '../guests/managed-navigation.ts';
import { cancelManagedReload, synchronizeNavigationState } from '../guests/navigation-state.ts';
import type { SessionSnapshots } from '../restore/session-snapshots.ts';
import { fail } from './failures.ts';
import type { TabAdmission, TabRequest } from './tab-admission.ts';
import type { TabPublisher } from './tab-publisher.ts';
import { type BrowserWindow, type InAppBrowserTab, isGuestOf } from './tab-record.ts';
import type { TabStore } from './tab-store.ts';

interface Deps {
  tabs: TabStore;
  events: BrowserEvents;
  admission: TabAdmission;
  publisher: TabPublisher;
  snapshots: SessionSnapshots;
  closing: GuestClosing;
  managedPages: ManagedPages;
  mayClose: (guest: Guest) => Promise<boolean>;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Closes single tabs. */
export class TabClosing {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async closeInAppBrowserTab(request: TabRequest, window?: BrowserWindow): Promise<BrowserResult> {
    const { tabs, events, admission, closing, managedPages, mayClose, log } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    const open = tabs.guestOf(record);
    if (open && !(await mayClose(open))) {
      return fail('access_denied', 'The page has asked to stay open');
    }
    cancelManagedReload(record, managedPages.get(record));
    const isSaved = this.#save(record, record.tabId);
    const guest = tabs.guestOf(record);
    try {
      if (guest) await closing.close(guest);
    } catch (error) {
      const details = { tabId: record.tabId, error: errorMessage(error) };
      log.warn('Failed to close in-app browser page', details);
      if (isSaved && !this.#save(record)) {
        log.warn('Failed to restore browser page after close rejection', details);
      }
      this.reconcileBlankAfterCloseFailure(record, guest!);
      return fail('internal_error', 'The page could not be closed; retry the operation');
    }
    this.remove(record);
    const snapshot = this.#deps.publisher.publish(record);
    // The window needs the binding to hear of its last tab.
    if ('cloudSource' in record && snapshot.tabs.length === 0) {
      events.cloudWindows.delete(getInAppBrowserSessionKey(record));
    }
    return { ok: true, snapshot };
  }

  /** Removes a tab whose guest is closed. */
  remove(tab: InAppBrowserTab): void {
    this.#deps.tabs.removeInAppBrowserTab(tab.tabId);
    tab.localFile?.close?.();
  }

  /** Turns a tab into a blank one if its close has failed after the page was unloaded. */
  reconcileBlankAfterCloseFailure(tab: InAppBrowserTab, guest: Guest): void {
    if (!isGuestOf(tab, guest) || guest.address !== 'about:blank') return;
    const managed = this.#deps.managedPages.get(tab);
    if (managed) {
      managed.committedDisplayOrigin = null;
      tab.displayOrigin = null;
    }
    const blank = { url: '', committedUrl: '', pendingUrl: null, title: '', faviconUrl: null };
    Object.assign(tab, { ...blank, loadState: 'idle' });
    synchronizeNavigationState(tab);
    this.#deps.publisher.publish(tab);
    this.#save(tab);
  }

  /** A full or read-only disk must not keep a tab open. What could not be saved is saved later. */
  #save(session: InAppBrowserSessionRef, omittedTabId?: string): boolean {
    try {
      this.#deps.snapshots.persistRestoreEntries(session, true, omittedTabId);
      return true;
    } catch (error) {
      const details = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to persist in-app browser restore entries', details);
      return false;
    }
  }
}
