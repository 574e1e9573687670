import { withDeadline } from '#shared/async/deadline.ts';
import { type Dispose, DisposableStore } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError } from '#shared/errors.ts';
import type { ClipboardContent, Page } from '../api.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type {
  Guest,
  GuestBridge,
  GuestBridgeOptions,
  GuestKey,
  GuestLoadOptions,
  GuestNavigation,
  GuestSiteError,
  GuestWindowRequest,
} from './api.ts';
import { GuestBridges } from './guest-bridges.ts';
import { GuestDevTools, type OpenDevToolsWindow } from './dev-tools.ts';
import { GuestDisplay } from './display.ts';
import { GuestState } from './guest-state.ts';
import { NavigationGuard } from './navigation-guard.ts';
import type { NetworkGate } from './network-gate.ts';
import { GuestScripts } from './guest-scripts.ts';
import { GuestIcon } from './icon.ts';
import type { GuestReport } from './page-script.ts';
import { GuestQuestions } from './questions.ts';
import { watchSiteErrors } from './site-errors.ts';
import type { RequestHolds } from './request-holds.ts';
import { closeTarget, equipFrame, type GuestTarget } from './target.ts';

export interface GuestPageDeps {
  host: Page;
  slot: string;
  partition: string;
  gate: NetworkGate;
  /** Opens an empty page, and starts the browser if it does not run. */
  openTarget: () => Promise<GuestTarget>;
  setUserAgent: (target: GuestTarget) => Promise<void>;
  setWindowState: (target: GuestTarget, state: 'normal' | 'minimized') => Promise<unknown>;
  preparePermissions: (url: string) => Promise<void>;
  holds: RequestHolds;
  toReachable: (url: string) => string;
  chooseFiles: (host: Page, many: boolean) => Promise<string[]>;
  writeClipboard: (content: ClipboardContent) => Promise<void>;
  openDevToolsWindow: OpenDevToolsWindow;
  /** Runs a script in our own page beside the guests. */
  runTool: (script: string) => Promise<unknown>;
}

interface OpenedWindow {
  url: string;
  disposition: GuestWindowRequest['disposition'];
}

interface WindowOpened {
  url: string;
  windowFeatures: string[];
}

interface NavigationRequested {
  url: string;
  disposition: 'currentTab' | 'newTab' | 'newWindow' | 'download';
}

interface ChooserOpened {
  mode: 'selectSingle' | 'selectMultiple';
  backendNodeId?: number;
}

const gestureLastsMs = 1000;
/** A page that plays reports it every second, but a hidden one may be slower. */
const playingLastsMs = 10_000;
const objectionTimeoutMs = 5000;
let lastId = 0;

/** A site in a page of the guests' browser. The page may crash and be opened again; the guest stays the same. */
export class GuestPage implements Guest {
  readonly id = ++lastId;
  readonly host: Page;
  readonly slot: string;
  readonly partition: string;
  readonly state: GuestState;
  readonly questions = new GuestQuestions();
  readonly reports = new Emitter<Extract<GuestReport, { type: 'cursor' | 'caret' }>>();
  /** Fires when the user has copied something in the page. */
  readonly copied = new Emitter<ClipboardContent>();
  /** The ids of all frames that the page has had. */
  readonly frames = new Set<string>();
  display: GuestDisplay | undefined;
  target: GuestTarget | undefined;
  /** The window that the page has just asked for. */
  openedWindow: OpenedWindow | undefined;
  isCrashed = false;
  /** The guest whose page has opened this window. */
  opener: GuestPage | undefined;
  readonly #deps: GuestPageDeps;
  readonly #opening = new SingleFlight<'', GuestTarget>();
  readonly #scripts = new GuestScripts();
  readonly #bridges = new GuestBridges(this.#scripts, () => this.address);
  readonly #devTools: GuestDevTools;
  readonly #navigationHandlers = new Set<(navigation: GuestNavigation) => 'allow' | 'block'>();
  readonly #keyHandlers = new Set<(key: GuestKey) => boolean>();
  readonly #crashed = new Emitter();
  readonly #unresponsive = new Emitter();
  readonly #closed = new Emitter();
  readonly #siteErrors = new Emitter<GuestSiteError>();
  readonly #equipped = new Emitter();
  readonly newWindows = new Emitter<GuestWindowRequest>();
  #guard: NavigationGuard | undefined;
  #zoom = 1;
  #isClosed = false;
  /** The user goes back or forward, so the next navigation is the user's. */
  #isHistoryStep = false;
  /** The user has entered something into the document, or it has refused to close. */
  #holdsWork = false;
  #playedAt = Number.NEGATIVE_INFINITY;

