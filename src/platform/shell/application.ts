import { waitAtMost } from '#shared/async/deadline.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type {
  Bounds,
  BrowserProcess,
  GraphicsAdapterInfo,
  Screen,
  ShellApp,
  ShellMode,
  ShellOptions,
  ShellWindow,
  SiteStorage,
} from './api.ts';
import type { Browser } from './browser/browser.ts';
import type { AppAddresses } from './host/app-addresses.ts';
import type { AppSite } from './host/app-site.ts';
import type { IpcHub } from './host/ipc.ts';
import type { ShellState } from './host/shell-state.ts';
import type { ShellServer } from './host/server.ts';
import type { WindowRegistry } from './host/window-registry.ts';
import type { DesktopServices } from './native/desktop-services.ts';
import type { InstanceLock, Launch } from './native/instance-lock.ts';
import { openOutside, showInFolder, toReachable } from './native/outside.ts';

interface Deps {
  mode: ShellMode;
  /** Creates the browser for the pages served at `port`. It is not called in any-browser mode. */
  createBrowser: (port: number) => Promise<Browser>;
  server: ShellServer;
  site: AppSite;
  windows: WindowRegistry;
  ipc: IpcHub;
  lock: InstanceLock;
  memory: ShellState;
  addresses: AppAddresses;
  desktop: Pick<DesktopServices, 'pointer' | 'close'>;
  guests: { close(): Promise<void> };
  readAddressMap: ShellOptions['readAddressMap'];
  /** Opens a URL in a new tab of the user's browser, or in a popup of the given size. */
  openInPage: (url: string, popupSize?: Pick<Bounds, 'width' | 'height'>) => Promise<void>;
  log: CategoryLogger;
}

const signInWindowSize = { width: 460, height: 600 };
const startTimeoutMs = 10_000;

/** Starts and stops the server, browser and instance lock that the rest of the shell depends on. */
export class ShellApplication implements ShellApp {
  readonly #deps: Deps;
  readonly #browserLost = new Emitter();
  readonly #browserBack = new Emitter();
  readonly #gpuFailed = new Emitter();
  #mode: ShellMode;
  #markLaunched = (): void => {};
  #browser: Browser | undefined;
  #starting: Promise<void> | undefined;
  #ending: Promise<void> | undefined;

