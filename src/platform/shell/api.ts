import type { AddressMap } from '#shared/address-map.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Channel } from '#shared/rpc/channel.ts';

/** Registers a listener and returns what removes it. */
export type Listen<Event = void> = (listener: (event: Event) => void) => Dispose;

export interface ShellOptions {
  /** Names the application to the system; lower case. */
  id: string;
  /** The user-data directory: lock, browser profile and keys live there. */
  dataDirectory: string;
  /** The folder of the built pages. */
  pagesDirectory: string;
  /** Chosen by what the machine has, if not given. */
  mode?: ShellMode;
  /** The language of dialogs, asked each time. */
  language: () => string;
  /** Whether the browser may draw with the graphics adapter, asked before it starts. Software if not given. */
  canUseGpu?: () => Promise<boolean>;
  log: CategoryLogger;
  /** Where links to the hosted services lead in development, asked for each link. */
  readAddressMap?: () => AddressMap | undefined;
}

/** What a desktop gives the main process. `createShell` of `shell.ts` makes the one for this machine. */
export interface Shell {
  readonly app: ShellApp;
  readonly windows: Windows;
  readonly ipc: Ipc;
  readonly schemes: Schemes;
  readonly dialogs: Dialogs;
  readonly notifications: Notifications;
  readonly clipboard: Clipboard;
  readonly secrets: Secrets;
  readonly power: Power;
  readonly screens: Screens;
  readonly guests: Guests;
}

/**
 * `window`: windows of a Chromium of our own. `headless`: the same without a display. `any-browser`: the
 * person opens `newAddress` in whatever browser there is; bounds and states then do nothing.
 */
export type ShellMode = 'window' | 'headless' | 'any-browser';

export interface ShellApp {
  /** Known once `start` has settled: without a browser that works, any other has to do. */
  readonly mode: ShellMode;
  /** Whether this is the only instance for its data directory. */
  requestSingleInstance(): boolean;
  /**
   * Hands this launch over to the first instance. Answers what that has to say to the person; nothing when
   * it is only starting, just ending, or hangs: then ask for the instance again.
   */
  reportLaunch(): Promise<string | undefined>;
  /** Takes later launches over. Nothing as an answer sends them away to try again. */
  answerLaunches(answer: (launch: { argv: string[]; cwd: string }) => string | undefined): void;
  /** Only this user can enter it. It goes with the instance, or with the next one's start after a crash. */
  readonly temporaryDirectory: string;
  /** Opens the way for pages; register schemes and handlers first. */
  start(): Promise<void>;
  /** Closes all windows without asking, the browser and the server. Later calls share the first one. */
  quit(): Promise<void>;
  /** An address that shows the window in any browser. It works once and for an hour. */
  newAddress(window: ShellWindow): string;
  /** Opens http, https and mailto addresses outside the application. */
  openExternal(url: string): Promise<void>;
  /** Opens a file or folder with the program that the system has for it. */
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  /** The last window has closed. The process goes on until `quit`. */
  readonly onAllClosed: Listen;
  /** The browser ended by itself; its windows come back by themselves. */
  readonly onBrowserLost: Listen;
  readonly onBrowserBack: Listen;
}

export interface Bounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface Windows {
  open(options: WindowOptions): Promise<ShellWindow>;
  /** The open ones, oldest first. */
  all(): ShellWindow[];
  focused(): ShellWindow | undefined;
  /** Fires before the window's page starts to load. Opening the window may still fail. */
  readonly onCreated: Listen<ShellWindow>;
  readonly onOpened: Listen<ShellWindow>;
  /** Reports the path of each file that the user picked or dropped and that a page asked `pathOf` for. */
  readonly onFilePicked: Listen<string>;
}

export interface WindowOptions {
  /** What the window is for; the application's own word. */
  role: string;
  /** A path among the application's own pages: "/index.html?view=1#/tasks". */
  address: string;
  bounds?: Partial<Bounds>;
  state?: WindowState;
}

