import type { AddressMap } from '#shared/address-map.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Channel } from '#shared/rpc/channel.ts';
import type { Guests, GuestSession } from './guests/api.ts';

/** Registers a listener and returns the function that removes it. */
export type Listen<Event = void> = (listener: (event: Event) => void) => Dispose;

export interface ShellOptions {
  /** The lower-case name by which the operating system knows the application. */
  id: string;
  /** The user-data directory, which holds the instance lock, the browser profile and the keys. */
  dataDirectory: string;
  /** The folder of the built pages. */
  pagesDirectory: string;
  /** The Content-Security-Policy of the pages. */
  pagePolicy?: string;
  /** Defaults to the best mode that the machine supports. */
  mode?: ShellMode;
  /** Returns the current language for dialogs. */
  language: () => string;
  /** Returns the languages that the system's user prefers, for pages to follow, where the browser may not know them. */
  systemLanguages?: () => string[];
  /** Returns the application's name as users know it. The default is `id`. */
  name?: () => string;
  /**
   * Returns whether the browser may use the GPU. It is called before the browser starts; the default is software
   * rendering.
   */
  canUseGpu?: () => Promise<boolean>;
  log: CategoryLogger;
  /** Returns the development address map, which redirects links to the hosted services. */
  readAddressMap?: () => AddressMap | undefined;
}

/** The desktop services that the main process uses. `createShell` in `shell.ts` creates the implementation. */
export type BrowserProxy =
  | { mode: 'direct' | 'system' }
  | { mode: 'fixed'; server: string; bypass?: string };

/** The network settings of the browser that shows the windows. */
export interface BrowserSession {
  /** Sets the proxy. The browser reads it when it starts. */
  setProxy(proxy: BrowserProxy): Promise<void>;
  /** Closes the open connections, where the session is able to. */
  closeAllConnections?(): Promise<void>;
  /** The storage of the sites that frames in our pages show. Undefined in any-browser mode. */
  readonly sites?: SiteStorage;
}

/** Gives access to the cookies that sites have from visits. Changing one also changes the copy that frames have. */
export interface SiteStorage extends Pick<GuestSession, 'cookies' | 'setCookie' | 'removeCookie'> {
  /**
   * Requests a document as if the user opened it in a window, but runs none of its scripts. Follows redirects. Rejects
   * with the signal's reason when it aborts.
   */
  visit(url: string, signal: AbortSignal): Promise<SiteVisit>;
  /** Lets frames in our pages have the cookies that visits of this site have set. Other sites have none there. */
  shareWithFrames(url: string): Promise<void>;
  /** Removes everything that these origins have stored. */
  clear(origins: readonly string[]): Promise<void>;
  /** Removes the cookies of all sites. */
  clearCookies(): Promise<void>;
}

export interface SiteVisit {
  status: number;
  /** The address and the cookies of each response, redirects included. */
  responses: { url: string; setCookie: string[] }[];
}

export interface Shell {
  readonly session: BrowserSession;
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
  readonly tray: Tray;
  readonly shortcuts: GlobalShortcuts;
  readonly guests: Guests;
}

/**
 * `window` shows pages in our own Chromium, and `headless` does so without a display. With `any-browser` the
 * user opens `newAddress` in any browser, and window bounds and states have no effect.
 */
export type ShellMode = 'window' | 'headless' | 'any-browser';