  readonly launched = new Promise<void>((resolve) => (this.#markLaunched = resolve));
  readonly onAllClosed: ShellApp['onAllClosed'];
  readonly openPath = openOutside;
  readonly showInFolder = showInFolder;
  readonly onBrowserLost = this.#browserLost.on;
  readonly onBrowserBack = this.#browserBack.on;
  readonly onGpuFailed = this.#gpuFailed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#mode = deps.mode;
    deps.ipc.on('~outside', (_from, url) => this.#openLink(String(url)));
    this.onAllClosed = deps.windows.onAllClosed;
  }

  get mode(): ShellMode {
    return this.#mode;
  }

  get temporaryDirectory(): string {
    return this.#deps.lock.temporaryDirectory;
  }

  get isInspected(): boolean {
    return this.#browser?.isInspected === true;
  }

  get sites(): SiteStorage | undefined {
    return this.#browser?.sites;
  }

  requestSingleInstance(): boolean {
    return this.#deps.lock.request();
  }

  reportLaunch(): Promise<string | undefined> {
    return this.#deps.lock.report({ argv: process.argv, cwd: process.cwd() });
  }

  answerLaunches(answer: (launch: Launch) => string | undefined): void {
    this.#deps.lock.answerLaunch = answer;
  }

  start(): Promise<void> {
    this.#starting ??= this.#start();
    return this.#starting;
  }

  quit(): Promise<void> {
    this.#ending ??= this.#end();
    return this.#ending;
  }

  newAddress(window: ShellWindow): string {
    const { windows, addresses } = this.#deps;
    const open = windows.all().find((candidate) => candidate === window);
    if (!open) throw new CodedError('WINDOW_CLOSED', { details: { kind: 'shell' } });
    return addresses.ticketUrl(open, { isPrinted: true });
  }

  async openExternal(url: string): Promise<void> {
    if (!/^(https?|mailto):/i.test(url) || !URL.canParse(url)) {
      throw new CodedError('ADDRESS_REFUSED', { details: { kind: 'shell' } });
    }
    const reachable = this.#toReachable(url);
    if (this.#mode === 'any-browser') return this.#deps.openInPage(reachable);
    if (this.#mode === 'headless') {
      await this.#browser?.openOutside(reachable);
      return;
    }
    try {
      await openOutside(reachable);
    } catch (error) {
      // When the system has no default browser, fall back to ours.
      if (!this.#browser || !reachable.startsWith('http')) throw error;
      await this.#browser.openOutside(reachable);
    }
  }

  async openDevToolsWindow(url: string): Promise<() => Promise<void>> {
    if (this.#browser) return this.#browser.openOutside(url);
    throw new CodedError('ANY_BROWSER_MODE', { details: { kind: 'shell' } });
  }

  async openApplicationLink(url: string): Promise<void> {
    const isRefused = /^(file|https?|javascript|data|blob|about|vbscript|view-source):/i.test(url);
    if (isRefused || !/^[a-z][a-z\d+.-]+:/i.test(url) || !URL.canParse(url)) {
      throw new CodedError('ADDRESS_REFUSED', { details: { kind: 'shell' } });
    }
    await openOutside(url);
  }

  async openSignInPage(url: string, signal: AbortSignal): Promise<void> {
    const reachable = this.#toReachable(url);
    if (reachable === url) return this.openExternal(url);
    if (!this.#browser) return this.#deps.openInPage(reachable, signInWindowSize);
    await this.#browser.openPopup(reachable, signInWindowSize, signal);
  }

  async screens(): Promise<Screen[]> {
    return (await this.#browser?.screens()) ?? [];
  }

  async graphicsAdapters(): Promise<GraphicsAdapterInfo[]> {
    return (await this.#browser?.graphicsAdapters()) ?? [];
  }

  async browserProcesses(): Promise<BrowserProcess[]> {
    return (await this.#browser?.processes()) ?? [];
  }

  async pointer(): Promise<{ x: number; y: number } | undefined> {
    const pixels = await this.#deps.desktop.pointer();
    if (!pixels) return undefined;
    // The other positions are in the browser's units. On X11 all screens have the same scale.
    const [screen] = await this.screens();
    const scale = screen?.scale ?? 1;
    return { x: Math.round(pixels.x / scale), y: Math.round(pixels.y / scale) };
  }

  #toReachable(url: string): string {
    const addressMap = this.#deps.readAddressMap?.();
    return addressMap ? toReachable(url, addressMap) : url;
  }

  async #start(): Promise<void> {
    const { server, site, memory } = this.#deps;
    // The browser takes longest to start, so nothing else loads before its launch.
    const prepared = this.launched.then(() => site.prepare());
    // Its failure counts once the browser has started.
    prepared.catch(() => {});
    try {
      await server.listen(memory.read().port);
      memory.savePort(server.port);
      await this.#startBrowser();
    } finally {
      this.#markLaunched();
    }
    await prepared;
  }

  async #startBrowser(): Promise<void> {
    const { createBrowser, server, windows, log } = this.#deps;
    if (this.#mode === 'any-browser') return;
    const browser = await createBrowser(server.port);
    browser.onLaunched(this.#markLaunched);
    try {
      await browser.start();
    } catch (error) {
      if (this.#mode === 'headless') throw error;
      const details = error instanceof CodedError ? error.trpcDetails : undefined;
      log.error('The browser does not start; any other one will do', details);
      this.#mode = 'any-browser';
      return;
    }
    this.#browser = browser;
    windows.useBrowser(browser);
    browser.onLost(() => void this.#recover(browser));
    browser.onGpuFailed(() => this.#gpuFailed.emit());
    browser.onStrayLink((url) => this.#openLink(url));
  }

  /** Opens a link that the user followed in a page. */
  #openLink(url: string): void {
    this.openExternal(url).catch((error: unknown) => {
      this.#deps.log.warn('A link could not be opened', { error: errorMessage(error) });
    });
  }

  async #recover(browser: Browser): Promise<void> {
    this.#deps.log.warn('The browser has ended by itself');
    this.#browserLost.emit();
    if (await this.#deps.windows.recover(browser)) this.#browserBack.emit();
  }

  async #end(): Promise<void> {
    const { desktop, guests, lock, server, windows } = this.#deps;
    // A browser that is just starting would stay behind with an empty window.
    const started = this.#starting?.catch(() => {});
    if (started) await waitAtMost(startTimeoutMs, started);
    await Promise.all([this.#browser?.close(), guests.close(), waitAtMost(1000, desktop.close())]);
    for (const window of windows.all()) window.finishClosing();
    server.close();
    lock.release();
  }
}
