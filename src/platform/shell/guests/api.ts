import type { Dispose } from '#shared/async/disposable.ts';
import type { Listen, Page, PageShell } from '../api.ts';

/**
 * Shows third-party sites inside our pages. The sites run in a browser of their own, which starts with the first guest.
 * The page shows a guest with the component `GuestView` (src/renderer/platform/guests) and the same `slot`.
 */
export interface Guests {
  /** Fires for each new guest. */
  readonly onOpened: Listen<Guest>;
  /** Opens a guest. Throws "GUESTS_UNAVAILABLE" if no browser for it can start. */
  create(options: GuestOptions): Promise<Guest>;
  /** Returns the storage of a partition. Reading one that was never used does not start the browser. */
  session(partition: string): Promise<GuestSession>;
  /** Pages and frames whose certificate failed verification are always refused. The handler only learns of them. */
  onCertificateError(decide: (url: string) => 'refuse'): Dispose;
  /**
   * Names the proxy for each request of a guest, with its credentials, or undefined for a direct connection. The function
   * is asked each time, so that a changed setting holds at once. Without it the guests connect directly.
   */
  useProxy(route: (url: URL) => string | undefined): void;
}

export interface GuestOptions {
  /** The page that shows the guest. The guest closes with its window. */
  host: Page;
  /** Names the place in the host page. A slot shows its newest guest. */
  slot: string;
  /** The storage partition. Names that begin with "persist:" survive restarts. */
  partition: string;
  /** An "about:" address becomes the guest's `address` without starting any navigation. */
  url: string;
  load?: GuestLoadOptions;
  /** The page is ours and only embeds a site. If the site cannot be loaded, neither can the guest. */
  embedsSite?: boolean;
}

export interface GuestLoadOptions {
  referrer?: string;
  headers?: Record<string, string>;
  /** Sends the request as a POST. Name the type in `headers`. */
  postBody?: Uint8Array;
  /**
   * Opens a server of this machine, such as the user's own "http://localhost:3000". Set it only if the user or the
   * agent chose the address, never for one that a page supplied. The application's own servers stay closed.
   */
  mayUseLoopback?: boolean;
}

export interface Guest {
  /** A unique id that is never reused. */
  readonly id: number;
  readonly host: Page;
  readonly slot: string;
  readonly partition: string;
  /** The address of the current document, or the one that failed to load. */
  readonly address: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly isClosed: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** Whether the document answered a form. Loading it again would send the form once more. */
  readonly answersForm: boolean;
  /** Whether closing the guest would lose the user's input or interrupt what the page plays. */
  readonly isInUse: boolean;

  /**
   * Settles when the page has answered. Rejects with the code "ERR_ABORTED" if another navigation, a download or `stop`
   * took its place, and else with the browser's name of the failure, such as "ERR_NAME_NOT_RESOLVED".
   */
  load(url: string, options?: GuestLoadOptions): Promise<void>;
  /**
   * Also brings back a crashed guest. Asks the user first if that would send a form again, and returns false if the user
   * declines or does not see the guest.
   */
  reload(): Promise<boolean>;
  stop(): Promise<void>;
  back(): Promise<void>;
  forward(): Promise<void>;
  /** Returns whether the user has clicked or typed in the guest within this time. */
  hasUserGesture(withinMs: number): boolean;
  /** Closes the guest without asking the page. */
  close(): Promise<void>;
  /** Closes the guest unless its page objects, as it does while it stores something. Returns whether it has closed. */
  closeIfIdle(): Promise<boolean>;
  setZoom(factor: number): Promise<void>;
  /** Selects the next match in the page. Returns false if there is none. */
  find(text: string, options?: { backwards?: boolean }): Promise<boolean>;
  /** Runs a script in the main frame and returns its value. */
  evaluate(script: string): Promise<unknown>;
  /** Returns a PNG screenshot of what the guest shows. */
  capture(): Promise<Uint8Array>;
  /** Whether the developer tools show the guest. */
  readonly isInspected: boolean;
  /** Opens the browser's developer tools for the guest in a window of their own. Unavailable in any-browser mode. */
  openDevTools(): Promise<void>;
  closeDevTools(): void;
  /** Runs a script in each later document and the frames inside it, before the page's own scripts. */
  addScript(script: string): Promise<Dispose>;
  /** Lets each later main document call the application. The frames inside it cannot. */
  addBridge(options: GuestBridgeOptions): Promise<GuestBridge>;

  /**
   * Decides about each document before its request leaves, redirects included. One "block" is enough. An address that
   * is neither http nor https (such as "mailto:") is reported too, but never loads, whatever the handler answers.
   */
  onNavigate(handler: (navigation: GuestNavigation) => 'allow' | 'block'): Dispose;
  /** Sees each key before the page does. Returning true keeps it from the page. */
  onKey(handler: (key: GuestKey) => boolean): Dispose;
  readonly onNavigationStarted: Listen<{ url: string; isMainFrame: boolean }>;
  /** Fires when a new document has replaced the former one in the main frame. */
  readonly onNavigated: Listen<string>;
  /** Fires when the main document's address changes without a load. */
  readonly onNavigatedInPage: Listen<string>;
  /** Fires when the main document has loaded completely. */
  readonly onLoaded: Listen;
  /** Fires when the main document could not be loaded. */
  readonly onLoadFailed: Listen<GuestLoadFailure>;
  /** Fires when `isLoading`, `canGoBack` or `canGoForward` may have changed. */
  readonly onStateChanged: Listen;
  readonly onTitle: Listen<string>;
  /** Fires with the site's icon as a data address. Pages of ours must not load what a site names. */
  readonly onFavicon: Listen<string | null>;
  /** Fires when the user has answered a page that asked whether to leave it. */
  readonly onLeaveAnswered: Listen<{ hasLeft: boolean }>;
  /** Fires when the page's process or the whole browser of the guests has ended. `reload` brings the guest back. */
  readonly onCrashed: Listen;
  /** Fires when the page has not taken the user's input for a long time. */
  readonly onUnresponsive: Listen;
  readonly onClosed: Listen;
  /**
   * Fires when a script of the site fails or writes an error to the console, and when a request fails, in all frames.
   * Only those that open after the first listener was added are watched.
   */
  readonly onSiteError: Listen<GuestSiteError>;
  /** Fires when the page opens a window. It is closed unless a listener calls `accept`. */
  readonly onNewWindow: Listen<GuestWindowRequest>;
}

