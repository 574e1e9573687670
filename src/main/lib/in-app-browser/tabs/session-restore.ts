import { errorMessage } from '#shared/errors.ts';
import type { BrowserResult } from '#shared/in-app-browser/records.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RestoreEntry } from '../restore/restore-entry.ts';
import type { RestoreFile } from '../restore/restore-file.ts';
import type { SessionSnapshots } from '../restore/session-snapshots.ts';
import { noHostWindow, sessionIsElsewhere } from './failures.ts';
import type { TabAdmission } from './tab-admission.ts';
import type { TabOpening } from './tab-opening.ts';
import type { TabPublisher } from './tab-publisher.ts';
import type { BrowserWindow, LocalFile } from './tab-record.ts';
import type { TabStore } from './tab-store.ts';

interface Deps {
  tabs: TabStore;
  admission: TabAdmission;
  opening: TabOpening;
  publisher: TabPublisher;
  snapshots: SessionSnapshots;
  restoreFile: RestoreFile;
  /** Gives a conversation's tab access to its local document. */
  toLocalFile: (subChatId: string, filePath: string) => LocalFile;
  /** Closes the pages of embedded content whose owner is gone. */
  releaseStaleScope: (scopeId: string) => void;
  log: Pick<CategoryLogger, 'warn'>;
}

/** Reopens a conversation's tabs when its session is asked for the first time. */
export class SessionRestore {
  readonly #deps: Deps;
  readonly #restored = new Set<string>();
  readonly #running = new Map<string, Promise<BrowserResult>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async queryInAppBrowserSession(
    session: InAppBrowserSessionRef,
    window: BrowserWindow,
  ): Promise<BrowserResult> {
    const key = getInAppBrowserSessionKey(session);
    for (let running = this.#running.get(key); running; running = this.#running.get(key)) {
      await running;
    }
    const query = this.#restore(session, window);
    this.#running.set(key, query);
    try {
      return await query;
    } finally {
      if (this.#running.get(key) === query) this.#running.delete(key);
    }
  }

  /** Answers at once for a conversation that never had a tab. */
  async queryInAppBrowserWhenReady(
    session: InAppBrowserSessionRef,
    window: BrowserWindow | undefined,
    query = (): Promise<BrowserResult> => this.queryInAppBrowserSession(session, window!),
  ): Promise<BrowserResult> {
    if (!window || window.isClosed) return noHostWindow;
    if ('subChatId' in session) this.#deps.releaseStaleScope(session.subChatId);
    return this.#deps.snapshots.readEmptyInAppBrowserSession(session) ?? query();
  }

  /** Lets the session's tabs be reopened once more. */
  forget(session: InAppBrowserSessionRef): void {
    this.#restored.delete(getInAppBrowserSessionKey(session));
  }

  forgetAll(): void {
    this.#restored.clear();
  }

  async #restore(session: InAppBrowserSessionRef, window: BrowserWindow): Promise<BrowserResult> {
    const { tabs, admission, restoreFile, publisher } = this.#deps;
    const denied = admission.checkSessionAccess(session, window);
    if (denied) return denied;
    const open = tabs.listBySession(session);
    if (open.some(({ windowId }) => windowId !== window.id)) return sessionIsElsewhere;
    const key = getInAppBrowserSessionKey(session);
    if ('subChatId' in session && !this.#restored.has(key)) {
      this.#restored.add(key);
      // Opening the first tab saves the session anew.
      const entries = [...restoreFile.readInAppBrowserRestoreEntries(session.subChatId)];
      for (const entry of entries) await this.#reopen(session.subChatId, entry, window);
    }
    return { ok: true, snapshot: publisher.describe(session) };
  }

  async #reopen(subChatId: string, entry: RestoreEntry, window: BrowserWindow): Promise<void> {
    const { tabs, opening, toLocalFile, log } = this.#deps;
    const { tabId, url, filePath, description, title, createdAt, mayUseLoopback } = entry;
    if (tabs.get(tabId)) return;
    const request = { subChatId, ...(url && { url }), description, activate: false };
    const localFile = filePath === undefined ? undefined : toLocalFile(subChatId, filePath);
    try {
      await opening.createInAppBrowserTab(request, window, localFile, {
        restored: { tabId, title, createdAt },
        isChosen: mayUseLoopback,
      });
    } catch (error) {
      log.warn('Failed to reopen an in-app browser page', { tabId, error: errorMessage(error) });
    }
  }
}
