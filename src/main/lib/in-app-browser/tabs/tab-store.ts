import type { Guest } from '#platform/shell/guests/api.ts';
import {
  getInAppBrowserSessionKey,
  type InAppBrowserSessionRef,
} from '#shared/in-app-browser/session-ref.ts';
import { type InAppBrowserTab, type SessionState, sessionRefOf } from './tab-record.ts';

/** Holds the open tabs, their sessions and the mounted guests. */
export class TabStore {
  readonly #tabs = new Map<string, InAppBrowserTab>();
  readonly #sessions = new Map<string, SessionState>();
  readonly #guests = new Map<number, Guest>();

  get(tabId: string): InAppBrowserTab | undefined {
    return this.#tabs.get(tabId);
  }

  all(): InAppBrowserTab[] {
    return [...this.#tabs.values()];
  }

  /** Returns a session's tabs in their order. */
  listBySession(session: InAppBrowserSessionRef): InAppBrowserTab[] {
    const key = getInAppBrowserSessionKey(session);
    return this.all().filter((tab) => getInAppBrowserSessionKey(tab) === key);
  }

  add(tab: InAppBrowserTab): void {
    this.#tabs.set(tab.tabId, tab);
    this.advance(tab);
  }

  /** Removes the tab and activates a neighbour if it was the active one. */
  removeInAppBrowserTab(tabId: string): InAppBrowserTab | undefined {
    const tab = this.#tabs.get(tabId);
    if (!tab) return undefined;
    const siblings = this.listBySession(tab);
    const index = siblings.indexOf(tab);
    this.#tabs.delete(tabId);
    const state = this.advance(tab);
    if (state.activeTabId === tabId) {
      const next = siblings[index - 1] ?? siblings[index + 1];
      state.activeTabId = next?.tabId ?? null;
    }
    return tab;
  }

  /** Returns the session's state, and creates it if it is missing. */
  session(session: InAppBrowserSessionRef): SessionState {
    const key = getInAppBrowserSessionKey(session);
    const existing = this.#sessions.get(key);
    if (existing) return existing;
    const created = { session: sessionRefOf(session), activeTabId: null, revision: 0 };
    this.#sessions.set(key, created);
    return created;
  }

  peekSession(session: InAppBrowserSessionRef): SessionState | undefined {
    return this.#sessions.get(getInAppBrowserSessionKey(session));
  }

  /** Records a change of the session or of one of its tabs. */
  advance(session: InAppBrowserSessionRef): SessionState {
    const state = this.session(session);
    state.revision += 1;
    return state;
  }

  dropSession(session: InAppBrowserSessionRef): void {
    this.#sessions.delete(getInAppBrowserSessionKey(session));
  }

  addGuest(guest: Guest): void {
    this.#guests.set(guest.id, guest);
  }

  removeGuest(guest: Pick<Guest, 'id'>): void {
    this.#guests.delete(guest.id);
  }

  findGuest(id: number | null): Guest | undefined {
    return id === null ? undefined : this.#guests.get(id);
  }

  /** Returns the tab's guest while it is open. */
  guestOf(tab: InAppBrowserTab): Guest | undefined {
    const guest = this.findGuest(tab.webContentsId);
    return guest?.isClosed ? undefined : guest;
  }

  findTabOfGuest(guestId: number | null): InAppBrowserTab | undefined {
    if (guestId === null) return undefined;
    return this.all().find((tab) => tab.webContentsId === guestId);
  }
}
