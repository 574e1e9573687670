import type { Guest } from '#platform/shell/guests/api.ts';
import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';
import { isGuestBootstrapUrl } from '#shared/in-app-browser/guest-bootstrap.ts';
import type { BrowserResult } from '#shared/in-app-browser/records.ts';
import type { PageIdentities } from '../sites/page-identity.ts';
import { fail } from '../tabs/failures.ts';
import type { TabAdmission, TabRequest } from '../tabs/tab-admission.ts';
import { loopbackOriginOf } from '../tabs/tab-opening.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import type { BrowserWindow, InAppBrowserTab } from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';
import { loadPage } from './load-page.ts';
import type { ManagedPages } from './managed-navigation.ts';
import { beginLoading, settleUnchangedPage } from './navigation-state.ts';

interface Deps {
  tabs: TabStore;
  admission: TabAdmission;
  publisher: TabPublisher;
  identities: PageIdentities;
  managedPages: ManagedPages;
  /** Loads the tab's page into a guest that has shown none yet. */
  loadFirstPage: (tab: InAppBrowserTab, guest: Guest) => Promise<void>;
}

/** "recover" reloads a crashed page without the user, and so never sends a form again. */
export type HistoryCommand = 'back' | 'forward' | 'reload' | 'recover' | 'stop';

const isManaged = fail('access_denied', 'The browser content owner controls this page');

/** Carries out what the user does with the address bar and its buttons. */
export class PageNavigation {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Shows the typed address. A tab without a guest loads it when it is mounted. */
  navigate(request: TabRequest & { url: string }, window: BrowserWindow): BrowserResult {
    const { admission, managedPages, tabs, identities, publisher } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    if (managedPages.get(record)) return isManaged;
    const url = normalizeInAppBrowserUrl(request.url);
    if (url === undefined) return fail('invalid_argument', 'The address cannot be shown');
    record.loopbackOrigin = loopbackOriginOf(url);
    record.navigationSeq += 1;
    record.pendingUrl = url;
    leaveLocalFile(record);
    const guest = tabs.guestOf(record);
    if (!guest) {
      // It may be about to open.
      beginLoading(record);
    } else {
      const options = record.loopbackOrigin ? { mayUseLoopback: true } : {};
      identities.runWithPageIdentity(record, () =>
        loadPage(record, guest, url, options, publisher),
      );
    }
    return { ok: true, snapshot: publisher.publish(record) };
  }

  async command(
    request: TabRequest & { command: HistoryCommand },
    window: BrowserWindow,
  ): Promise<BrowserResult> {
    const { admission, publisher } = this.#deps;
    if (request.command === 'stop') return this.#stop(request, window);
    const admitted = admission.requireGuest(request, window);
    if (!admitted.ok) return admitted;
    const { record, contents } = admitted;
    record.navigationSeq += 1;
    await this.#run(request.command, record, contents);
    return { ok: true, snapshot: publisher.describe(record) };
  }

  async #stop(request: TabRequest, window: BrowserWindow): Promise<BrowserResult> {
    const { admission, tabs, publisher } = this.#deps;
    const admitted = admission.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    const guest = tabs.guestOf(record);
    record.navigationSeq += 1;
    await guest?.stop();
    if (record.loadState === 'loading') {
      // An interrupted load changes nothing by itself. Without a guest, the address waits for a reload.
      if (guest) settleUnchangedPage(record);
      else record.loadState = 'idle';
      publisher.publish(record);
    }
    return { ok: true, snapshot: publisher.describe(record) };
  }

  async #run(
    command: Exclude<HistoryCommand, 'stop'>,
    tab: InAppBrowserTab,
    guest: Guest,
  ): Promise<void> {
    const { managedPages, identities, loadFirstPage } = this.#deps;
    if (command === 'recover') {
      if (!guest.answersForm) await this.#run('reload', tab, guest);
      return;
    }
    if (command === 'reload' && isGuestBootstrapUrl(guest.address)) {
      await loadFirstPage(tab, guest);
      return;
    }
    const managed = managedPages.get(tab);
    await identities.runWithPageIdentity(tab, async () => {
      if (command === 'reload' && managed) await managedPages.reload(tab, guest, managed);
      else await guest[command]();
    });
  }
}

/** A local document's address is worthless once the user has gone elsewhere. */
function leaveLocalFile(tab: InAppBrowserTab): void {
  tab.localFile?.close?.();
  tab.localFile = undefined;
}
