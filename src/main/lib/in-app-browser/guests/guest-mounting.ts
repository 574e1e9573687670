import type { Guest, Guests, GuestSession } from '#platform/shell/guests/api.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { createInAppBrowserGuestBootstrapUrl } from '#shared/in-app-browser/guest-bootstrap.ts';
import type { BrowserFailure, BrowserResult } from '#shared/in-app-browser/records.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { documentScript, type LocalDocuments } from '../documents/local-documents.ts';
import type { PageIdentities } from '../sites/page-identity.ts';
import type { SiteSessionProfile } from '../sites/site-identity.ts';
import type { SiteSessions } from '../sites/site-sessions.ts';
import { verifyInAppBrowserGuest } from '../sites/verify-guest.ts';
import {
  bindingHasChanged,
  fail,
  generationHasChanged,
  noHostWindow,
  pageIsClosing,
} from '../tabs/failures.ts';
import type { TabAdmission, TabRequest } from '../tabs/tab-admission.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import {
  type BrowserWindow,
  type InAppBrowserTab,
  isGuestOf,
  sessionRefOf,
  showsLocalFile,
} from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';
import type { GuestBudget } from './guest-budget.ts';
import type { GuestClosing } from './guest-closing.ts';
import { loadPage } from './load-page.ts';
import type { ManagedPages } from './managed-navigation.ts';
import { beginLoading } from './navigation-state.ts';

export interface GuestReport {
  guestGeneration: number;
  webContentsId: number;
}

interface Deps {
  guests: Pick<Guests, 'create' | 'session'>;
  tabs: TabStore;
  admission: TabAdmission;
  publisher: TabPublisher;
  budget: GuestBudget;
  closing: GuestClosing;
  identities: PageIdentities;
  sites: SiteSessions;
  documents: LocalDocuments;
  managedPages: ManagedPages;
  getProfile: () => SiteSessionProfile;
  installHooks: (tab: InAppBrowserTab, guest: Guest) => Dispose;
  removeTab: (tab: InAppBrowserTab) => void;
  refreshPresentation: (tab: InAppBrowserTab) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Creates the guests that show tabs, and takes them away again. */
export class GuestMounting {
  readonly #deps: Deps;
  readonly #mounting = new SingleFlight<string, BrowserFailure | undefined>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Creates the tab's guest, unless it has one, and loads its page. */
  async mount(
    request: TabRequest & { guestGeneration?: number },
    window: BrowserWindow,
  ): Promise<BrowserResult> {
    const { admission, publisher } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    if ((request.guestGeneration ?? record.guestGeneration) !== record.guestGeneration) {
      return generationHasChanged;
    }
    const failure = await this.#mounting.run(record.tabId, () => this.#create(record, window));
    return failure ?? { ok: true, snapshot: publisher.describe(record) };
  }

  /**
   * Binds a guest to its tab. Returns false if the guest belongs to another window or partition. A window that a page
   * has opened may close itself, and its tab goes with it.
   */
  bind(tab: InAppBrowserTab, guest: Guest, window: BrowserWindow, isPopup = false): boolean {
    const { tabs, closing, installHooks, removeTab, log } = this.#deps;
    const { partition } = this.#deps.getProfile();
    tabs.addGuest(guest);
    const host = { page: window.page, isClosed: window.isClosed };
    const findGuest = (id: number): Guest | undefined => tabs.findGuest(id);
    if (!verifyInAppBrowserGuest(guest.id, partition, host, { findGuest, log })) {
      tabs.removeGuest(guest);
      return false;
    }
    tab.webContentsId = guest.id;
    tab.guestState = 'live';
    const removeHooks = installHooks(tab, guest);
    guest.onClosed(() => {
      removeHooks();
      tabs.removeGuest(guest);
      if (closing.isClosing(guest) || tabs.get(tab.tabId) !== tab) return;
      if (isPopup && !window.isClosed) removeTab(tab);
      else if (tab.webContentsId === guest.id) this.release(tab);
      this.#deps.publisher.publish(tab);
    });
    return true;
  }

  /** Records that a tab's guest is gone. The page reports it after the guest's view has failed. */
  detachInAppBrowserGuest(request: TabRequest & GuestReport, window: BrowserWindow): BrowserResult {
    const { admission, tabs, publisher } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    if (request.guestGeneration !== record.guestGeneration) return generationHasChanged;
    if (request.webContentsId !== record.webContentsId) return bindingHasChanged;
    if (record.webContentsId === null || tabs.guestOf(record)) {
      return { ok: true, snapshot: publisher.describe(record) };
    }
    this.release(record);
    return { ok: true, snapshot: publisher.publish(record) };
  }

  /**
   * Closes a tab's guest to free its memory, unless the page is in use. The tab stays and is loaded again when it is
   * shown.
   */
  async suspendGuest(
    request: TabRequest & GuestReport,
    window: BrowserWindow,
  ): Promise<BrowserResult> {
    const { admission, tabs, closing, budget } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    const guest = tabs.guestOf(record);
    // It was shown again in the meantime.
    const isWanted = record.presented;
    if (guest?.id === request.webContentsId && !isWanted) {
      await closing.closeIfIdle(guest);
      if (!guest.isClosed) {
        budget.cancelSuspension(record);
        budget.reschedule();
      }
    }
    return this.detachInAppBrowserGuest(request, window);
  }

