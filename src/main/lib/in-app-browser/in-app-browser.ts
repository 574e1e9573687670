import type {
  Guest,
  GuestPermission,
  Guests,
  GuestWindowRequest,
} from '#platform/shell/guests/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { BrowserEvents } from './browser-events.ts';
import type { CloudSources } from './cloud/task-source.ts';
import { LocalDocuments } from './documents/local-documents.ts';
import { openLocalDocumentLink } from './guests/document-links.ts';
import { BrowserDownloads } from './guests/downloads.ts';
import type { ExternalLinks } from './guests/external-links.ts';
import { GuestBudget } from './guests/guest-budget.ts';
import { GuestClosing } from './guests/guest-closing.ts';
import { installGuestHooks } from './guests/guest-hooks.ts';
import { GuestMounting } from './guests/guest-mounting.ts';
import { ManagedPages } from './guests/managed-navigation.ts';
import { PageActivation } from './guests/page-activation.ts';
import { PageNavigation } from './guests/page-navigation.ts';
import { BrowserHostCommands } from './host-commands.ts';
import { RestoreFile } from './restore/restore-file.ts';
import {
  IN_APP_BROWSER_TAB_RESIDENCY_LIMIT,
  SessionSnapshots,
} from './restore/session-snapshots.ts';
import { PageIdentities } from './sites/page-identity.ts';
import type { SiteIdentity } from './sites/site-identity.ts';
import { SiteSessions } from './sites/site-sessions.ts';
import { BrowserContentScopeRegistry } from './tabs/content-scopes.ts';
import { InlineTaskFiles } from './tabs/inline-files.ts';
import { PageRequests } from './tabs/page-requests.ts';
import { SessionLifecycle } from './tabs/session-lifecycle.ts';
import { SessionRestore } from './tabs/session-restore.ts';
import { TabAdmission } from './tabs/tab-admission.ts';
import { TabClosing } from './tabs/tab-closing.ts';
import { TabOpening } from './tabs/tab-opening.ts';
import { TabPublisher } from './tabs/tab-publisher.ts';
import {
  type BrowserWindow,
  type InAppBrowserTab,
  isGuestOf,
  type LocalFile,
  sessionRefOf,
} from './tabs/tab-record.ts';
import { TabStore } from './tabs/tab-store.ts';

/** The scripts that connect business pages to the application. They follow the life of a tab's page. */
export interface BrowserPageSdk {
  refreshPresentation(tab: InAppBrowserTab): void;
  resetNavigation(tab: InAppBrowserTab): void;
  disposePopups(tab: InAppBrowserTab): void;
  /** Asks the page before its tab closes. */
  mayClose(guest: Guest): Promise<boolean>;
}

export interface MountedGuest {
  tab: InAppBrowserTab;
  guest: Guest;
  /** Returns whether the tab still shows this guest to the identity that opened it. */
  isCurrent: () => boolean;
}

export interface InAppBrowserDeps {
  guests: Pick<Guests, 'create' | 'session'>;
  identity: SiteIdentity;
  links: Pick<ExternalLinks, 'follow'>;
  findWindow: (id: number) => BrowserWindow | undefined;
  hasConversation: (subChatId: string) => boolean;
  /** Returns the real path of a conversation's file. Throws for any other file. */
  authorizeFile: (subChatId: string, file: string) => Promise<string>;
  /** Returns the address at which the user may see what the link names, such as a page of the user's own. */
  resolveLink: (url: string) => Promise<string>;
  maySiteUse: (origin: string, permission: GuestPermission) => boolean;
  registerChromiumProxyPartition: (partition: string) => Promise<void>;
  getRestoreFilePath: () => string;
  downloadsDirectory: string;
  residencyLimit?: number;
  log: CategoryLogger;
}

