import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { delay } from '#shared/async/abort.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Page } from '../api.ts';
import { ignoreGone } from '../browser/pipe.ts';
import { GuestClipboard } from './clipboard.ts';
import type { BrowserCookie } from '../browser/cookies.ts';
import type { OpenDevToolsWindow } from './dev-tools.ts';
import { GuestDownloads } from './downloads.ts';
import { GuestBrowser, type GuestPopup } from './guest-browser.ts';
import { GuestPage } from './guest-page.ts';
import { type GuestProxyRoute, NetworkGate } from './network-gate.ts';
import { GuestPermissions } from './permissions.ts';
import { RequestHolds } from './request-holds.ts';
import { type GuestTarget, watchFirstDocument } from './target.ts';

export interface PartitionDeps {
  binary: string;
  name: string;
  /** Holds the partition's browser profile. */
  directory: string;
  temporaryDirectory: string;
  route: GuestProxyRoute;
  isProtected: (port: number) => boolean;
  isServicePort: (port: number) => boolean;
  findSitePort?: (host: string) => number | undefined;
  siteKeyDigest?: () => string | undefined;
  language: () => string;
  systemLanguages?: () => string[];
  toReachable: (url: string) => string;
  chooseFiles: (host: Page, many: boolean) => Promise<string[]>;
  openDevToolsWindow: OpenDevToolsWindow;
  onPageOpened: (page: GuestPage) => void;
  log: CategoryLogger;
}

interface Running {
  browser: GuestBrowser;
  clipboard: GuestClipboard;
  /** Our own empty page, which gives access to the clipboard and the storage. */
  tools: GuestTarget;
}

/** An unused browser ends after this time. */
const unusedLastsMs = 30_000;
const cookiesTimeoutMs = 2000;
/** As long as in other browsers, because many pages ask their server for an address before they open it. */
const windowGestureLastsMs = 5000;

