import type {
  Guest,
  GuestLoadFailure,
  GuestNavigation,
  GuestWindowRequest,
} from '#platform/shell/guests/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';
import { isGuestBootstrapUrl } from '#shared/in-app-browser/guest-bootstrap.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { LocalDocuments } from '../documents/local-documents.ts';
import type { InAppBrowserTab } from '../tabs/tab-record.ts';
import { showsLocalFile } from '../tabs/tab-record.ts';
import type { TabPublisher } from '../tabs/tab-publisher.ts';
import type { ExternalLinks } from './external-links.ts';
import type { GuestBudget } from './guest-budget.ts';
import type { GuestClosing } from './guest-closing.ts';
import {
  canNavigateManagedPage,
  type ManagedPageState,
  projectManagedLocation,
} from './managed-page.ts';
import {
  beginLoading,
  commitLocation,
  fallbackTitle,
  settleUnchangedPage,
  showsCommittedPage,
  synchronizeNavigationState,
} from './navigation-state.ts';

export interface GuestHooksDeps {
  publisher: TabPublisher;
  budget: GuestBudget;
  closing: GuestClosing;
  links: Pick<ExternalLinks, 'follow'>;
  documents: Pick<LocalDocuments, 'isArtifactResourceUrl'>;
  openLocalDocumentLink: (tab: InAppBrowserTab, url: string) => Promise<void>;
  openWindow: (request: GuestWindowRequest) => void;
  /** Resets what belongs to the page's former document. */
  resetNavigation: (tab: InAppBrowserTab) => void;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

const ERR_ABORTED = -3;
const maxTitleLength = 500;
/** An icon can be a data address. It is sent with every change of the session. */
const maxIconLength = 32 * 1024;

/** Decides where a guest may go, and keeps its tab in step with what it shows. */
class GuestHooks {
  readonly #tab: InAppBrowserTab;
  readonly #guest: Guest;
  readonly #managed: ManagedPageState | undefined;
  readonly #deps: GuestHooksDeps;
  #publishedState = '';
  /** False until the guest loads its first page. */
  #hasStarted: boolean;

  constructor(
    tab: InAppBrowserTab,
    guest: Guest,
    managed: ManagedPageState | undefined,
    deps: GuestHooksDeps,
  ) {
    this.#tab = tab;
    this.#guest = guest;
    this.#managed = managed;
    this.#deps = deps;
    this.#hasStarted = !isGuestBootstrapUrl(guest.address);
  }