export interface ShellApp {
  /** The mode is final once `start` has settled. It falls back to `any-browser` when our browser cannot start. */
  readonly mode: ShellMode;
  /** Takes the instance lock. Returns false if another instance uses the data directory. */
  requestSingleInstance(): boolean;
  /**
   * Forwards this launch to the first instance and returns its message for the user. Returns undefined when that
   * instance is starting, quitting or hung; request the lock again then.
   */
  reportLaunch(): Promise<string | undefined>;
  /** Handles later launches. Returning undefined tells the other process to retry. */
  answerLaunches(answer: (launch: { argv: string[]; cwd: string }) => string | undefined): void;
  /** A directory that only this user can read. It is removed on quit, or at the next start after a crash. */
  readonly temporaryDirectory: string;
  /** Starts serving pages. Register schemes and handlers first. */
  start(): Promise<void>;
  /** Resolves when `start` has launched the browser's process, or does not need one. */
  readonly launched: Promise<void>;
  /**
   * Closes all windows without confirmation, then the browser and the server. Repeated calls share one promise.
   */
  quit(): Promise<void>;
  /** Returns a single-use URL that shows the window in any browser. It expires after an hour. */
  newAddress(window: ShellWindow): string;
  /** Opens http, https and mailto addresses outside the application. */
  openExternal(url: string): Promise<void>;
  /**
   * Shows a sign-in page. A local service's page gets a small window, which `signal` closes (in any-browser
   * mode the page has to close itself). Every other page opens in the user's browser, where their sessions are.
   */
  openSignInPage(url: string, signal: AbortSignal): Promise<void>;
  /**
   * Opens an address such as "tel:…" or "zoommtg:…" with the program that handles its scheme. Files, web addresses and
   * scripts are refused with "ADDRESS_REFUSED".
   */
  openApplicationLink(url: string): Promise<void>;
  /** Shows developer tools that `serveDevTools` has served. Returns the function that closes their window. */
  openDevToolsWindow(url: string): Promise<() => Promise<void>>;
  /** Opens a file or folder with its default application. */
  openPath(path: string): Promise<void>;
  showInFolder(path: string): Promise<void>;
  /**
   * Fires when the last window other than panels has closed. The process keeps running until `quit`.
   */
  readonly onAllClosed: Listen;
  /** Whether the browser's developer tools are open for one of our own pages. */
  readonly isInspected: boolean;
  /** Fires when the browser ends by itself. Its windows are reopened, unless the user has quit it. */
  readonly onBrowserLost: Listen;
  readonly onBrowserBack: Listen;
  /** Fires when the browser's GPU process has crashed. The browser then starts another one, or exits. */
  readonly onGpuFailed: Listen;
  /** Returns the graphics adapters that the browser knows, or an empty list in any-browser mode. */
  graphicsAdapters(): Promise<GraphicsAdapterInfo[]>;
  /** Returns the browser's processes, or an empty list in any-browser mode. */
  browserProcesses(): Promise<BrowserProcess[]>;
}

export interface BrowserProcess {
  pid: number;
  /** The browser's name for the process's purpose, such as "renderer" or "GPU". */
  type: string;
}

export interface GraphicsAdapterInfo {
  vendorId: number;
  deviceId: number;
  driverVersion?: string;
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
  /** Returns the open windows, oldest first. */
  all(): ShellWindow[];
  focused(): ShellWindow | undefined;
  /** Fires before the window's page starts to load. Opening the window may still fail. */
  readonly onCreated: Listen<ShellWindow>;
  readonly onOpened: Listen<ShellWindow>;
  /**
   * Reports the path of each file that the user picked or dropped and that a page asked `pathOf` for. The page learns it
   * once every listener is done.
   */
  onFilePicked(listener: (file: string) => Promise<void>): Dispose;
}

export interface WindowOptions {
  /** The application's own label for the window's purpose. */
  role: string;
  /** The path of one of the application's pages, such as "/index.html?view=1#/tasks". */
  address: string;
  bounds?: Partial<Bounds>;
  state?: WindowState;
  /**
   * A `panel` is a small window without a frame that stays on top and out of the taskbar. Where the system does not
   * support that, it is an ordinary window. The default is `standard`.
   */
  style?: 'standard' | 'panel';
  /** Opens the window without showing it. `show` shows it. */
  isHidden?: boolean;
}

export interface ShellWindow {
  readonly id: number;
  readonly role: string;
  readonly page: Page;
  /** True for a window with the style `panel`. */
  readonly isPanel: boolean;
  readonly isClosed: boolean;
  readonly isFocused: boolean;
  /** False while hidden, minimised or in a hidden tab. */
  readonly isVisible: boolean;
  /** Returns the bounds in the normal state, or the last known ones once the window has closed. */
  getBounds(): Promise<Bounds>;
  setBounds(bounds: Partial<Bounds>): Promise<void>;
  getState(): Promise<WindowState>;
  setState(state: WindowState): Promise<void>;
  /** Brings the window to the front, also from the minimised state. */
  focus(): Promise<void>;
  /** Shows a hidden window, and gives it the focus unless told otherwise. */
  show(options?: { focus?: boolean }): Promise<void>;
  /** Takes the window off the screen and the taskbar. Its page keeps running. Minimises where hiding is unsupported. */
  hide(): Promise<void>;
  readonly isHidden: boolean;
  readonly isAlwaysOnTop: boolean;
  /** Returns false where that is unsupported. */
  setAlwaysOnTop(isOnTop: boolean): Promise<boolean>;
  /** Asks for the user's attention at the window's taskbar entry, or stops asking. */
  flash(isFlashing: boolean): Promise<void>;
  /**
   * Lets clicks through to what lies below, except inside these rectangles of the page. `null` takes all clicks again.
   * Returns false where that is unsupported.
   */
  setClickThrough(except: readonly Bounds[] | null): Promise<boolean>;
  /** Closes the window. Returns false if a closing handler kept it open; `force` skips the handlers. */
  close(options?: { force?: boolean }): Promise<boolean>;
  /**
   * Registers a handler that runs before the user or `close` closes the window. Returning false keeps it open.
   */
  onClosing(handler: () => boolean | Promise<boolean>): Dispose;
  readonly onClosed: Listen;
  readonly onFocusChanged: Listen<boolean>;
  /** Fires when the bounds or state change, possibly while the user is still dragging. */
  readonly onBoundsChanged: Listen;
}