/** One storage partition: a browser process with a profile, a way to the network and the guests in it. */
export class GuestPartition {
  readonly pages = new Set<GuestPage>();
  readonly gate: NetworkGate;
  readonly permissions = new GuestPermissions((...command) => this.#sendIfRunning(...command));
  readonly holds = new RequestHolds();
  readonly downloads: GuestDownloads;
  readonly #deps: PartitionDeps;
  readonly #starting = new SingleFlight<'', Running>();
  #running: Running | undefined;
  #closing: Promise<unknown> = Promise.resolve();
  /** The browser forgets these when it ends, but for the user it has not. */
  #sessionCookies: BrowserCookie[] = [];
  #scale = 1;
  #unusedTimer: NodeJS.Timeout | undefined;

  constructor(deps: PartitionDeps) {
    this.#deps = deps;
    this.gate = new NetworkGate(deps);
    this.downloads = new GuestDownloads({
      // Many systems keep temporary files in memory, where a large download finds no place.
      directory: path.join(deps.directory, 'downloads'),
      findGuest: (frameId) => this.#findByFrame(frameId),
      log: deps.log,
    });
  }

  /** Returns whether the partition can hold any data. */
  get isUsed(): boolean {
    return this.#running !== undefined || existsSync(this.#deps.directory);
  }

  async open(host: Page, slot: string): Promise<GuestPage> {
    const scale = await host.evaluate('devicePixelRatio').catch(() => 1);
    if (typeof scale === 'number') this.#scale = scale;
    await this.start();
    return this.#createPage(host, slot);
  }

  /** Sends a command about the partition's storage. */
  async send<Result>(method: string, params?: object): Promise<Result> {
    const { tools } = await this.start();
    this.#endIfUnused();
    return tools.send<Result>(method, params);
  }

  async start(): Promise<Running> {
    return this.#starting.run('', async () => {
      await this.#closing;
      this.#running ??= await this.#launch();
      return this.#running;
    });
  }

  /** Removes everything that the partition stores. Its guests load again. */
  async clear(): Promise<void> {
    const pages = Array.from(this.pages);
    await this.#end();
    this.#sessionCookies = [];
    await rm(this.#deps.directory, { recursive: true, force: true, maxRetries: 5 });
    await Promise.all(pages.map((page) => page.reload().catch(ignoreGone)));
  }

  async close(): Promise<void> {
    clearTimeout(this.#unusedTimer);
    for (const page of this.pages) page.end();
    await this.#starting.run('', async () => this.#running!).catch(() => {});
    await this.#end();
  }

  async #launch(): Promise<Running> {
    await this.gate.start();
    let browser: GuestBrowser | undefined;
    try {
      browser = await this.#startBrowser();
      return await this.#prepare(browser);
    } catch (error) {
      await browser?.close();
      this.gate.stop();
      throw error;
    }
  }

  async #startBrowser(): Promise<GuestBrowser> {
    const { binary, directory, temporaryDirectory, language, systemLanguages } = this.#deps;
    for (let attempt = 1; ; attempt++) {
      try {
        return await GuestBrowser.start({
          binary,
          profileDirectory: directory,
          temporaryDirectory,
          proxyPort: this.gate.port,
          scale: this.#scale,
          language: language(),
          languages: systemLanguages?.(),
          siteKeyDigest: this.#deps.siteKeyDigest?.(),
        });
      } catch (error) {
        // Retry, because the browser of a killed instance may hold the profile a moment longer.
        if (attempt === 5) throw error;
        await delay(300);
      }
    }
  }

  async #prepare(browser: GuestBrowser): Promise<Running> {
    browser.pipe.onClosed(() => this.#lose(browser));
    browser.onPopup((popup) => void this.#openPopup(popup).catch(ignoreGone));
    const cookies = this.#sessionCookies;
    const [tools] = await Promise.all([
      this.#openTools(browser),
      this.downloads.watch(browser.pipe),
      this.permissions.deny(browser.pipe),
      cookies.length > 0 && browser.pipe.send('Storage.setCookies', { cookies }),
    ]);
    const clipboard = new GuestClipboard(tools);
    await clipboard.start();
    clipboard.onCopied((content) => {
      // Only what the user has just copied leaves the guests.
      const active = Array.from(this.pages).find((page) => page.hasUserGesture());
      active?.copied.emit(content);
    });
    return { browser, clipboard, tools };
  }

  /** Opens an empty page of an origin that no site can guess. */
  async #openTools(browser: GuestBrowser): Promise<GuestTarget> {
    const host = `${randomBytes(16).toString('hex')}.localhost`;
    const origin = `http://${host}`;
    this.gate.serve(host, async () => {
      const headers = { 'content-type': 'text/html', 'x-frame-options': 'DENY' };
      return new Response('<!doctype html>', { headers });
    });
    const tools = await browser.openTarget();
    tools.on<{ requestId: string }>('Fetch.requestPaused', ({ requestId }) => {
      tools.send('Fetch.continueRequest', { requestId }).catch(ignoreGone);
    });
    const { username, password } = this.gate;
    tools.on<{ requestId: string }>('Fetch.authRequired', ({ requestId }) => {
      const authChallengeResponse = { response: 'ProvideCredentials', username, password };
      tools.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(ignoreGone);
    });
    await Promise.all([
      tools.send('Runtime.enable'),
      tools.send('Fetch.enable', { handleAuthRequests: true }),
      tools.send('Runtime.runIfWaitingForDebugger'),
      tools.evaluate('1'),
      ...['clipboard-read', 'clipboard-write'].map((name) =>
        browser.pipe.send('Browser.setPermission', {
          permission: { name },
          setting: 'granted',
          origin,
        }),
      ),
    ]);
    await tools.send('Page.navigate', { url: `${origin}/` });
    await tools.send('Fetch.disable');
    // Only a page with the focus may use the clipboard.
    await tools.send('Emulation.setFocusEmulationEnabled', { enabled: true });
    return tools;
  }

  #createPage(host: Page, slot: string): GuestPage {
    const page = new GuestPage({
      host,
      slot,
      partition: this.#deps.name,
      gate: this.gate,
      openTarget: async () => (await this.start()).browser.openTarget(),
      setUserAgent: async (target) => this.#running?.browser.setUserAgent(target),
      setWindowState: async (target, state) => this.#running?.browser.setWindowState(target, state),
      preparePermissions: (url) => this.permissions.prepare(url),
      holds: this.holds,
      toReachable: this.#deps.toReachable,
      chooseFiles: this.#deps.chooseFiles,
      openDevToolsWindow: this.#deps.openDevToolsWindow,
      writeClipboard: async (content) => this.#running?.clipboard.write(content),
      runTool: async (script) => this.#running?.tools.evaluate(script),
    });
    clearTimeout(this.#unusedTimer);
    this.pages.add(page);
    page.onClosed(() => {
      this.pages.delete(page);
      this.#endIfUnused();
    });
    this.#deps.onPageOpened(page);
    return page;
  }

  async #openPopup({ target, openerId }: GuestPopup): Promise<void> {
    const pages = Array.from(this.pages);
    const opener =
      pages.find((page) => page.target?.targetId === openerId) ??
      pages.find((page) => page.openedWindow);
    const opened = opener?.openedWindow;
    let accepted: Promise<GuestPage> | undefined;
    if (opener && opened) {
      opener.openedWindow = undefined;
      opener.newWindows.emit({
        ...opened,
        referrer: opener.address,
        hasUserGesture: opener.hasUserGesture(windowGestureLastsMs),
        accept: ({ host, slot }) => {
          accepted ??= this.#adopt(target, { host, slot, opener });
          return accepted;
        },
      });
    }
    if (accepted) return;
    await Promise.all([
      target.send('Emulation.setScriptExecutionDisabled', { value: true }),
      // While the window waits, its opener may have to wait too.
      target.send('Runtime.runIfWaitingForDebugger'),
      target.close(),
    ]);
  }

  async #adopt(
    target: GuestTarget,
    { host, slot, opener }: { host: Page; slot: string; opener: GuestPage },
  ): Promise<GuestPage> {
    const page = this.#createPage(host, slot);
    page.opener = opener;
    watchFirstDocument(target);
    // The page may end at once with a download, so its owner gets it before it runs.
    setImmediate(() => void page.adopt(target).catch(ignoreGone));
    return page;
  }

  #findByFrame(frameId: string): number | null {
    const page = Array.from(this.pages).find((it) => it.frames.has(frameId));
    return page?.id ?? null;
  }

  #endIfUnused(): void {
    clearTimeout(this.#unusedTimer);
    if (this.pages.size > 0) return;
    this.#unusedTimer = setTimeout(() => {
      if (this.pages.size > 0) return;
      // A download goes on after its tab has closed, and would end with the browser.
      if (this.downloads.isRunning) this.#endIfUnused();
      else void this.#end();
    }, unusedLastsMs).unref();
  }

  async #end(): Promise<void> {
    const running = this.#running;
    this.#running = undefined;
    if (running) this.#closing = this.#shutDown(running.browser);
    await this.#closing;
  }

  async #shutDown(browser: GuestBrowser): Promise<void> {
    try {
      const { cookies } = await withDeadline(cookiesTimeoutMs, () =>
        browser.pipe.send<{ cookies: BrowserCookie[] }>('Storage.getCookies'),
      );
      this.#sessionCookies = cookies.filter(({ expires }) => expires < 0);
    } catch (error) {
      // A browser that hangs is ended without its session cookies, because quitting waits for its end.
      if (!(error instanceof DeadlineError)) ignoreGone(error);
    }
    await browser.close();
    this.gate.stop();
  }

  #lose(browser: GuestBrowser): void {
    if (this.#running?.browser === browser) {
      this.#running = undefined;
      this.gate.stop();
      this.#deps.log.warn('The browser of the guests has ended by itself');
    }
    for (const page of this.pages) page.lose();
  }

  async #sendIfRunning(method: string, params: object): Promise<void> {
    await this.#running?.browser.pipe.send(method, params);
  }
}