export interface GuestSiteError {
  source: 'script' | 'request';
  /** Written by the site, or by the browser in English. */
  text: string;
  /** The address of the script or of what was requested. */
  url?: string;
  line?: number;
}

export interface GuestBridgeOptions {
  /**
   * The source of a function that runs before the page's own scripts and gets a `GuestShell`. It defines what the page
   * sees. It may reference nothing outside itself.
   */
  script: string;
  /**
   * Answers a call with JSON data. `address` is that of the document that calls, which the page cannot forge. The page
   * gets the message of an error and nothing else of it.
   */
  answer: (channel: string, args: unknown[], document: { address: string }) => unknown;
}

/** What the script of a bridge gets in the page. All values travel as JSON. */
export type GuestShell = Pick<PageShell, 'invoke' | 'send' | 'on'>;

export interface GuestBridge {
  /** The address of the current main document. `Guest.address` can still be that of the former one. */
  readonly address: string;
  /** Sends an event to the current main document. */
  post(channel: string, value: unknown): void;
  dispose: Dispose;
}

export interface GuestNavigation {
  url: string;
  isMainFrame: boolean;
  isRedirect: boolean;
  /** True if the user clicked or typed in the guest within the last second. */
  hasUserGesture: boolean;
}

export interface GuestLoadFailure {
  url: string;
  /** The browser's number for the failure. -3 means that the load was interrupted. */
  errorCode: number;
  /** The browser's name for the failure, such as "ERR_NAME_NOT_RESOLVED". */
  errorDescription: string;
}

export interface GuestKey {
  kind: 'down' | 'up';
  key: string;
  code: string;
  altKey: boolean;
  ctrlKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
  isRepeat: boolean;
}

export interface GuestWindowRequest {
  url: string;
  referrer: string;
  disposition: 'foreground-tab' | 'background-tab' | 'new-window';
  hasUserGesture: boolean;
  /**
   * Keeps the window as a guest in the same partition, with its opener and its form data, as sign-in windows need it.
   * Call it before the listener returns. The page starts only after whoever awaits the guest has added listeners to it.
   * In the opener's own slot it covers the opener, and the user can close it.
   */
  accept(options: { host: Page; slot: string }): Promise<Guest>;
}

export interface GuestSession {
  cookies(url?: string): Promise<GuestCookie[]>;
  setCookie(cookie: GuestCookie): Promise<void>;
  removeCookie(url: string, name: string): Promise<void>;
  clearStorage(origin: string, kinds: readonly GuestStorageKind[]): Promise<void>;
  /** Removes all cookies, storage and cached files. */
  clear(): Promise<void>;
  /** Decides what a site may do. It is asked when the site's page opens. Without a policy everything is denied. */
  setPermission(decide: (origin: string, kind: GuestPermission) => boolean): void;
  /**
   * Keeps the https requests of this partition's guests for certain hosts waiting until the application is ready for them.
   * Neither the browser nor this method reports WebSockets.
   */
  holdRequests(hold: GuestRequestHold): Dispose;
  /**
   * Answers the requests of this partition's guests for one host, such as "document-1.localhost", over http. Pages of other
   * origins can only link to it, unless its name is a secret.
   */
  serve(
    host: string,
    answer: (request: Request) => Promise<Response>,
    options?: { isSecret?: boolean },
  ): Dispose;
  /** Fires when a guest starts a download. It is cancelled unless a listener calls `saveTo`. */
  readonly onDownload: Listen<GuestDownload>;
}

export interface GuestRequestHold {
  /** Host names without a port. "*.site.example" stands for all names below "site.example". */
  hosts: readonly string[];
  /** The request fails if this rejects. */
  prepare: (url: string) => Promise<void>;
}

export type GuestPermission =
  | 'camera'
  | 'clipboard-read'
  | 'geolocation'
  | 'microphone'
  | 'midi'
  | 'notifications';

export interface GuestDownload {
  readonly id: string;
  /** The guest that started it, or null if that is unknown. */
  readonly guestId: number | null;
  readonly url: string;
  /** The name that the site suggests, without any folder. */
  readonly fileName: string;
  /** Fires as bytes arrive. `totalBytes` is null while the size is unknown. */
  readonly onProgress: Listen<{ receivedBytes: number; totalBytes: number | null }>;
  /** Settles when the file is at its place, or will not be. */
  readonly finished: Promise<'completed' | 'cancelled' | 'failed'>;
  /**
   * Moves the file to this path once it is complete. Call it before the listener returns. The path may be a promise, so
   * that the user can be asked meanwhile; null cancels.
   */
  saveTo(path: string | Promise<string | null>): void;
  cancel(): void;
}

export type GuestStorageKind = 'localStorage' | 'indexedDb' | 'serviceWorkers' | 'cacheStorage';

export interface GuestCookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  expires?: number;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
  /** Gives the cookie only to frames inside pages of this site, such as "http://library.localhost". */
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}
