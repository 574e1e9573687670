import type { Page } from '#platform/shell/api.ts';
import type {
  Guest,
  GuestDownload,
  GuestLoadOptions,
  GuestNavigation,
  GuestOptions,
  Guests,
  GuestSession,
  GuestSiteError,
  GuestWindowRequest,
} from '#platform/shell/guests/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { CodedError } from '#shared/errors.ts';

let lastId = 1000;

/** A guest whose every address loads at once, unless the test says otherwise. */
export class FakeGuest implements Guest {
  readonly id = (lastId += 1);
  readonly host: Page;
  readonly slot: string;
  readonly partition: string;
  address: string;
  title = '';
  isLoading = false;
  isClosed = false;
  isInspected = false;
  canGoBack = false;
  canGoForward = false;
  answersForm = false;
  isInUse = false;
  /** Keeps loads from finishing. */
  isSlow = false;
  failsToClose = false;
  readonly loads: { url: string; options?: GuestLoadOptions }[] = [];
  readonly events = {
    started: new Emitter<{ url: string; isMainFrame: boolean }>(),
    navigated: new Emitter<string>(),
    inPage: new Emitter<string>(),
    loaded: new Emitter(),
    failed: new Emitter<{ url: string; errorCode: number; errorDescription: string }>(),
    state: new Emitter(),
    title: new Emitter<string>(),
    favicon: new Emitter<string | null>(),
    leaveAnswered: new Emitter<{ hasLeft: boolean }>(),
    crashed: new Emitter(),
    unresponsive: new Emitter(),
    closed: new Emitter(),
    siteError: new Emitter<GuestSiteError>(),
    newWindow: new Emitter<GuestWindowRequest>(),
  };
  readonly onNavigationStarted = this.events.started.on;
  readonly onNavigated = this.events.navigated.on;
  readonly onNavigatedInPage = this.events.inPage.on;
  readonly onLoaded = this.events.loaded.on;
  readonly onLoadFailed = this.events.failed.on;
  readonly onStateChanged = this.events.state.on;
  readonly onTitle = this.events.title.on;
  readonly onFavicon = this.events.favicon.on;
  readonly onLeaveAnswered = this.events.leaveAnswered.on;
  readonly onCrashed = this.events.crashed.on;
  readonly onUnresponsive = this.events.unresponsive.on;
  readonly onClosed = this.events.closed.on;
  readonly onSiteError = this.events.siteError.on;
  readonly onNewWindow = this.events.newWindow.on;
  readonly #deciders = new Set<(navigation: GuestNavigation) => 'allow' | 'block'>();

  constructor({ host, slot, partition, url }: Omit<GuestOptions, 'load'>) {
    this.host = host;
    this.slot = slot;
    this.partition = partition;
    this.address = url;
  }

  async openDevTools(): Promise<void> {
    this.isInspected = true;
  }

  closeDevTools(): void {
    this.isInspected = false;
  }

  /** What a click on a link does. Returns whether the page may go there. */
  async follow(url: string, details: Partial<GuestNavigation> = {}): Promise<boolean> {
    const navigation = {
      url,
      isMainFrame: true,
      isRedirect: false,
      hasUserGesture: true,
      ...details,
    };
    if (Array.from(this.#deciders, (decide) => decide(navigation)).includes('block')) return false;
    if (!navigation.isMainFrame) return true;
    this.isLoading = true;
    this.events.started.emit({ url, isMainFrame: true });
    if (this.isSlow) return true;
    this.address = url;
    this.canGoBack = true;
    this.events.navigated.emit(url);
    this.isLoading = false;
    this.events.loaded.emit();
    return true;
  }

  async load(url: string, options?: GuestLoadOptions): Promise<void> {
    this.loads.push({ url, options });
    if (!(await this.follow(url))) throw new CodedError('GUESTS_UNAVAILABLE');
  }

  async reload(): Promise<boolean> {
    return this.follow(this.address);
  }

  async close(): Promise<void> {
    if (this.failsToClose) throw new Error('The page does not close');
    this.isClosed = true;
    this.events.closed.emit();
  }

  async closeIfIdle(): Promise<boolean> {
    if (!this.isInUse) await this.close();
    return this.isClosed;
  }

  onNavigate(handler: (navigation: GuestNavigation) => 'allow' | 'block') {
    this.#deciders.add(handler);
    return () => void this.#deciders.delete(handler);
  }

  onKey = () => () => {};
  addScript = async () => () => {};
  addBridge = async () => ({ address: this.address, post: () => {}, dispose: () => {} });
  hasUserGesture = (): boolean => false;
  stop = async () => {};
  back = async () => {};
  forward = async () => {};
  setZoom = async () => {};
  find = async () => false;
  evaluate = async () => undefined;
  capture = async () => new Uint8Array();
}

export class FakeGuests implements Pick<Guests, 'create' | 'session'> {
  readonly opened: FakeGuest[] = [];
  readonly downloads = new Emitter<GuestDownload>();
  readonly servers = new Map<string, (request: Request) => Promise<Response>>();

  async create(options: GuestOptions): Promise<FakeGuest> {
    const guest = new FakeGuest(options);
    this.opened.push(guest);
    return guest;
  }

  async session(): Promise<GuestSession> {
    return {
      cookies: async () => [],
      setCookie: async () => {},
      removeCookie: async () => {},
      clearStorage: async () => {},
      clear: async () => {},
      setPermission: () => {},
      holdRequests: () => () => {},
      serve: (host, answer) => {
        this.servers.set(host, answer);
        return () => void this.servers.delete(host);
      },
      onDownload: this.downloads.on,
    };
  }

  /** The guest that shows the tab. */
  of(tabId: string): FakeGuest {
    const guest = this.opened.findLast(({ slot, isClosed }) => slot === tabId && !isClosed);
    if (!guest) throw new Error('The tab has no guest');
    return guest;
  }
}
