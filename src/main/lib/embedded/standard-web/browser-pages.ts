import type { InAppBrowser } from '#main/lib/in-app-browser/in-app-browser.ts';
import type { InAppBrowserTab } from '#main/lib/in-app-browser/tabs/tab-record.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import type { ShellWindow } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { StandardWebCloseDecision, StandardWebSource } from '#shared/standard-web/opening.ts';
import {
  BrowserPageSdkAdmission,
  type ObservedSdkPage,
  type SdkBinding,
} from './browser-page-sdk.ts';
import { DocumentPort } from './document-port.ts';
import type {
  BrowserContainer,
  StandardWebOpenings,
  StandardWebTicket,
  TicketOwner,
} from './openings.ts';

interface Deps {
  openings: StandardWebOpenings;
  findWindow: (id: number) => ShellWindow | undefined;
  /** Asks the page that shows the tab whether it may close. */
  askClose: (ticket: StandardWebTicket, tabId: string) => Promise<StandardWebCloseDecision>;
  /** The set of connected pages of a window has changed. */
  onPagesChanged: (windowId: number) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

interface BusinessPage extends ObservedSdkPage {
  readonly tab: InAppBrowserTab;
  readonly port: DocumentPort;
}

/** Connects the pages of the in-app browser that belong to business applications. */
export class BusinessBrowserPages {
  readonly #deps: Deps;
  readonly #admission: BrowserPageSdkAdmission<BusinessPage>;
  /** The lines of tabs whose page has not opened yet. */
  readonly #ports = new Map<string, DocumentPort>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#admission = new BrowserPageSdkAdmission(deps);
  }

  /** Follows the in-app browser until disposed. */
  follow(browser: InAppBrowser): Dispose {
    const observed = new Map<Guest, Dispose>();
    const disposals = [
      this.#admission.setAdapter((page, isCurrent) => this.#connect(browser, page, isCurrent)),
      browser.onGuestMounted(({ tab, guest, isCurrent }) => {
        const { allowedOrigins } = this.#deps.openings;
        if (allowedOrigins.length === 0) return;
        const port = this.#ports.get(tab.tabId) ?? new DocumentPort();
        this.#ports.delete(tab.tabId);
        port.attach(guest, allowedOrigins).catch((error: unknown) => {
          this.#deps.log.warn('Failed to prepare a browser page', { error: errorMessage(error) });
        });
        const container = this.#deps.openings.findByContainer(tab.tabId);
        if (container?.container) {
          container.container.guest = guest;
          this.#deps.openings.bindBrowserGuest(container);
          return;
        }
        port.onRequested = () => void this.#admission.requestBrowserSdkPage(guest);
        const page = {
          guest,
          tabId: tab.tabId,
          tab,
          port,
          current: isCurrent,
          presented: () => tab.presented,
          activate: () => browser.activation.activateTabForPage(tab),
          runInContext: <Result>(work: () => Result) =>
            browser.identities.runWithPageIdentity(tab, work),
        };
        observed.set(guest, this.#admission.observeBrowserSdkPage(page));
        guest.onClosed(() => observed.delete(guest));
      }),
      browser.attachPageSdk({
        refreshPresentation: ({ windowId }) => this.#deps.onPagesChanged(windowId),
        resetNavigation: () => {},
        // The windows of a page are tabs, which stay open when the user closes it.
        disposePopups: () => {},
        mayClose: async (guest) =>
          (await this.#admission.prepareBrowserSdkPageCloseDecision(guest)) !== 'cancelled',
      }),
    ];
    return () => {
      disposeAll(disposals);
      for (const stop of observed.values()) stop();
    };
  }

  /** Opens a tab for the ticket's page. */
  async openContainer(
    browser: InAppBrowser,
    ticket: StandardWebTicket,
    toPublicUrl: (url: string) => string | undefined,
  ): Promise<BrowserContainer | undefined> {
    const session = sessionOf(ticket.source.target);
    const { window } = ticket.owner;
    const port = new DocumentPort();
    const opened = await browser.opening.createInAppBrowserTab(session, window, undefined, {
      managed: {
        handlesDownloads: false,
        canNavigate: (url) => /^https:/i.test(url),
        toPublicUrl,
      },
      current: () => !ticket.closing,
      isWindowLocal: true,
    });
    const tab = opened.ok ? browser.tabs.get(opened.tabId) : undefined;
    const state = tab && browser.managedPages.get(tab);
    if (!tab || !state) return undefined;
    const { tabId } = tab;
    this.#ports.set(tabId, port);
    return {
      scopeId: getInAppBrowserSessionKey(session),
      tabId,
      port,
      navigate: (url, displayUrl) =>
        browser.managedPages.navigateManagedPage(tab, state, { url, displayUrl }),
      release: () => {
        this.#ports.delete(tabId);
        if (browser.tabs.get(tabId) !== tab || window.isClosed) return;
        void browser.tabClosing.closeInAppBrowserTab({ ...session, tabId }, window);
      },
    };
  }

  async #connect(
    browser: InAppBrowser,
    { tab, guest, port }: BusinessPage,
    isCurrent: () => boolean,
  ): Promise<SdkBinding | undefined> {
    const { openings, findWindow, askClose, onPagesChanged } = this.#deps;
    const window = findWindow(tab.windowId);
    const isBusiness = openings.matchUrl(guest.address).type === 'matched';
    // A page that never asks for the application needs no ticket.
    if (!window || !isBusiness || port.requestedBy === undefined) return undefined;
    const owner: TicketOwner = {
      window,
      page: window.page,
      get isCurrent() {
        return !window.isClosed;
      },
    };
    const subChatId = 'subChatId' in tab ? tab.subChatId : undefined;
    const { tabId, windowId } = tab;
    const ticket = await openings.lend(
      { guest, port, tabId, subChatId, isCurrent, isPresented: () => tab.presented },
      owner,
      {
        target: subChatId === undefined ? (tab as StandardWebSource) : { chatId: '', subChatId },
        assertCurrent: () => browser.identities.runWithPageIdentity(tab, () => {}),
      },
    );
    onPagesChanged(windowId);
    return {
      dispose: () => {
        const request = (): void => void this.#admission.requestBrowserSdkPage(guest);
        port.onRequested = request;
        onPagesChanged(windowId);
        // The next document may have asked while the former one was being connected.
        openings.release(ticket.descriptor.id).then(
          () => port.requestedBy !== undefined && request(),
          () => {},
        );
      },
      prepareClose: () => (ticket.admitted ? askClose(ticket, tabId) : Promise.resolve(true)),
    };
  }
}

function sessionOf(source: StandardWebSource): InAppBrowserSessionRef {
  return 'subChatId' in source
    ? { subChatId: source.subChatId }
    : { cloudSource: source.cloudSource };
}