  setInAppBrowserGuestPresentation(
    request: TabRequest & GuestReport & { presented: boolean },
    window: BrowserWindow,
  ): BrowserResult {
    const { admission, tabs, publisher, budget, refreshPresentation } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    if (request.guestGeneration !== record.guestGeneration) return generationHasChanged;
    if (request.webContentsId !== record.webContentsId || !tabs.guestOf(record)) {
      return bindingHasChanged;
    }
    if (request.presented) budget.cancelSuspension(record);
    if (request.presented !== record.presented) {
      record.lastPresentedAt = Date.now();
      record.presented = request.presented;
      refreshPresentation(record);
    }
    budget.reschedule();
    return { ok: true, snapshot: publisher.publish(record) };
  }

  /** Called when a window's page unloads. The next one says again which guests it shows. */
  onHostUnloaded(window: BrowserWindow): void {
    const { tabs, budget } = this.#deps;
    for (const tab of tabs.all()) if (tab.windowId === window.id) tab.presented = false;
    budget.reschedule();
  }

  /** Closes the tab's guest. The tab stays and loads its page again when it is mounted. */
  async unmount(tab: InAppBrowserTab): Promise<void> {
    const guest = this.#deps.tabs.guestOf(tab);
    if (!guest) return;
    await this.#deps.closing.close(guest);
    this.release(tab);
  }

  /** Frees the tab for a new guest. Reports about the former one are refused from now on. */
  release(tab: InAppBrowserTab): void {
    this.#deps.budget.cancelSuspension(tab);
    tab.guestGeneration += 1;
    tab.guestState = 'pending';
    tab.webContentsId = null;
    tab.presented = false;
  }

  async #create(tab: InAppBrowserTab, window: BrowserWindow): Promise<BrowserFailure | undefined> {
    const { guests, tabs, sites, closing, managedPages, publisher, budget, log } = this.#deps;
    if (tabs.guestOf(tab)) return undefined;
    // The guest was lost without a report, for example with the page that showed it.
    if (tab.webContentsId !== null) this.release(tab);
    this.#announceLoad(tab);
    const { partition } = this.#deps.getProfile();
    const { tabId, guestGeneration, identityGeneration } = tab;
    const url = createInAppBrowserGuestBootstrapUrl({
      ...sessionRefOf(tab),
      tabId,
      guestGeneration,
      identityGeneration,
    });
    let guest: Guest;
    try {
      const session = await guests.session(partition);
      await sites.prepareSession(session, partition);
      if (window.isClosed) return noHostWindow;
      guest = await guests.create({ host: window.page, slot: tabId, partition, url });
    } catch (error) {
      log.warn('Failed to open a guest for a browser page', { tabId, error: errorMessage(error) });
      tab.loadState = 'idle';
      publisher.publish(tab);
      return fail('internal_error', 'The page could not be shown; retry the operation');
    }
    const isExpected = tabs.get(tabId) === tab && tab.guestGeneration === guestGeneration;
    if (!isExpected || !this.bind(tab, guest, window)) {
      await closing.close(guest);
      return isExpected ? bindingHasChanged : pageIsClosing;
    }
    publisher.publish(tab);
    budget.reschedule();
    // The user may have stopped the page in the meantime.
    if (managedPages.get(tab) || tab.loadState === 'loading') await this.loadFirstPage(tab, guest);
    return undefined;
  }

  /** Loads the tab's page into a guest that has shown none yet. */
  async loadFirstPage(tab: InAppBrowserTab, guest: Guest): Promise<void> {
    const session = await this.#deps.guests.session(guest.partition);
    await this.#deps.identities.runWithPageIdentity(tab, () =>
      this.#loadFirstPage(tab, guest, session),
    );
  }

  /** Shows that the page loads. The browser of the guests may need seconds to start. */
  #announceLoad(tab: InAppBrowserTab): void {
    const { managedPages, publisher } = this.#deps;
    const hasPage = tab.pendingUrl || tab.url || tab.localFile;
    if (!hasPage || managedPages.get(tab)) return;
    beginLoading(tab);
    publisher.publish(tab);
  }

  async #loadFirstPage(tab: InAppBrowserTab, guest: Guest, session: GuestSession): Promise<void> {
    const { documents, managedPages, publisher } = this.#deps;
    const managed = managedPages.get(tab);
    if (managed) {
      managedPages.dispatchManagedNavigation(tab, guest, managed);
      return;
    }
    let url = tab.pendingUrl ?? tab.url;
    if (tab.localFile && showsLocalFile(tab)) {
      try {
        await guest.addScript(documentScript);
        url = await documents.open(tab.localFile, guest.partition, session);
      } catch (error) {
        tab.loadState = 'failed';
        tab.errorDescription = errorCode(error) ?? 'FILE_NOT_FOUND';
        publisher.publish(tab);
        return;
      }
    }
    if (!url || !isGuestOf(tab, guest)) return;
    tab.pendingUrl = url;
    const mayUseLoopback =
      tab.loopbackOrigin !== undefined && url.startsWith(`${tab.loopbackOrigin}/`);
    const options = { ...tab.loadOptions, ...(mayUseLoopback && { mayUseLoopback }) };
    tab.loadOptions = undefined;
    loadPage(tab, guest, url, options, publisher);
  }
}
