import { randomUUID } from 'node:crypto';
import type { Guest, GuestLoadOptions } from '#platform/shell/guests/api.ts';
import { errorMessage } from '#shared/errors.ts';
import { normalizeInAppBrowserUrl } from '#shared/in-app-browser/browser-url.ts';
import type { BrowserResult } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  getInAppBrowserSessionRef,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { BrowserEvents } from '../browser-events.ts';
import type { BrowserTaskSource } from '../cloud/task-source.ts';
import type { ManagedPagePolicy } from '../guests/managed-page.ts';
import type { ManagedPages } from '../guests/managed-navigation.ts';
import { capturePageIdentityLease, type PageIdentities } from '../sites/page-identity.ts';
import { fail, noHostWindow, sessionIsElsewhere } from './failures.ts';
import type { TabAdmission } from './tab-admission.ts';
import type { TabPublisher } from './tab-publisher.ts';
import type { BrowserWindow, InAppBrowserTab, LocalFile } from './tab-record.ts';
import type { TabStore } from './tab-store.ts';

export type OpenTabRequest = InAppBrowserSessionRef & {
  /** The address, or nothing for a blank tab. */
  url?: string;
  description?: string;
  activate?: boolean;
  /** Shows an open tab with the same address instead of opening another one. */
  reuse?: boolean;
};

export interface OpenTabOptions {
  options?: GuestLoadOptions;
  /** The user or the agent chose the address, so it may be a server of this machine. */
  isChosen?: boolean;
  /** Returns false once what asked for the tab is gone. */
  current?: () => boolean;
  /** Keeps the id and the age of a tab that is restored. */
  restored?: { tabId: string; title: string; createdAt: number };
  managed?: ManagedPagePolicy;
  cloudSource?: BrowserTaskSource;
  /** The window that a page opened, which becomes the tab's guest. */
  adopt?: (slot: string) => Promise<Guest>;
  /** The tab belongs to this window only and is not saved. */
  isWindowLocal?: boolean;
}

export type OpenTabResult = BrowserResult<{ tabId: string; reused: boolean }>;

interface Deps {
  tabs: TabStore;
  events: BrowserEvents;
  admission: TabAdmission;
  publisher: TabPublisher;
  identities: PageIdentities;
  managedPages: ManagedPages;
  windowLocalTabs: WeakSet<InAppBrowserTab>;
  getIdentityGeneration: () => number;
  bindGuest: (tab: InAppBrowserTab, guest: Guest, window: BrowserWindow) => boolean;
}

const loopbackHost = /^(?:(?:[^.]+\.)*localhost|127(?:\.\d+){3}|\[::1\])$/;

/** Opens tabs. A tab gets its guest when the page shows it for the first time. */
export class TabOpening {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async createInAppBrowserTab(
    request: OpenTabRequest,
    window: BrowserWindow | undefined,
    localFile?: LocalFile,
    options: OpenTabOptions = {},
  ): Promise<OpenTabResult> {
    const { tabs, admission, publisher } = this.#deps;
    if (!window || window.isClosed) return noHostWindow;
    const session = getInAppBrowserSessionRef(request);
    const denied = admission.checkSessionAccess(session, window);
    if (denied) return denied;
    const open = tabs.listBySession(session);
    if (open.some(({ windowId }) => windowId !== window.id)) return sessionIsElsewhere;
    const url = request.url === undefined ? '' : normalizeInAppBrowserUrl(request.url);
    if (url === undefined) return fail('invalid_argument', 'The address cannot be shown');
    const existing = request.reuse && url ? open.find((tab) => showsAddress(tab, url)) : undefined;
    if (existing) {
      this.activate(existing);
      const { tabId } = existing;
      return { ok: true, snapshot: publisher.publish(existing), tabId, reused: true };
    }
    const tab = this.#createRecord(session, { ...request, url }, window, options);
    if (localFile) tab.localFile = localFile;
    if (options.isChosen && url) tab.loopbackOrigin = loopbackOriginOf(url);
    return this.#add(tab, request, window, options);
  }

  activate(tab: InAppBrowserTab): void {
    this.#deps.tabs.session(tab).activeTabId = tab.tabId;
  }

  async #add(
    tab: InAppBrowserTab,
    { activate = true }: OpenTabRequest,
    window: BrowserWindow,
    options: OpenTabOptions,
  ): Promise<OpenTabResult> {
    const { adopt, current, cloudSource, managed, isWindowLocal, restored } = options;
    const { tabs, events, identities, managedPages, windowLocalTabs, publisher } = this.#deps;
    if (current && !current()) return fail('page_destroyed', 'Browser source page changed');
    const siblings = tabs.listBySession(tab);
    const source = cloudSource ?? siblings.map((other) => identities.sourceOf(other)).find(Boolean);
    identities.bind(tab, capturePageIdentityLease(), source);
    if (managed) managedPages.manage(tab, managed);
    if (isWindowLocal) windowLocalTabs.add(tab);
    if ('cloudSource' in tab) events.cloudWindows.set(getInAppBrowserSessionKey(tab), window.id);
    tabs.add(tab);
    const state = tabs.session(tab);
    if (activate || state.activeTabId === null) this.activate(tab);
    if (adopt) {
      const failure = await this.#adopt(tab, adopt, window);
      if (failure) return failure;
    }
    // The saved list stays complete while its tabs are reopened one by one.
    const snapshot = restored ? publisher.publish(tab) : publisher.publishAndSave(tab);
    return { ok: true, snapshot, tabId: tab.tabId, reused: false };
  }

  async #adopt(
    tab: InAppBrowserTab,
    adopt: (slot: string) => Promise<Guest>,
    window: BrowserWindow,
  ) {
    const { tabs, bindGuest } = this.#deps;
    try {
      const guest = await adopt(tab.tabId);
      if (tabs.get(tab.tabId) === tab && bindGuest(tab, guest, window)) {
        tab.loadOptions = undefined;
        // A window without an address shows what its opener writes into it, however long that takes.
        tab.loadState = tab.pendingUrl ? 'loading' : 'loaded';
        return undefined;
      }
      await guest.close();
    } catch (error) {
      tabs.removeInAppBrowserTab(tab.tabId);
      return fail('internal_error', errorMessage(error));
    }
    tabs.removeInAppBrowserTab(tab.tabId);
    return fail('page_destroyed', 'Browser source page changed');
  }

  #createRecord(
    session: InAppBrowserSessionRef,
    { url, description = '' }: { url: string; description?: string },
    window: BrowserWindow,
    { options, restored }: OpenTabOptions,
  ): InAppBrowserTab {
    return {
      ...session,
      tabId: restored?.tabId ?? randomUUID(),
      windowId: window.id,
      webContentsId: null,
      guestGeneration: 1,
      presented: false,
      lastPresentedAt: 0,
      identityGeneration: this.#deps.getIdentityGeneration(),
      url: restored ? url : '',
      committedUrl: restored ? url : '',
      pendingUrl: restored ? null : url || null,
      displayOrigin: null,
      loadState: 'idle',
      errorCode: null,
      errorDescription: null,
      navigationSeq: 0,
      title: restored?.title ?? '',
      faviconUrl: null,
      description,
      createdAt: restored?.createdAt ?? Date.now(),
      loadOptions: options,
    };
  }
}

function showsAddress(tab: InAppBrowserTab, url: string): boolean {
  return tab.pendingUrl === null ? tab.url === url : tab.pendingUrl === url;
}

export function loopbackOriginOf(url: string): string | undefined {
  const { hostname, origin } = new URL(url);
  return loopbackHost.test(hostname) ? origin : undefined;
}
