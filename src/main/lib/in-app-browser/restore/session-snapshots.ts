import type { Guest } from '#platform/shell/guests/api.ts';
import type {
  BrowserSuccess,
  InAppBrowserSessionSnapshot,
  InAppBrowserTabSnapshot,
} from '#shared/in-app-browser/records.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';
import type { BrowserContentScopeRegistry } from '../tabs/content-scopes.ts';
import type { InlineTaskFiles } from '../tabs/inline-files.ts';
import { type InAppBrowserTab, sessionRefOf, showsLocalFile } from '../tabs/tab-record.ts';
import type { TabStore } from '../tabs/tab-store.ts';
import type { RestoreEntry } from './restore-entry.ts';
import type { RestoreFile } from './restore-file.ts';

/** Each mounted guest is a page of its own in the browser, with its memory. */
export const IN_APP_BROWSER_TAB_RESIDENCY_LIMIT = 6;

interface Deps {
  tabs: TabStore;
  scopes: BrowserContentScopeRegistry;
  inlineFiles: InlineTaskFiles;
  restoreFile: RestoreFile;
  /** Returns whether the tab belongs to one window only. Such tabs are never saved. */
  isWindowLocal: (tab: InAppBrowserTab) => boolean;
  peekIdentityGeneration: () => number;
}

/** Describes sessions to pages, and saves the tabs of conversations. */
export class SessionSnapshots {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Without `register`, a session that does not exist yet is described but not created. */
  buildInAppBrowserSessionSnapshot(
    session: InAppBrowserSessionRef,
    identityGeneration: number,
    { register = true } = {},
  ): InAppBrowserSessionSnapshot {
    const { tabs, inlineFiles } = this.#deps;
    const state = register ? tabs.session(session) : tabs.peekSession(session);
    const activeTabId = state?.activeTabId ?? null;
    const isInline = 'subChatId' in session && inlineFiles.has(session.subChatId);
    return {
      ...sessionRefOf(session),
      tabs: tabs
        .listBySession(session)
        .map((tab) => describeTab(tab, tabs.guestOf(tab), tab.tabId === activeTabId)),
      activeTabId,
      residencyLimit: IN_APP_BROWSER_TAB_RESIDENCY_LIMIT,
      revision: state?.revision ?? 0,
      identityGeneration,
      ...(isInline && { presentation: 'inline' }),
    };
  }

  /** Answers for a conversation without any tab. Returns undefined if the session has to be looked into. */
  readEmptyInAppBrowserSession(session: InAppBrowserSessionRef): BrowserSuccess | undefined {
    const { tabs, scopes, inlineFiles, restoreFile, peekIdentityGeneration } = this.#deps;
    if (!('subChatId' in session)) return undefined;
    const { subChatId } = session;
    if (scopes.has(subChatId) || inlineFiles.has(subChatId)) return undefined;
    if (tabs.listBySession(session).length > 0) return undefined;
    if (restoreFile.readInAppBrowserRestoreEntries(subChatId).length > 0) return undefined;
    const snapshot = this.buildInAppBrowserSessionSnapshot(session, peekIdentityGeneration(), {
      register: false,
    });
    return { ok: true, snapshot };
  }

  /** Saves the tabs of a conversation. With `isVerified`, throws unless they are on the disk. */
  persistRestoreEntries(
    session: InAppBrowserSessionRef,
    isVerified = false,
    omittedTabId?: string,
  ): void {
    const { tabs, scopes, restoreFile, isWindowLocal } = this.#deps;
    if (!('subChatId' in session) || scopes.has(session.subChatId)) return;
    const open = tabs.listBySession(session);
    if (open.some(isWindowLocal)) return;
    const entries = open.filter(({ tabId }) => tabId !== omittedTabId).map(toRestoreEntry);
    if (isVerified) {
      restoreFile.writeInAppBrowserRestoreEntriesVerified(session.subChatId, entries);
    } else {
      restoreFile.writeInAppBrowserRestoreEntries(session.subChatId, entries);
    }
  }
}

function toRestoreEntry(tab: InAppBrowserTab): RestoreEntry {
  const { tabId, description, title, createdAt, loopbackOrigin } = tab;
  const localFile = showsLocalFile(tab) ? tab.localFile : undefined;
  const url = localFile ? '' : tab.url || tab.pendingUrl || '';
  const isLoopback = loopbackOrigin !== undefined && url.startsWith(`${loopbackOrigin}/`);
  return {
    tabId,
    url,
    ...(localFile && { filePath: localFile.filePath }),
    description,
    title,
    createdAt,
    ...(isLoopback && { mayUseLoopback: true }),
  };
}

function describeTab(
  tab: InAppBrowserTab,
  guest: Guest | undefined,
  isActive: boolean,
): InAppBrowserTabSnapshot {
  const { tabId, url, pendingUrl, displayOrigin, title, faviconUrl, description } = tab;
  const { loadState, errorCode, errorDescription, createdAt, guestGeneration, presented } = tab;
  return {
    tabId,
    isActive,
    url,
    pendingUrl,
    displayOrigin,
    ...(showsLocalFile(tab) && { filePath: tab.localFile?.filePath }),
    title,
    faviconUrl,
    description,
    loadState,
    errorCode,
    errorDescription,
    canGoBack: guest?.canGoBack ?? false,
    canGoForward: guest?.canGoForward ?? false,
    createdAt,
    webContentsId: tab.webContentsId,
    guestGeneration,
    guestState: tab.guestState ?? null,
    presented,
  };
}