export interface ShellWindow {
  readonly id: number;
  readonly role: string;
  readonly page: Page;
  readonly isClosed: boolean;
  readonly isFocused: boolean;
  /** False while minimised or in a hidden tab. */
  readonly isVisible: boolean;
  /** The bounds in the normal state; the last known ones once the window has closed. */
  getBounds(): Promise<Bounds>;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  getState(): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  /** Brings the window to the front, also from the minimised state. */
  focus(): Promise<void>;
  /** False when a closing handler kept it open; `force` asks none. */
  close(options?: { force?: boolean }): Promise<boolean>;
  /** Asked before the window closes, by the person or by `close`. False keeps it open. */
  onClosing(handler: () => boolean | Promise<boolean>): Dispose;
  readonly onClosed: Listen;
  readonly onFocusChanged: Listen<boolean>;
  /** Bounds or state have changed; the person may still be dragging. */
  readonly onBoundsChanged: Listen;
}

export interface Page {
  /** Never used again for another page. */
  readonly id: number;
  /** What is shown now, with the page's own routes; in the form that `WindowOptions.address` takes. */
  readonly address: string;
  /** Until the page's own scripts have run. */
  readonly isLoading: boolean;
  load(address: string): Promise<void>;
  reload(): Promise<void>;
  /** Reaches the document shown now; lost while none is connected. */
  send(channel: string, ...args: unknown[]): void;
  /** Runs a script in the page and answers its value. Not in any-browser mode. */
  evaluate(script: string): Promise<unknown>;
  /** A PNG picture of what the page shows. Not in any-browser mode. */
  capture(): Promise<Uint8Array>;
  readonly onLoaded: Listen;
  /** The document has gone: another address, a reload, a crash, a closed window. Not for in-page routes. */
  readonly onUnloaded: Listen<{ documentId: string }>;
  /** Fires when a new document replaces an earlier one. Not for frames or in-page routes. */
  readonly onNavigated: Listen;
  /** The page's process died; the page is being loaded again. */
  readonly onCrashed: Listen;
}

/** Who sent a message: always the top document of a window that shows the application's own pages. */
export interface Sender {
  readonly window: ShellWindow;
  readonly page: Page;
  /** Another one after each load. */
  readonly documentId: string;
  /** Where the document was loaded from, without the page's later routes. */
  readonly address: string;
  /** False once the document has gone. */
  readonly isCurrent: boolean;
}

/**
 * Messages between the main process and pages. Values arrive as they were sent: plain records, lists,
 * Date, Map, Set, bytes, bigint and undefined. A failed request rejects in the page with an error that
 * has the same message, `code` and `trpcDetails`, never the stack.
 */
export interface Ipc {
  handle(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): Dispose;
  /** For what a page must know before its own code goes on; the page stands still meanwhile. No bytes. */
  handleSync(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): Dispose;
  on(channel: string, listener: (from: Sender, ...args: unknown[]) => void): Dispose;
  /** Takes the channels of that name, one a document. Listen at once: the first message is there. */
  acceptChannels(name: string, accept: (channel: Channel, from: Sender) => void): Dispose;
  /** Sends to every window; one that fails does not keep the others from hearing it. */
  broadcast(channel: string, ...args: unknown[]): void;
}

export interface PrivilegedScheme {
  readonly scheme: string;
  readonly privileges: Readonly<Record<string, boolean | undefined>>;
}

export interface Schemes {
  /**
   * Declares what pages may do with schemes; only the first call counts. Every scheme here is a secure,
   * streaming origin of its own, so only `corsEnabled` changes anything: it lets our pages read the responses.
   */
  declare(schemes: readonly PrivilegedScheme[]): void;
  /**
   * Serves a scheme ("local-file://...") to pages. The handler sees the logical address; its documents are
   * strangers to the application's pages and get no bridge.
   */
  register(scheme: string, handle: (request: Request) => Promise<Response>): Dispose;
  /** Where a page loads a logical address from. Good for this data directory only: store the logical one. */
  toPageAddress(address: string): string;
  /** The logical address behind one that a page shows; any other address as it is. */
  toLogicalAddress(url: string): string;
}

export interface FileFilter {
  name: string;
  /** Without the dot. */
  extensions: string[];
}