export interface Page {
  /** A unique id that is never reused. */
  readonly id: number;
  /** The current address including in-page routes, in the format of `WindowOptions.address`. */
  readonly address: string;
  /** True until the page's own scripts have run. */
  readonly isLoading: boolean;
  load(address: string): Promise<void>;
  reload(options?: { ignoreCache?: boolean }): Promise<void>;
  /** Sends a message to the current document. It is dropped while no document is connected. */
  send(channel: string, ...args: unknown[]): void;
  /**
   * Runs a script in the page and returns its value. `withUserGesture` simulates a click, without which some web APIs do
   * not work. Unavailable in any-browser mode.
   */
  evaluate(script: string, options?: { withUserGesture?: boolean }): Promise<unknown>;
  /**
   * Runs a script apart from the page's own scripts, which cannot see what it defines. Scripts of one `world` share their
   * globals until the page loads another document. Unavailable in any-browser mode.
   */
  evaluateIsolated(world: string, script: string): Promise<unknown>;
  /** Acts on the page as the user's mouse and keyboard do. Unavailable in any-browser mode. */
  sendInput(input: PageInput): Promise<void>;
  /** Returns a PNG screenshot of the page, or of a part of what it shows. Unavailable in any-browser mode. */
  capture(part?: Bounds): Promise<Uint8Array>;
  /** Opens the browser's developer tools for the page in a window of their own. Unavailable in any-browser mode. */
  openDevTools(): Promise<void>;
  /** Returns the page's frames, the main frame first. Frames of other sites are not among them. */
  frames(): Promise<PageFrame[]>;
  /** Returns the frames inside the page, those of other sites included. Empty in any-browser mode. */
  embeddedFrames(): EmbeddedFrame[];
  /**
   * Lets the application change the headers with which frames inside other frames load documents over https. Returning
   * undefined leaves them as they are. It has no effect in any-browser mode.
   */
  onFrameResponse(
    prepare: (response: FrameResponse) => Promise<ResponseHeaders | undefined>,
  ): Dispose;
  readonly onLoaded: Listen;
  /** Fires when the document unloads through navigation, reload, crash or close, but not for in-page routes. */
  readonly onUnloaded: Listen<{ documentId: string }>;
  /** Fires when a new document replaces an earlier one. Not for frames or in-page routes. */
  readonly onNavigated: Listen;
  /** Fires when a frame inside the page shows another document. The addresses are logical ones. */
  readonly onFrameNavigated: Listen<{ previousAddress: string; address: string }>;
  /** Fires when the page's process has crashed. The page is then reloaded. */
  readonly onCrashed: Listen;
}

export type PageInput =
  | { kind: 'click'; x: number; y: number }
  | { kind: 'wheel'; x: number; y: number; deltaX: number; deltaY: number }
  | ({ kind: 'key' } & PageKey)
  /** Inserts the text where the focus is, as a paste does. */
  | { kind: 'text'; text: string };

export interface PageKey {
  key: string;
  code: string;
  /** The virtual key code of Windows. */
  keyCode: number;
  /** The text that the key types, if any. */
  text?: string;
}

/** The values of each header, by its name in the server's spelling. */
export type ResponseHeaders = Readonly<Record<string, readonly string[]>>;

export interface FrameResponse {
  readonly frame: EmbeddedFrame;
  readonly url: string;
  readonly status: number;
  /**
   * Includes the cookies as "set-cookie". The browser has stored them; one that the application changes replaces what
   * frames in our pages got.
   */
  readonly headers: ResponseHeaders;
}

