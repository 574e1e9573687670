import type { Page, ShellWindow } from '#platform/shell/api.ts';
import type { Guest, GuestLoadOptions } from '#platform/shell/guests/api.ts';
import type { BrowserLoadState } from '#shared/in-app-browser/records.ts';
import type { InAppBrowserSessionRef } from '#shared/in-app-browser/session-ref.ts';

/** The parts of a window that the browser uses. */
export type BrowserWindow = Pick<ShellWindow, 'id' | 'role' | 'isClosed'> & { readonly page: Page };

/** A local HTML document that a tab shows. */
export interface LocalFile {
  filePath: string;
  /** Returns the real path of the document or of a file that it loads. Throws if the tab may not read it. */
  verifyAccess: (file: string) => Promise<string>;
  /** Set if another document opened this one. Works like `verifyAccess`, for the documents that this one links to. */
  authorizeResource?: (file: string) => Promise<string>;
  /** Where the guest loads the document, once it has been served. */
  address?: string;
  /** Stops serving the document. */
  close?: () => void;
}

/** Where the guest was before its current navigation. */
export interface NavigationSnapshot {
  url: string;
  title: string;
}

export type InAppBrowserTab = InAppBrowserSessionRef & {
  readonly tabId: string;
  windowId: number;
  /** The id of the mounted guest. */
  webContentsId: number | null;
  guestGeneration: number;
  guestState?: 'live' | 'pending';
  presented: boolean;
  lastPresentedAt: number;
  readonly identityGeneration: number;
  url: string;
  committedUrl: string;
  pendingUrl: string | null;
  /** The origin that a managed page shows in place of its address. */
  displayOrigin: string | null;
  loadState: BrowserLoadState;
  /** True if a page was complete before the current load. A page that its opener has written has no address. */
  wasLoaded?: boolean;
  errorCode: number | null;
  errorDescription: string | null;
  /** Increases with each navigation that the application starts. */
  navigationSeq: number;
  navigationSnapshot?: NavigationSnapshot;
  title: string;
  faviconUrl: string | null;
  description: string;
  readonly createdAt: number;
  localFile?: LocalFile;
  /** What the next load of `pendingUrl` sends, such as its referrer. It applies once. */
  loadOptions?: GuestLoadOptions;
  /** The loopback origin that the user or the agent opened. Pages cannot reach any other one. */
  loopbackOrigin?: string;
};

/** The state of one browser session. The order of its tabs is the order of their creation. */
export interface SessionState {
  readonly session: InAppBrowserSessionRef;
  activeTabId: string | null;
  revision: number;
}

export function sessionRefOf(tab: InAppBrowserSessionRef): InAppBrowserSessionRef {
  return 'subChatId' in tab ? { subChatId: tab.subChatId } : { cloudSource: tab.cloudSource };
}

/** Returns whether the guest still belongs to the tab. */
export function isGuestOf(tab: InAppBrowserTab, guest: Pick<Guest, 'id' | 'isClosed'>): boolean {
  return !guest.isClosed && tab.webContentsId === guest.id;
}

/** Returns whether the tab shows its local document, and not a site that the user went to from there. */
export function showsLocalFile(tab: InAppBrowserTab): boolean {
  const { localFile, committedUrl } = tab;
  if (!localFile) return false;
  return !committedUrl || withoutFragment(committedUrl) === localFile.address;
}

function withoutFragment(url: string): string {
  return url.replace(/#.*/s, '');
}
