import type { Guest } from '#platform/shell/guests/api.ts';
import type { BrowserFailure } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { PageIdentities } from '../sites/page-identity.ts';
import type { BrowserContentScopeRegistry } from './content-scopes.ts';
import { fail, guestIsUnmounted, pageIsClosing, scopeUnavailable } from './failures.ts';
import type { InlineTaskFiles } from './inline-files.ts';
import type { BrowserWindow, InAppBrowserTab } from './tab-record.ts';
import type { TabStore } from './tab-store.ts';

export type TabRequest = InAppBrowserSessionRef & { tabId: string };

export type AdmittedTab = { ok: true; record: InAppBrowserTab } | BrowserFailure;
export type AdmittedGuest = { ok: true; record: InAppBrowserTab; contents: Guest } | BrowserFailure;

interface Deps {
  tabs: TabStore;
  scopes: BrowserContentScopeRegistry;
  inlineFiles: InlineTaskFiles;
  identities: PageIdentities;
  getIdentityGeneration: () => number;
  findWindow: (id: number) => BrowserWindow | undefined;
  /** Returns whether the conversation exists. Throws if it belongs to another identity. */
  hasConversation: (subChatId: string) => boolean;
  isSuspending: (tab: InAppBrowserTab) => boolean;
  isClosing: (guest: Guest) => boolean;
}

const unavailableTask = fail('access_denied', 'The task of this browser session is unavailable');

/** Decides which window may do what with a session and its tabs. */
export class TabAdmission {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** `window` is null for a window that no longer exists, and undefined if the caller is not a window. */
  requireTab(request: TabRequest, window?: BrowserWindow | null): AdmittedTab {
    const { tabs, getIdentityGeneration, identities, findWindow } = this.#deps;
    const record = tabs.get(request.tabId);
    if (!record || getInAppBrowserSessionKey(record) !== getInAppBrowserSessionKey(request)) {
      return fail('tab_not_found', 'The page does not exist in this task');
    }
    if (record.identityGeneration !== getIdentityGeneration()) {
      return fail('page_destroyed', 'The page belongs to a previous sign-in session');
    }
    if (window !== undefined && (!window || window.isClosed || window.id !== record.windowId)) {
      return fail('session_not_owned', 'The page belongs to another browser window');
    }
    try {
      identities.runWithPageIdentity(record, () => {});
    } catch {
      return fail('session_not_owned', 'The browser page identity lease has expired');
    }
    const denied = this.checkSessionAccess(record, window ?? findWindow(record.windowId));
    return denied ?? { ok: true, record };
  }

  requireGuest(request: TabRequest, window?: BrowserWindow | null): AdmittedGuest {
    const admitted = this.requireTab(request, window);
    if (!admitted.ok) return admitted;
    const { record } = admitted;
    if (this.#deps.isSuspending(record)) {
      return fail('page_destroyed', 'The guest is being suspended');
    }
    const contents = this.#deps.tabs.guestOf(record);
    if (!contents) return guestIsUnmounted;
    return this.#deps.isClosing(contents) ? pageIsClosing : { ok: true, record, contents };
  }

  /** Returns why the window may not use the session, or undefined if it may. */
  checkSessionAccess(
    session: InAppBrowserSessionRef,
    window: BrowserWindow | undefined,
  ): BrowserFailure | undefined {
    // The service of cloud tasks decides about a cloud session when a page captures its source.
    if (!('subChatId' in session)) return undefined;
    const { scopes, inlineFiles, hasConversation } = this.#deps;
    const { subChatId } = session;
    if (scopes.has(subChatId)) {
      return window && scopes.allows(subChatId, window.id) ? undefined : scopeUnavailable;
    }
    const file = inlineFiles.get(subChatId);
    if (file) return file.current() && file.windowId === window?.id ? undefined : unavailableTask;
    try {
      return hasConversation(subChatId) ? undefined : unavailableTask;
    } catch {
      return unavailableTask;
    }
  }
}