  decide(navigation: GuestNavigation): 'allow' | 'block' {
    if (this.#deps.closing.isClosing(this.#guest)) return 'block';
    const { url, isMainFrame, isRedirect, hasUserGesture } = navigation;
    // A frame may show what its page embeds. Only where a server sends it from there is checked.
    if (!isMainFrame && (!isRedirect || this.#managed)) return 'allow';
    if (this.#managed) return canNavigateManagedPage(this.#managed, url) ? 'allow' : 'block';
    // A document must not send away in an address by itself what the agent has written into it.
    const leavesDocument =
      showsLocalFile(this.#tab) && !isRedirect && !this.#deps.documents.isArtifactResourceUrl(url);
    if (leavesDocument && !hasUserGesture) return 'block';
    if (this.#mayShow(url)) return 'allow';
    this.#openElsewhere(navigation);
    return 'block';
  }

  onStarted({ url, isMainFrame }: { url: string; isMainFrame: boolean }): void {
    const tab = this.#tab;
    const managed = this.#managed;
    this.#deps.resetNavigation(tab);
    if (!isMainFrame || isGuestBootstrapUrl(url)) return;
    this.#hasStarted = true;
    this.#deps.budget.cancelSuspension(tab);
    tab.navigationSnapshot = undefined;
    if (managed) {
      managed.reload = undefined;
      managed.failedUrl = undefined;
      const location = projectManagedLocation(managed, url);
      tab.pendingUrl = location.url ?? null;
      tab.displayOrigin = location.displayOrigin;
    } else {
      tab.pendingUrl = url;
    }
    tab.faviconUrl = null;
    beginLoading(tab);
    this.#deps.publisher.publish(tab);
  }

  onCommitted(url: string): void {
    if (isGuestBootstrapUrl(url)) return;
    commitLocation(this.#tab, this.#managed, url);
    this.#tab.title = '';
    this.#deps.publisher.publishAndSave(this.#tab);
  }

  onNavigatedInPage(url: string): void {
    const tab = this.#tab;
    if (this.#managed) {
      this.#managed.reload = undefined;
      this.#managed.failedUrl = undefined;
    }
    commitLocation(tab, this.#managed, url);
    if (!this.#guest.isLoading) {
      tab.pendingUrl = null;
      if (tab.loadState === 'loading') tab.loadState = 'loaded';
    }
    synchronizeNavigationState(tab);
    this.#deps.publisher.publishAndSave(tab);
  }

  onFinished(): void {
    const tab = this.#tab;
    if (isGuestBootstrapUrl(this.#guest.address) || this.#managed?.reload) return;
    if (tab.loadState !== 'failed' && tab.loadState !== 'crashed') {
      tab.loadState = 'loaded';
      tab.pendingUrl = null;
      tab.title ||= this.#guest.title || fallbackTitle(tab.url);
      synchronizeNavigationState(tab);
      this.#deps.publisher.publishAndSave(tab);
    }
    this.#deps.budget.reschedule();
  }

  onFailed({ url, errorCode, errorDescription }: GuestLoadFailure): void {
    const tab = this.#tab;
    const { publisher, budget, log } = this.#deps;
    const details = { tabId: tab.tabId, navigationSeq: tab.navigationSeq, errorCode };
    if (errorCode === ERR_ABORTED) {
      log.info('In-app browser navigation interrupted', details);
      return;
    }
    if (this.#managed && isGuestBootstrapUrl(url)) return;
    tab.loadState = 'failed';
    if (this.#managed) {
      const location = projectManagedLocation(this.#managed, url);
      this.#managed.failedUrl = location.url;
      tab.url = location.url ?? tab.pendingUrl ?? tab.url;
      tab.displayOrigin = location.displayOrigin;
    } else {
      tab.url = normalizeInAppBrowserUrl(url) ?? tab.pendingUrl ?? tab.url;
    }
    tab.pendingUrl = null;
    tab.errorCode = errorCode;
    tab.errorDescription = this.#managed ? null : errorDescription;
    publisher.publish(tab);
    budget.reschedule();
    log.warn('In-app browser page failed to load', details);
  }

  onLeaveAnswered({ hasLeft }: { hasLeft: boolean }): void {
    const tab = this.#tab;
    if (hasLeft || tab.loadState !== 'loading') return;
    if (!showsCommittedPage(tab, this.#managed, this.#guest)) return;
    if (this.#managed) tab.displayOrigin = this.#managed.committedDisplayOrigin;
    settleUnchangedPage(tab);
    synchronizeNavigationState(tab);
    this.#deps.publisher.publish(tab);
  }

  onStateChanged(): void {
    const tab = this.#tab;
    // A link to a download starts a load that ends without a new page.
    const hasEnded = this.#hasStarted && tab.loadState === 'loading' && !this.#guest.isLoading;
    if (hasEnded && showsCommittedPage(tab, this.#managed, this.#guest)) {
      settleUnchangedPage(tab);
      tab.title ||= fallbackTitle(tab.url);
    }
    const { canGoBack, canGoForward } = this.#guest;
    const state = [tab.loadState, canGoBack, canGoForward].join();
    if (state !== this.#publishedState) this.#deps.publisher.publish(tab);
    this.#publishedState = state;
  }

  onCrashed(): void {
    this.#tab.loadState = 'crashed';
    this.#tab.pendingUrl = null;
    this.#deps.publisher.publish(this.#tab);
  }

  onNewWindow(request: GuestWindowRequest): void {
    const { url, hasUserGesture } = request;
    // Pages may open windows only when the user clicks, as in every browser.
    if (this.#managed || !hasUserGesture) return;
    // This accepts the window before it returns, as the shell requires.
    // Sites make documents such as invoices themselves, and open them at a "blob:" address of their own.
    const isContent = /^about:blank(?:#|$)/.test(url);
    if (isContent || this.#mayShow(url.replace(/^blob:/, ''))) this.#deps.openWindow(request);
    else this.#openElsewhere({ url, hasUserGesture, isMainFrame: true, isRedirect: false });
  }

  onTitle(title: string): void {
    if (isGuestBootstrapUrl(this.#guest.address)) return;
    this.#tab.title = title.slice(0, maxTitleLength);
    this.#deps.publisher.publish(this.#tab);
  }

  onFavicon(faviconUrl: string | null): void {
    this.#tab.faviconUrl = faviconUrl && faviconUrl.length > maxIconLength ? null : faviconUrl;
    this.#deps.publisher.publish(this.#tab);
  }

  #mayShow(url: string): boolean {
    const { localFile } = this.#tab;
    if (localFile?.address && url.replace(/#.*/s, '') === localFile.address) return true;
    if (this.#deps.documents.isArtifactResourceUrl(url)) return false;
    return normalizeInAppBrowserUrl(url) !== undefined;
  }

  #openElsewhere({ url, hasUserGesture, isRedirect }: GuestNavigation): void {
    const { documents, links, openLocalDocumentLink } = this.#deps;
    const tab = this.#tab;
    const isLocalFile = showsLocalFile(tab);
    const ignoreFailure = (): void => {};
    if (documents.isArtifactResourceUrl(url)) {
      if (isLocalFile) void openLocalDocumentLink(tab, url).catch(ignoreFailure);
      return;
    }
    // A web address that is refused here, such as a disguised one of this machine, is no safer in another browser.
    if (isLocalFile || isRedirect || /^https?:/i.test(url)) return;
    const site = fallbackTitle(tab.committedUrl);
    const link = { url, hasUserGesture, windowId: tab.windowId, site };
    void links.follow(link).catch(ignoreFailure);
  }
}

/** Follows the guest for as long as `isCurrent` holds. Disposing removes the hooks. */
export function installGuestHooks(
  tab: InAppBrowserTab,
  guest: Guest,
  managed: ManagedPageState | undefined,
  isCurrent: () => boolean,
  deps: GuestHooksDeps,
): Dispose {
  const hooks = new GuestHooks(tab, guest, managed, deps);
  const whileCurrent =
    <Event>(handle: (event: Event) => void) =>
    (event: Event): void => {
      if (isCurrent() && !deps.closing.isClosing(guest)) handle(event);
    };
  const disposals = [
    guest.onNavigate((navigation) => (isCurrent() ? hooks.decide(navigation) : 'block')),
    guest.onNavigationStarted(whileCurrent((event) => hooks.onStarted(event))),
    guest.onNavigated(whileCurrent((url) => hooks.onCommitted(url))),
    guest.onNavigatedInPage(whileCurrent((url) => hooks.onNavigatedInPage(url))),
    guest.onLoaded(whileCurrent(() => hooks.onFinished())),
    guest.onLoadFailed(whileCurrent((failure) => hooks.onFailed(failure))),
    guest.onLeaveAnswered(whileCurrent((answer) => hooks.onLeaveAnswered(answer))),
    guest.onCrashed(whileCurrent(() => hooks.onCrashed())),
    guest.onTitle(whileCurrent((title) => hooks.onTitle(title))),
    guest.onFavicon(whileCurrent((url) => hooks.onFavicon(url))),
    guest.onStateChanged(whileCurrent(() => hooks.onStateChanged())),
    guest.onNewWindow(whileCurrent((request) => hooks.onNewWindow(request))),
  ];
  return () => disposeAll(disposals);
}
