import { errorMessage } from '#shared/errors.ts';
import type { BrowserFailure } from '#shared/in-app-browser/records.ts';
import {
  describeInAppBrowserSessionForLog,
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { BrowserEvents } from '../browser-events.ts';
import type { GuestBudget } from '../guests/guest-budget.ts';
import type { GuestClosing } from '../guests/guest-closing.ts';
import type { RestoreFile } from '../restore/restore-file.ts';
import type { SessionSnapshots } from '../restore/session-snapshots.ts';
import type { BrowserContentScopeRegistry } from './content-scopes.ts';
import { fail, noHostWindow, sessionIsElsewhere } from './failures.ts';
import type { InlineTaskFiles } from './inline-files.ts';
import type { SessionRestore } from './session-restore.ts';
import type { TabAdmission } from './tab-admission.ts';
import type { TabClosing } from './tab-closing.ts';
import { type BrowserWindow, type InAppBrowserTab, sessionRefOf } from './tab-record.ts';
import type { TabStore } from './tab-store.ts';

interface Deps {
  tabs: TabStore;
  events: BrowserEvents;
  scopes: BrowserContentScopeRegistry;
  inlineFiles: InlineTaskFiles;
  admission: TabAdmission;
  closing: GuestClosing;
  tabClosing: TabClosing;
  restore: SessionRestore;
  snapshots: SessionSnapshots;
  restoreFile: RestoreFile;
  budget: GuestBudget;
  findWindow: (id: number) => BrowserWindow | undefined;
  /** Closes the pop-up windows that the tab's page has opened. */
  disposePopups: (tab: InAppBrowserTab) => void;
  getIdentityGeneration: () => number;
  log: Pick<CategoryLogger, 'warn'>;
}

export interface ReleaseOptions {
  /** Saves the tabs, so that they come back when the session is shown again. */
  keepsTabs?: boolean;
}

export type SessionCloseResult = { ok: true } | BrowserFailure;

/** Ends whole sessions: on request, with their window, with their identity and at quit. */
export class SessionLifecycle {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  closeInAppBrowserSession(
    session: InAppBrowserSessionRef,
    options: ReleaseOptions = {},
    window?: BrowserWindow | null,
  ): SessionCloseResult {
    const { tabs, scopes, inlineFiles, admission, findWindow } = this.#deps;
    if (window === null || window?.isClosed) return noHostWindow;
    const open = tabs.listBySession(session);
    if (window && open.some(({ windowId }) => windowId !== window.id)) return sessionIsElsewhere;
    const target = window ?? (open[0] && findWindow(open[0].windowId));
    if ('subChatId' in session && scopes.has(session.subChatId)) {
      return fail('access_denied', 'The browser content owner controls closing this session');
    }
    const file = 'subChatId' in session ? inlineFiles.get(session.subChatId) : undefined;
    if (file && 'subChatId' in session) {
      if (file.windowId !== target?.id || !file.hostCurrent()) {
        return fail('session_not_owned', 'This file preview belongs to another host');
      }
      inlineFiles.release(session.subChatId);
      return { ok: true };
    }
    const denied = admission.checkSessionAccess(session, target);
    if (denied) return denied;
    this.releaseSession(session, options, window?.role === 'pop' ? window.id : null);
    return { ok: true };
  }

  /** Closes a session's tabs without asking whether that is allowed. */
  releaseSession(
    session: InAppBrowserSessionRef,
    { keepsTabs = false }: ReleaseOptions = {},
    windowLocalOwnerId: number | null = null,
  ): void {
    const { tabs, restoreFile, restore } = this.#deps;
    const open = tabs.listBySession(session);
    // A session that was not shown in this run has its tabs in the file only.
    if (keepsTabs && open.length > 0) this.#save(session, 'Failed to save browser pages');
    for (const tab of open) this.#closeTab(tab, 'Failed to close in-app browser page');
    if (!keepsTabs && 'subChatId' in session) {
      restoreFile.writeInAppBrowserRestoreEntries(session.subChatId, []);
    }
    tabs.dropSession(session);
    restore.forget(session);
    this.#announceRelease(session, open[0]?.windowId, windowLocalOwnerId);
  }

  /** Saves and removes the tabs of a window that has closed. */
  onWindowClosed(window: BrowserWindow): void {
    const { tabs, events, restore, inlineFiles } = this.#deps;
    inlineFiles.releaseWindow(window.id);
    const ownTabs = tabs.all().filter(({ windowId }) => windowId === window.id);
    for (const session of uniqueSessions(ownTabs)) {
      if (
        this.#releaseManaged(session, 'Failed to release managed browser pages on window close')
      ) {
        continue;
      }
      this.#save(session, 'Failed to save browser pages on window close');
      for (const tab of tabs.listBySession(session)) this.#removeTab(tab);
      tabs.dropSession(session);
      restore.forget(session);
      this.#announceRelease(session, window.id, window.role === 'pop' ? window.id : null);
    }
    for (const [key, windowId] of events.cloudWindows) {
      const hasTabs = tabs.all().some((tab) => getInAppBrowserSessionKey(tab) === key);
      if (windowId === window.id && !hasTabs) events.cloudWindows.delete(key);
    }
  }

  /** Closes everything that an earlier identity has opened. Its conversations get their tabs back with it. */
  releaseInAppBrowserTabsForIdentityChange(): void {
    const { tabs, inlineFiles, restore, budget, disposePopups, getIdentityGeneration } = this.#deps;
    inlineFiles.releaseStale();
    const generation = getIdentityGeneration();
    const revoked = tabs.all().filter((tab) => tab.identityGeneration !== generation);
    for (const session of uniqueSessions(revoked)) {
      const warning = 'Failed to release managed browser page after identity change';
      if (this.#releaseManaged(session, warning)) continue;
      const ownTabs = tabs.listBySession(session);
      for (const tab of ownTabs) {
        disposePopups(tab);
        this.#closeTab(tab, 'Failed to close revoked Browser guest');
      }
      tabs.dropSession(session);
      restore.forget(session);
      const window = this.#deps.findWindow(ownTabs[0]!.windowId);
      this.#announceRelease(session, window?.id, window?.role === 'pop' ? window.id : null);
    }
    budget.dispose();
  }

  disposeAllInAppBrowserTabs(): void {
    const { tabs, scopes, inlineFiles, restore, restoreFile, events, budget } = this.#deps;
    budget.dispose();
    for (const subChatId of scopes.ids()) {
      const warning = 'Failed to release managed browser page during shutdown';
      this.#releaseManaged({ subChatId }, warning);
    }
    inlineFiles.releaseAll();
    for (const tab of tabs.all()) {
      this.#removeTab(tab);
      tabs.dropSession(tab);
    }
    restore.forgetAll();
    events.cloudWindows.clear();
    restoreFile.flushInAppBrowserRestoreEntries();
  }

  /** Closes the tabs of embedded content. Its owner calls this when the content goes. */
  releaseContentScope = (scopeId: string): void => {
    const session = { subChatId: scopeId };
    const open = this.#deps.tabs.listBySession(session);
    for (const tab of open) this.#closeTab(tab, 'Failed to close in-app browser page');
    this.#deps.tabs.dropSession(session);
    this.#announceRelease(session, open[0]?.windowId, null);
  };

  /** Returns false if the session belongs to no embedded content. */
  #releaseManaged(session: InAppBrowserSessionRef, warning: string): boolean {
    const { scopes, log } = this.#deps;
    if (!('subChatId' in session) || !scopes.has(session.subChatId)) return false;
    try {
      scopes.release(session.subChatId, this.releaseContentScope);
    } catch (error) {
      log.warn(warning, { scopeId: session.subChatId, error: errorMessage(error) });
    }
    return true;
  }

  #save(session: InAppBrowserSessionRef, warning: string): void {
    try {
      this.#deps.snapshots.persistRestoreEntries(session, true);
    } catch (error) {
      const details = describeInAppBrowserSessionForLog(session);
      this.#deps.log.warn(warning, { ...details, error: errorMessage(error) });
    }
  }

  #removeTab(tab: InAppBrowserTab): void {
    this.#deps.budget.cancelSuspension(tab);
    this.#deps.tabClosing.remove(tab);
  }

  #closeTab(tab: InAppBrowserTab, warning: string): void {
    const { tabs, closing, log } = this.#deps;
    const guest = tabs.guestOf(tab);
    this.#removeTab(tab);
    closing.close(guest).catch((error: unknown) => {
      log.warn(warning, { tabId: tab.tabId, error: errorMessage(error) });
    });
  }

  #announceRelease(
    session: InAppBrowserSessionRef,
    windowId: number | undefined,
    windowLocalOwnerId: number | null,
  ): void {
    const { events, getIdentityGeneration } = this.#deps;
    const identityGeneration = getIdentityGeneration();
    const notice = { ...sessionRefOf(session), identityGeneration, windowLocalOwnerId };
    events.emit({ type: 'session-released', ...notice }, windowId);
    events.cloudWindows.delete(getInAppBrowserSessionKey(session));
  }
}

function uniqueSessions(tabs: readonly InAppBrowserTab[]): InAppBrowserSessionRef[] {
  const sessions = new Map(tabs.map((tab) => [getInAppBrowserSessionKey(tab), sessionRefOf(tab)]));
  return [...sessions.values()];
}