/** Connects the parts of the in-app browser. The services are its interface. */
export function createInAppBrowser(deps: InAppBrowserDeps) {
  const { identity, links, findWindow, authorizeFile, log } = deps;
  const peekIdentityGeneration = (): number => identity.peekInAppBrowserIdentityGeneration();
  const getIdentityGeneration = (): number => identity.getInAppBrowserIdentityGeneration();
  const tabs = new TabStore();
  const scopes = new BrowserContentScopeRegistry();
  const inlineFiles = new InlineTaskFiles();
  const windowLocalTabs = new WeakSet<InAppBrowserTab>();
  const identities = new PageIdentities();
  const closing = new GuestClosing();
  const documents = new LocalDocuments();
  const events = new BrowserEvents({ scopes, log });
  const restoreFile = new RestoreFile({ getRestoreFilePath: deps.getRestoreFilePath, log });
  const cloudSources: CloudSources = {};
  const sdk: { current?: BrowserPageSdk } = {};
  const mounted = new Emitter<MountedGuest>();
  const snapshots = new SessionSnapshots({
    tabs,
    scopes,
    inlineFiles,
    restoreFile,
    isWindowLocal: (tab) => windowLocalTabs.has(tab),
    peekIdentityGeneration,
  });
  const publisher = new TabPublisher({ tabs, snapshots, events, peekIdentityGeneration });
  const budget = new GuestBudget({
    tabs,
    limit: deps.residencyLimit ?? IN_APP_BROWSER_TAB_RESIDENCY_LIMIT,
    requestSuspension: (input, windowId) =>
      events.emit({ type: 'guest-suspend-request', input }, windowId),
  });
  const shared = {
    tabs,
    scopes,
    inlineFiles,
    events,
    publisher,
    snapshots,
    restoreFile,
    identities,
  };
  const managedPages = new ManagedPages({ ...shared, budget, closing });
  const downloads = new BrowserDownloads({ ...shared, managedPages, ...deps });
  const admission = new TabAdmission({
    ...shared,
    getIdentityGeneration,
    findWindow,
    hasConversation: deps.hasConversation,
    isSuspending: (tab) => budget.isSuspending(tab),
    isClosing: (guest) => closing.isClosing(guest),
  });
  const opening = new TabOpening({
    ...shared,
    admission,
    managedPages,
    windowLocalTabs,
    getIdentityGeneration,
    bindGuest: (tab, guest, window) => mounting.bind(tab, guest, window, true),
  });
  const requests = new PageRequests({ opening, scopes });
  const isCurrent = (tab: InAppBrowserTab): boolean => tabs.get(tab.tabId) === tab;
  const toLocalFile = (subChatId: string, filePath: string): LocalFile => ({
    filePath,
    verifyAccess: (file) => authorizeFile(subChatId, file),
  });
  const linkDeps = {
    documents,
    identities,
    opening,
    requests,
    toLocalFile,
    isCurrent,
    findWindow,
    getPartition: (tab: InAppBrowserTab) => tabs.guestOf(tab)?.partition,
  };
  const openWindow = (tab: InAppBrowserTab, guest: Guest, request: GuestWindowRequest): void => {
    const isSourceCurrent = (): boolean => isCurrent(tab) && isGuestOf(tab, guest);
    const window = findWindow(tab.windowId);
    requests
      .openInAppBrowserTabFromPage(sessionRefOf(tab), request, window, isSourceCurrent)
      .catch((error: unknown) => {
        log.warn('Failed to open a tab for a page', { error: errorMessage(error) });
      });
  };
  const installHooks = (tab: InAppBrowserTab, guest: Guest): Dispose => {
    const isCurrentGuest = (): boolean => isCurrent(tab) && isGuestOf(tab, guest);
    mounted.emit({ tab, guest, isCurrent: isCurrentGuest });
    return installGuestHooks(tab, guest, managedPages.get(tab), isCurrentGuest, {
      publisher,
      budget,
      closing,
      links,
      documents,
      openLocalDocumentLink: (source, url) => openLocalDocumentLink(source, url, linkDeps),
      openWindow: (request) => openWindow(tab, guest, request),
      resetNavigation: (source) => sdk.current?.resetNavigation(source),
      log,
    });
  };
  const sites = new SiteSessions({
    registerChromiumProxyPartition: deps.registerChromiumProxyPartition,
    mayUse: deps.maySiteUse,
    installDownloadHook: (partition, session) => downloads.installDownloadHook(partition, session),
    log,
  });
  const mounting = new GuestMounting({
    ...shared,
    guests: deps.guests,
    admission,
    budget,
    closing,
    sites,
    documents,
    managedPages,
    getProfile: () => identity.profile,
    installHooks,
    removeTab: (tab) => {
      tabClosing.remove(tab);
      snapshots.persistRestoreEntries(tab);
    },
    refreshPresentation: (tab) => sdk.current?.refreshPresentation(tab),
    log,
  });
  const restore = new SessionRestore({
    ...shared,
    admission,
    opening,
    toLocalFile,
    releaseStaleScope: (scopeId) => scopes.releaseStale(scopeId, sessions.releaseContentScope),
    log,
  });
  const tabClosing = new TabClosing({
    ...shared,
    admission,
    closing,
    managedPages,
    mayClose: async (guest) => (await sdk.current?.mayClose(guest)) !== false,
    log,
  });
  const sessions = new SessionLifecycle({
    ...shared,
    admission,
    closing,
    tabClosing,
    restore,
    budget,
    findWindow,
    disposePopups: (tab) => sdk.current?.disposePopups(tab),
    getIdentityGeneration: peekIdentityGeneration,
    log,
  });
  const hostCommands = new BrowserHostCommands({ events });
  const navigation = new PageNavigation({
    ...shared,
    admission,
    managedPages,
    loadFirstPage: (tab, guest) => mounting.loadFirstPage(tab, guest),
  });
  const activation = new PageActivation({ ...shared, opening, hostCommands, isCurrent });
  return {
    tabs,
    scopes,
    inlineFiles,
    events,
    identity,
    identities,
    documents,
    downloads,
    admission,
    opening,
    requests,
    restore,
    restoreFile,
    mounting,
    navigation,
    managedPages,
    tabClosing,
    sessions,
    hostCommands,
    activation,
    publisher,
    sites,
    toLocalFile,
    resolveLink: deps.resolveLink,
    cloudSources,
    /** Fires when a guest has been bound to its tab. */
    onGuestMounted: mounted.on,
    /** Connects the scripts of business pages. */
    attachPageSdk(pageSdk: BrowserPageSdk): Dispose {
      sdk.current = pageSdk;
      return () => (sdk.current = undefined);
    },
  };
}

export type InAppBrowser = ReturnType<typeof createInAppBrowser>;