  readonly onNavigationStarted: Guest['onNavigationStarted'];
  readonly onNavigated: Guest['onNavigated'];
  readonly onNavigatedInPage: Guest['onNavigatedInPage'];
  readonly onLoaded: Guest['onLoaded'];
  readonly onLoadFailed: Guest['onLoadFailed'];
  readonly onStateChanged: Guest['onStateChanged'];
  readonly onTitle: Guest['onTitle'];
  readonly onFavicon: Guest['onFavicon'];
  readonly onLeaveAnswered = this.questions.onLeaveAnswered;
  readonly onCrashed = this.#crashed.on;
  readonly onUnresponsive = this.#unresponsive.on;
  readonly onClosed = this.#closed.on;
  readonly onSiteError = this.#siteErrors.on;
  readonly onNewWindow = this.newWindows.on;
  /** Fires when the guest has a new page, which a view has to show again. */
  readonly onEquipped = this.#equipped.on;

  constructor(deps: GuestPageDeps) {
    this.#deps = deps;
    this.host = deps.host;
    this.slot = deps.slot;
    this.partition = deps.partition;
    this.#devTools = new GuestDevTools(deps.openDevToolsWindow);
    this.state = new GuestState((url) => deps.gate.failureOf(url));
    this.onNavigationStarted = this.state.started.on;
    this.onNavigated = this.state.navigated.on;
    this.onNavigatedInPage = this.state.navigatedInPage.on;
    this.onLoaded = this.state.loaded.on;
    this.onLoadFailed = this.state.failed.on;
    this.onStateChanged = this.state.changed.on;
    this.onTitle = this.state.titled.on;
    const { state } = this;
    const icon = new GuestIcon({ state, getTarget: () => this.target, runTool: deps.runTool });
    this.onFavicon = icon.onDrawn;
  }

  get address(): string {
    return this.state.address;
  }

  get title(): string {
    return this.state.title;
  }