/** Drawn in the window given, else in the focused one, else in a window of their own. */
export interface Dialogs {
  /** The chosen paths; none when the person cancelled. */
  open(
    window: ShellWindow | null,
    options: {
      kind: 'file' | 'folder';
      many?: boolean;
      title?: string;
      filters?: FileFilter[];
      /** A folder. */
      start?: string;
    },
  ): Promise<string[]>;
  save(
    window: ShellWindow | null,
    options: { name?: string; title?: string; filters?: FileFilter[]; start?: string },
  ): Promise<string | null>;
  /** The index of the chosen button. Escape chooses `cancel`, the last button if not given. */
  message(
    window: ShellWindow | null,
    options: {
      kind?: 'info' | 'question' | 'warning' | 'error';
      text: string;
      detail?: string;
      buttons: string[];
      cancel?: number;
    },
  ): Promise<number>;
}

export interface Notifications {
  /** Settles when the notice goes; the signal takes it away. */
  show(options: {
    title: string;
    body?: string;
    silent?: boolean;
    signal?: AbortSignal;
  }): Promise<'clicked' | 'closed' | 'unavailable'>;
}

export interface ClipboardContent {
  text?: string;
  html?: string;
  /** PNG. */
  image?: Uint8Array;
}

export interface Clipboard {
  read(): Promise<ClipboardContent>;
  /** Replaces everything on the clipboard by these forms of one thing. */
  write(content: ClipboardContent): Promise<void>;
}

/**
 * Encrypts texts for files and tables of the application. `keyring`: the key lies in the system's keyring.
 * `file`: there is none, and the key lies in a file that only this user can read; whoever needs a real
 * keyring must refuse.
 */
export interface Secrets {
  readonly strength: 'keyring' | 'file';
  encrypt(text: string): Uint8Array;
  /** Throws for bytes that were changed or whose key is out of reach. */
  decrypt(bytes: Uint8Array): string;
}

export interface Power {
  /** Keeps the system from going to sleep until disposed; null when it cannot. */
  keepAwake(reason: string): Promise<Dispose | null>;
  /** The system has slept since then (milliseconds of `Date.now`). Heard within seconds of waking up. */
  readonly onResumed: Listen<{ asleepSince: number }>;
}

export interface Screen {
  bounds: Bounds;
  /** Without panels and docks. */
  workArea: Bounds;
  scale: number;
  isPrimary: boolean;
}

export interface Screens {
  /** Empty in any-browser mode. */
  all(): Promise<Screen[]>;
}

/** Third-party sites inside a page. Not there yet: every call fails with "GUESTS_UNAVAILABLE". */
export interface Guests {
  create(options: {
    host: Page;
    /** The id of the element that the guest fills. */
    slot: string;
    /** "persist:..." is kept over restarts. */
    partition: string;
    url: string;
  }): Promise<Guest>;
  session(partition: string): Promise<GuestSession>;
}

export interface Guest extends Page {
  back(): Promise<void>;
  forward(): Promise<void>;
  stop(): Promise<void>;
  close(): Promise<void>;
  addScript(script: string): Promise<Dispose>;
  onNavigate(handler: (url: string) => 'allow' | 'block'): Dispose;
  readonly onNewWindow: Listen<string>;
}

export interface GuestSession {
  cookies(url?: string): Promise<GuestCookie[]>;
  setCookie(cookie: GuestCookie): Promise<void>;
  clear(): Promise<void>;
  setPermission(decide: (origin: string, kind: string) => boolean): void;
}

export interface GuestCookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  expires?: number;
  secure?: boolean;
  httpOnly?: boolean;
  sameSite?: 'Strict' | 'Lax' | 'None';
}

/** The page's side, `window.shell`: there before any other script of the page. */
export interface PageShell {
  readonly documentId: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  invokeSync(channel: string, ...args: unknown[]): unknown;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): Dispose;
  /** One two-way pipe a name, taken by `Ipc.acceptChannels`. */
  channel(name: string): Channel;
  /** The main process has gone; nothing works any more in this document. */
  onClosed(listener: () => void): Dispose;
  /** Where a dropped or picked file lies; null in any-browser mode. */
  pathOf(file: File): Promise<string | null>;
  toPageAddress(address: string): string;
  toLogicalAddress(url: string): string;
}

declare global {
  interface Window {
    readonly shell: PageShell;
  }
}
