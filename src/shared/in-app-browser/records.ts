import type { LocalIdentityScope } from '#shared/identity.ts';
import type { InAppBrowserSessionRef } from './session-ref.ts';

export type BrowserLoadState = 'idle' | 'loading' | 'loaded' | 'failed' | 'crashed';

/** A tab as pages see it. */
export interface InAppBrowserTabSnapshot {
  tabId: string;
  isActive: boolean;
  /** The address of the page that is shown, or an empty string for a blank tab. */
  url: string;
  /** The address that is being loaded. */
  pendingUrl: string | null;
  /** The origin to show in place of an address that stays private. */
  displayOrigin: string | null;
  /** The local HTML document that the tab shows. */
  filePath?: string;
  title: string;
  faviconUrl: string | null;
  description: string;
  loadState: BrowserLoadState;
  /** The browser's network error number. */
  errorCode: number | null;
  errorDescription: string | null;
  canGoBack: boolean;
  canGoForward: boolean;
  createdAt: number;
  /** Identifies the mounted guest view. It is null until the tab is mounted. */
  webContentsId: number | null;
  /** Increases each time the guest view is lost. Reports about a guest name its generation. */
  guestGeneration: number;
  guestState: 'live' | 'pending' | null;
  presented: boolean;
}

/** The answer of every operation on a session, and the payload of "session-snapshot" events. */
export type InAppBrowserSessionSnapshot = InAppBrowserSessionRef & {
  tabs: InAppBrowserTabSnapshot[];
  activeTabId: string | null;
  /** The number of guest views that may stay mounted. */
  residencyLimit: number;
  /** Increases with every change. An older snapshot that arrives late must be ignored. */
  revision: number;
  identityGeneration: number;
  /** Set for the preview of a task's file, which its owner closes. */
  presentation?: 'inline';
};

export type BrowserFailureCode =
  | 'access_denied'
  | 'page_destroyed'
  | 'not_supported'
  | 'invalid_argument'
  | 'tab_not_found'
  | 'session_not_owned'
  | 'internal_error'
  | 'window_not_found';

export interface BrowserFailure {
  ok: false;
  code: BrowserFailureCode;
  message: string;
}

export type BrowserSuccess<Fields extends object = object> = {
  ok: true;
  snapshot: InAppBrowserSessionSnapshot;
} & Fields;

export type BrowserResult<Fields extends object = object> = BrowserSuccess<Fields> | BrowserFailure;

export type BrowserDownloadState = 'running' | 'completed' | 'cancelled' | 'failed';

export type BrowserDownload = InAppBrowserSessionRef & {
  downloadId: string;
  tabId: string;
  fileName: string;
  /** Where the file is saved, once that is known. */
  filePath: string | null;
  receivedBytes: number;
  totalBytes: number | null;
  state: BrowserDownloadState;
  startedAt: number;
};

/** Asks the page to unmount a guest view with `suspendGuest`, because too many are mounted. */
export type GuestSuspendRequest = InAppBrowserSessionRef & {
  tabId: string;
  guestGeneration: number;
  webContentsId: number;
};

/** Says that a session's tabs have been closed by the main process. */
export type SessionReleasedNotice = InAppBrowserSessionRef & {
  type: 'session-released';
  identityGeneration: number;
  /** Set if the tabs belonged only to the window with this id. */
  windowLocalOwnerId: number | null;
};

export const IN_APP_BROWSER_OPEN = 'IN_APP_BROWSER_OPEN';

/** Asks the page to do something and to report the end of it with `completeHostCommand`. */
export interface BrowserHostCommand {
  type: 'host-command';
  id: string;
  /** `IN_APP_BROWSER_OPEN` shows the session that is its only argument. */
  command: typeof IN_APP_BROWSER_OPEN;
  source: string;
  identityScope: LocalIdentityScope | undefined;
  args: [InAppBrowserSessionRef];
}

export type InAppBrowserEvent =
  | BrowserHostCommand
  | { type: 'session-snapshot'; snapshot: InAppBrowserSessionSnapshot }
  | { type: 'download'; record: BrowserDownload }
  | { type: 'guest-suspend-request'; input: GuestSuspendRequest }
  | SessionReleasedNotice;