export interface EmbeddedFrame {
  /** Stays the same when the frame shows another document. */
  readonly id: string;
  /** The logical address of the current document. */
  readonly url: string;
  /** The frame that contains this one, or null if the page itself does. */
  readonly parent: EmbeddedFrame | null;
  readonly isGone: boolean;
  /** Runs a script in the frame's document and returns its value. Throws "FRAME_GONE" if it has none. */
  evaluate(script: string): Promise<unknown>;
}

export interface PageFrame {
  /** Stays the same when the frame shows another document. */
  id: string;
  url: string;
}

/** The sender of a message, which is always the top document of a window that shows one of our own pages. */
export interface Sender {
  readonly window: ShellWindow;
  readonly page: Page;
  /** Changes with each page load. */
  readonly documentId: string;
  /** The address from which the document was loaded, without later in-page routes. */
  readonly address: string;
  /** False once the document has unloaded. */
  readonly isCurrent: boolean;
  /** The size of what was sent to the document and has not reached it yet. */
  readonly waitingBytes: number;
}

/**
 * Carries messages between the main process and pages. It preserves plain objects, arrays, Date, Map, Set,
 * bytes, bigint and undefined. A failed request rejects in the page with the same message, `code` and
 * `trpcDetails`, but no stack.
 */
export interface Ipc {
  handle(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): Dispose;
  /** Handles a synchronous request, which blocks the page until it returns. The values cannot contain bytes. */
  handleSync(channel: string, handler: (from: Sender, ...args: unknown[]) => unknown): Dispose;
  on(channel: string, listener: (from: Sender, ...args: unknown[]) => void): Dispose;
  /**
   * Accepts the channels with this name, one per document. Subscribe synchronously, because the first message
   * follows at once.
   */
  acceptChannels(name: string, accept: (channel: Channel, from: Sender) => void): Dispose;
  /** Sends a message to every window, even if sending to one of them fails. */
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
   * Serves a scheme ("local-file://...") to pages. The handler sees the logical address. Its documents are
   * cross-origin to the application's pages and get no bridge.
   */
  register(scheme: string, handle: (request: Request) => Promise<Response>): Dispose;
  /**
   * Returns the URL from which a page loads a logical address. It is valid only for this data directory, so
   * store the logical one.
   */
  toPageAddress(address: string): string;
  /** Converts a page URL back to its logical address. Other URLs are returned unchanged. */
  toLogicalAddress(url: string): string;
}

export interface FileFilter {
  name: string;
  /** File extensions without the leading dot. */
  extensions: string[];
}

/** Shows dialogs in the given window, else in the focused one, else in a new window. */
export interface Dialogs {
  /** Returns the chosen paths, or an empty list if the user cancelled. */
  open(
    window: ShellWindow | null,
    options: {
      kind: 'file' | 'folder';
      many?: boolean;
      title?: string;
      filters?: FileFilter[];
      /** The folder that the dialog opens in. */
      start?: string;
    },
  ): Promise<string[]>;
  /** The folder in which the user last saved a file, if any. The next dialog for saving opens there. */
  readonly saveFolder?: string;
  save(
    window: ShellWindow | null,
    options: { name?: string; title?: string; filters?: FileFilter[]; start?: string },
  ): Promise<string | null>;
  /** Returns the index of the chosen button. Escape chooses `cancel`, which defaults to the last button. */
  message(
    window: ShellWindow | null,
    options: {
      kind?: 'info' | 'question' | 'warning' | 'error';
      text: string;
      detail?: string;
      buttons: string[];
      cancel?: number;
      /** Set it if the user does not expect the message. A key that was meant for something else must not answer it. */
      isUnexpected?: boolean;
    },
  ): Promise<number>;
}

export interface Notifications {
  /** Shows a notification and settles when it closes. Aborting the signal dismisses it. */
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
  /** The image in PNG format. */
  image?: Uint8Array;
}

export interface Clipboard {
  read(): Promise<ClipboardContent>;
  /** Replaces the clipboard's content with the given formats. */
  write(content: ClipboardContent): Promise<void>;
  readonly formats: ClipboardFormats;
}

/** The clipboard's formats as other programs name them, such as "text/uri-list". Only X11 has them. */
export interface ClipboardFormats {
  /** Returns null where that is unsupported. */
  list(): Promise<string[] | null>;
  /** Returns null if the clipboard does not hold the format. */
  read(name: string): Promise<Uint8Array | null>;
  /** Replaces the clipboard's content. Returns false where that is unsupported. */
  write(formats: Readonly<Record<string, Uint8Array>>): Promise<boolean>;
}