  get isLoading(): boolean {
    return this.state.isLoading;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  /** Whether the window takes the place of its opener until it closes. */
  get isPopup(): boolean {
    const { opener } = this;
    return opener?.isClosed === false && opener.host === this.host && opener.slot === this.slot;
  }

  get canGoBack(): boolean {
    return this.state.canGoBack;
  }

  get canGoForward(): boolean {
    return this.state.canGoForward;
  }

  get answersForm(): boolean {
    return this.state.answersForm;
  }

  get isInUse(): boolean {
    const isPlaying = performance.now() - this.#playedAt < playingLastsMs;
    // The answer to a form cannot be loaded again.
    return !this.isCrashed && (this.#holdsWork || isPlaying || this.answersForm);
  }

  async load(url: string, options: GuestLoadOptions = {}): Promise<void> {
    if (!/^https?:/i.test(url) && url !== 'about:blank') {
      throw new CodedError('ADDRESS_REFUSED', { details: { kind: 'guest' } });
    }
    const reachable = this.#deps.toReachable(url);
    if (options.mayUseLoopback || reachable !== url) {
      this.#deps.gate.allowLoopback(new URL(reachable));
    }
    const target = await this.#ready();
    this.isCrashed = false;
    this.#guard!.setLoadOptions(options);
    const request = { url: reachable, referrer: options.referrer };
    const { errorText, isDownload } = await target.send<{
      errorText?: string;
      isDownload?: boolean;
    }>('Page.navigate', request);
    const name = errorText?.replace(/^net::/, '');
    if (isDownload || name === 'ERR_ABORTED') throw new CodedError('ERR_ABORTED');
    if (!name) return;
    const reason = this.#deps.gate.failureOf(reachable) ?? name;
    throw new CodedError('GUEST_LOAD_FAILED', { details: { kind: 'guest', reason } });
  }

  async reload(): Promise<boolean> {
    if (this.target && this.answersForm && !(await this.questions.askResend(this.address))) {
      return false;
    }
    if (this.target) {
      this.isCrashed = false;
      await this.target.send('Page.reload');
    } else {
      await this.load(this.address || 'about:blank');
    }
    return true;
  }

  async stop(): Promise<void> {
    await this.target?.send('Page.stopLoading');
  }

  async back(): Promise<void> {
    this.#isHistoryStep = this.canGoBack;
    if (this.target) await this.state.go(this.target, -1);
  }

  async forward(): Promise<void> {
    this.#isHistoryStep = this.canGoForward;
    if (this.target) await this.state.go(this.target, 1);
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.questions.mustLeave = true;
    this.questions.dismiss();
    const { target } = this;
    this.#closed.emit();
    if (target) await closeTarget(target);
  }

  async closeIfIdle(): Promise<boolean> {
    const { target, questions } = this;
    if (this.isInUse) return false;
    if (target && !this.isCrashed) {
      const listeners = new DisposableStore();
      questions.mayObject = true;
      try {
        this.#holdsWork = await withDeadline(
          objectionTimeoutMs,
          () =>
            new Promise<boolean>((resolve, reject) => {
              listeners.add(this.onClosed(() => resolve(false)));
              listeners.add(this.onLeaveAnswered(({ hasLeft }) => resolve(!hasLeft)));
              target.send('Page.close').catch(reject);
            }),
        );
      } catch {
        // The page does not answer. `close` ends it.
      } finally {
        questions.mayObject = false;
        void listeners.dispose();
      }
    }
    if (!this.#holdsWork) await this.close();
    return !this.#holdsWork;
  }

  async setZoom(factor: number): Promise<void> {
    this.#zoom = Math.min(5, Math.max(0.25, factor));
    await this.display?.setZoom(this.#zoom);
  }

  async find(text: string, { backwards = false } = {}): Promise<boolean> {
    const found = `window.find(${JSON.stringify(text)}, false, ${backwards}, true)`;
    return (await (await this.#ready()).evaluate(found)) === true;
  }

  async evaluate(script: string): Promise<unknown> {
    return (await this.#ready()).evaluate(script);
  }

  async capture(): Promise<Uint8Array> {
    const target = await this.#ready();
    const { data } = await this.display!.whilePainted(() =>
      target.send<{ data: string }>('Page.captureScreenshot'),
    );
    return Buffer.from(data, 'base64');
  }

  get isInspected(): boolean {
    return this.#devTools.isOpen;
  }

  async openDevTools(): Promise<void> {
    await this.#devTools.open(await this.#ready());
  }

  closeDevTools(): void {
    this.#devTools.close();
  }

  async addScript(source: string): Promise<Dispose> {
    await this.#ready();
    return this.#scripts.add(source, { isForFrames: true });
  }

  async addBridge(options: GuestBridgeOptions): Promise<GuestBridge> {
    await this.#ready();
    return this.#bridges.add(options);
  }

  onNavigate(handler: (navigation: GuestNavigation) => 'allow' | 'block'): Dispose {
    this.#navigationHandlers.add(handler);
    return () => void this.#navigationHandlers.delete(handler);
  }

  onKey(handler: (key: GuestKey) => boolean): Dispose {
    this.#keyHandlers.add(handler);
    return () => void this.#keyHandlers.delete(handler);
  }

  /** Returns whether the application keeps the key from the site. */
  takesKey(key: GuestKey): boolean {
    return Array.from(this.#keyHandlers).some((handler) => handler(key));
  }

  async paste(content: ClipboardContent): Promise<void> {
    await this.#deps.writeClipboard(content);
    this.display?.edit('paste');
  }

  hasUserGesture(lastsMs = gestureLastsMs): boolean {
    return performance.now() - (this.display?.lastInputAt ?? Number.NEGATIVE_INFINITY) < lastsMs;
  }

  /** Takes over a page of the browser: a new one, or a window that another guest has opened. */
  async adopt(target: GuestTarget): Promise<void> {
    const { gate, holds, preparePermissions, setWindowState } = this.#deps;
    this.target = target;
    this.#bridges.watch(target);
    this.display = new GuestDisplay(
      target,
      (state) => setWindowState(target, state),
      () => {
        // A question and a breakpoint also hold the site up.
        if (!this.questions.current && !this.isInspected) this.#unresponsive.emit();
      },
    );
    const guard = new NavigationGuard({
      mainFrameId: target.targetId,
      decide: (navigation) => this.#decide(navigation),
      prepare: preparePermissions,
      askLogin: (site, realm) => this.questions.askLogin(site, realm),
      holds,
      gate,
    });
    this.#guard = guard;
    this.state.watchMainFrame(target);
    // The login that an address asks for is no longer wanted once the user has gone elsewhere.
    target.on<{ frame: { id: string } }>('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== target.targetId) return;
      this.questions.dismiss();
      this.#holdsWork = false;
    });
    target.on('Inspector.targetCrashed', () => this.#crash());
    // The site has closed its own window, or `close` has.
    target.on('detached', () => this.end());
    await equipFrame(target, {
      prepare: (frame) => this.#watchFrame(frame, guard),
      report: (report) => this.#receive(report),
    });
    await Promise.all([
      this.#bridges.install(target),
      this.#scripts.install(target),
      this.display.setZoom(this.#zoom),
      // A page that navigates before it has answered once may crash. One that another page has opened does not wait.
      target.evaluate('1').catch(ignoreGone),
    ]);
    this.#equipped.emit();
  }

  /** Called when the whole browser has ended. */
  lose(): void {
    this.target = undefined;
    this.#devTools.close();
    this.display?.dispose();
    this.display = undefined;
    this.#crash();
  }

  /** Called when the page is gone for good. */
  end(): void {
    this.target = undefined;
    this.#devTools.close();
    this.display?.dispose();
    this.display = undefined;
    if (this.#isClosed) return;
    this.#isClosed = true;
    this.questions.dismiss();
    this.#closed.emit();
  }

  async #ready(): Promise<GuestTarget> {
    if (this.#isClosed) throw new CodedError('GUEST_CLOSED');
    return this.#opening.run('', async () => {
      if (this.target) return this.target;
      const target = await this.#deps.openTarget();
      await this.adopt(target);
      if (!this.#isClosed) return target;
      // When `close` was called, there was no page to close yet.
      await closeTarget(target);
      throw new CodedError('GUEST_CLOSED');
    });
  }

  #watchFrame(frame: GuestTarget, guard: NavigationGuard): Promise<unknown>[] {
    this.questions.watch(frame);
    this.state.watchFrames(frame, this.target!.targetId);
    this.frames.add(frame.targetId);
    frame.on<{ frameId: string }>('Page.frameAttached', ({ frameId }) => this.frames.add(frameId));
    frame.on<WindowOpened>('Page.windowOpen', ({ url, windowFeatures }) => {
      const isSized = windowFeatures.some((feature) => /^(popup|width|height)/.test(feature));
      this.openedWindow = { url, disposition: isSized ? 'new-window' : 'foreground-tab' };
    });
    frame.on<NavigationRequested>('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'newTab') this.openedWindow = { url, disposition: 'background-tab' };
      if (disposition === 'newWindow') this.openedWindow = { url, disposition: 'new-window' };
    });
    frame.on<ChooserOpened>('Page.fileChooserOpened', (chooser) => {
      this.#chooseFiles(frame, chooser).catch(ignoreGone);
    });
    return [
      ...watchSiteErrors(frame, this.#siteErrors),
      ...(frame === this.target ? [] : [this.#scripts.installInFrame(frame)]),
      guard.watch(frame),
      this.#deps.setUserAgent(frame),
      frame.send('Page.setInterceptFileChooserDialog', { enabled: true }),
    ];
  }

  #decide(navigation: Omit<GuestNavigation, 'hasUserGesture'>): 'allow' | 'block' {
    const isHistoryStep = navigation.isMainFrame && this.#isHistoryStep;
    if (isHistoryStep) this.#isHistoryStep = false;
    const asked = { ...navigation, hasUserGesture: isHistoryStep || this.hasUserGesture() };
    const answers = Array.from(this.#navigationHandlers, (handler) => handler(asked));
    return answers.includes('block') ? 'block' : 'allow';
  }

  async #chooseFiles(frame: GuestTarget, { mode, backendNodeId }: ChooserOpened): Promise<void> {
    if (backendNodeId === undefined || !this.display?.isShown) return;
    const files = await this.#deps.chooseFiles(this.host, mode === 'selectMultiple');
    if (files.length > 0) await frame.send('DOM.setFileInputFiles', { files, backendNodeId });
  }

  #receive(report: GuestReport): void {
    if (report.type === 'title') this.state.report(report);
    else if (report.type === 'edited') this.#holdsWork = true;
    else if (report.type === 'playing') this.#playedAt = performance.now();
    else this.reports.emit(report);
  }

  #crash(): void {
    this.isCrashed = true;
    this.questions.dismiss();
    this.state.stopLoading();
    this.#crashed.emit();
    this.state.changed.emit();
  }
}