/**
 * Encrypts text that the application stores. With `keyring` the key is in the system keyring. With `file` no
 * keyring is available and the key is in a file that only this user can read; callers that require a keyring
 * must refuse that.
 */
export interface Secrets {
  readonly strength: 'keyring' | 'file';
  encrypt(text: string): Uint8Array;
  /** Decrypts the bytes. Throws if they were modified or their key is unavailable. */
  decrypt(bytes: Uint8Array): string;
  /** Asks a keyring again that has refused or was missing. */
  retryKeyring(): void;
}

export interface Power {
  /** Keeps the system awake until disposed. Returns null where that is not supported. */
  keepAwake(reason: string): Promise<Dispose | null>;
  /** Fires right before the system goes to sleep, where the system announces that. */
  readonly onSuspending: Listen;
  /** Fires within seconds after the system wakes. `asleepSince` is in milliseconds since the epoch. */
  readonly onResumed: Listen<{ asleepSince: number }>;
  /** Fires at the latest a minute after the user has locked the screen, where the system says so. */
  readonly onLocked: Listen;
}

export interface Screen {
  bounds: Bounds;
  /** The screen's area without panels and docks. */
  workArea: Bounds;
  scale: number;
  isPrimary: boolean;
}

export interface Screens {
  /** Returns all screens, or an empty list in any-browser mode. */
  all(): Promise<Screen[]>;
  /** Returns the position of the pointer, or undefined where it is unknown. */
  pointer(): Promise<{ x: number; y: number } | undefined>;
}

export type TrayMenuEntry =
  | { kind: 'separator' }
  | {
      kind?: 'entry';
      label: string;
      isEnabled?: boolean;
      /** Shows a check mark if true, and room for one if false. */
      isChecked?: boolean;
      submenu?: readonly TrayMenuEntry[];
      onClick?: () => void;
    };

export interface TrayContent {
  /** The text that the panel shows when the pointer rests on the icon. */
  title: string;
  /** The icon in PNG format. */
  icon: Uint8Array;
  menu: readonly TrayMenuEntry[];
}

export interface TrayItem {
  update(content: Partial<TrayContent>): void;
  /** Fires when the user clicks the icon itself, not an entry of its menu. */
  readonly onClicked: Listen;
  close(): Promise<void>;
}

export interface Tray {
  /**
   * Adds the application's icon to the system's tray, and waits for one that has not started yet. Returns null where
   * there can be none.
   */
  create(content: TrayContent): Promise<TrayItem | null>;
  /** Shows a number at the application's icon in the dock or taskbar; 0 removes it. Returns false if unsupported. */
  setBadge(count: number): Promise<boolean>;
}

export interface GlobalKeyEvent {
  kind: 'down' | 'up';
  /** The name of the physical key in the format of `KeyboardEvent.code`, such as "ControlLeft". */
  code: string;
}

/** Shortcuts and keys that work while another program is in front. */
export interface GlobalShortcuts {
  /**
   * Registers an accelerator such as "Control+Shift+K". Returns `taken` if another program uses it, and `invalid` if
   * it names no key.
   */
  register(
    accelerator: string,
    onPressed: () => void,
  ): Promise<Dispose | 'taken' | 'invalid' | 'unsupported'>;
  /** Reports every key that is pressed or released, in any program. Returns null where that is unsupported. */
  watchKeys(listener: (event: GlobalKeyEvent) => void): Promise<Dispose | null>;
}

/** The page's side of the shell, `window.shell`. It is defined before any other script runs. */
export interface PageShell {
  readonly documentId: string;
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  invokeSync(channel: string, ...args: unknown[]): unknown;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (...args: unknown[]) => void): Dispose;
  /** Returns the two-way channel with this name, which `Ipc.acceptChannels` accepts. */
  channel(name: string): Channel;
  /** Registers a listener for the loss of the main process, after which no call works in this document. */
  onClosed(listener: () => void): Dispose;
  /** Returns the path of a dropped or picked file, or null in any-browser mode. */
  pathOf(file: File): Promise<string | null>;
  toPageAddress(address: string): string;
  toLogicalAddress(url: string): string;
}

declare global {
  interface Window {
    readonly shell: PageShell;
  }
}
