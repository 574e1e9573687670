import { Emitter } from '#shared/async/emitter.ts';
import { ignoreGone } from '../browser/pipe.ts';
import type { GuestLoadFailure } from './api.ts';
import { failureNumber } from './failures.ts';
import type { GuestReport } from './page-script.ts';
import type { GuestTarget } from './target.ts';

interface FrameEvent {
  frameId: string;
  url: string;
  navigationType?: string;
  loaderId?: string;
}

interface NavigatedFrame {
  frame: {
    id: string;
    loaderId: string;
    parentId?: string;
    url: string;
    urlFragment?: string;
    unreachableUrl?: string;
  };
}

interface History {
  currentIndex: number;
  entries: { id: number; url: string }[];
}

/** Follows what a guest's main frame and its inner frames load. */
export class GuestState {
  address = '';
  title = '';
  icon: string | null = null;
  isLoading = false;
  canGoBack = false;
  canGoForward = false;
  failure: string | null = null;
  /** Whether the document is the answer to a form that was sent with POST. */
  answersForm = false;
  /** Whether the failure of a frame in the page counts as the page's own. */
  embedsSite = false;
  readonly #failureOf: (url: string) => string | undefined;
  /** The address whose request runs and that may yet turn out to be a download or to be stopped. */
  #pending: string | undefined;
  /** The loader of the latest navigation, whose document has the same one. Redirects keep it. */
  #loader: string | undefined;
  #isLoaderPosting = false;

  readonly started = new Emitter<{ url: string; isMainFrame: boolean }>();
  readonly navigated = new Emitter<string>();
  readonly navigatedInPage = new Emitter<string>();
  readonly loaded = new Emitter();
  readonly failed = new Emitter<GuestLoadFailure>();
  readonly changed = new Emitter();
  readonly titled = new Emitter<string>();
  readonly iconFound = new Emitter<string | null>();

  constructor(failureOf: (url: string) => string | undefined) {
    this.#failureOf = failureOf;
  }

  watchFrames(target: GuestTarget, mainFrameId: string): void {
    target.on<FrameEvent>('Page.frameStartedNavigating', (event) => {
      const { frameId, url, navigationType, loaderId } = event;
      if (/SameDocument/i.test(navigationType ?? '')) return;
      const isMainFrame = frameId === mainFrameId;
      if (isMainFrame) {
        this.#pending = url;
        this.#loader = loaderId;
        this.#isLoaderPosting = false;
      }
      this.started.emit({ url, isMainFrame });
    });
    if (!this.embedsSite) return;
    const checkSite = ({ frame: { parentId, unreachableUrl } }: NavigatedFrame): void => {
      if (parentId !== mainFrameId || unreachableUrl === undefined) return;
      this.address = unreachableUrl;
      this.#explainFailure(target, unreachableUrl).catch(ignoreGone);
    };
    target.on('Page.frameNavigated', checkSite);
    if (target.targetId === mainFrameId) return;
    // A frame with a process of its own can be watched only after its first navigation.
    target.on('Page.loadEventFired', () => {
      target
        .send<{ frameTree: NavigatedFrame }>('Page.getFrameTree')
        .then(({ frameTree }) => checkSite(frameTree))
        .catch(ignoreGone);
    });
  }

  watchMainFrame(target: GuestTarget): void {
    const isMain = ({ frameId }: { frameId: string }): boolean => frameId === target.targetId;
    type PausedRequest = { frameId: string; resourceType: string; request: { method: string } };
    target.on<PausedRequest>('Fetch.requestPaused', (paused) => {
      // The last request counts: a form whose answer is a redirect is not sent again by a reload.
      if (!isMain(paused) || paused.resourceType !== 'Document') return;
      this.#isLoaderPosting = paused.request.method === 'POST';
    });
    target.on<NavigatedFrame>('Page.frameNavigated', ({ frame }) => {
      if (frame.id === target.targetId) this.#commit(target, frame);
    });
    target.on<FrameEvent>('Page.navigatedWithinDocument', (event) => {
      if (!isMain(event)) return;
      this.address = event.url;
      this.navigatedInPage.emit(event.url);
      this.#readHistory(target).catch(ignoreGone);
    });
    target.on<FrameEvent>('Page.frameStartedLoading', (event) => {
      if (isMain(event)) this.#setLoading(true);
    });
    target.on<FrameEvent>('Page.frameStoppedLoading', (event) => {
      if (!isMain(event)) return;
      if (this.#pending !== undefined) this.#fail(this.#pending, 'ERR_ABORTED');
      this.#pending = undefined;
      this.#setLoading(false);
      // The page may have changed its process, and then had no history yet.
      this.#readHistory(target).catch(ignoreGone);
    });
    target.on('Page.loadEventFired', () => {
      if (this.failure === null && this.address) this.loaded.emit();
    });
  }

  report(report: Extract<GuestReport, { type: 'title' }>): void {
    if (this.failure !== null) return;
    const { title, icon } = report;
    if (title !== this.title) this.titled.emit((this.title = title));
    if (icon !== this.icon) this.iconFound.emit((this.icon = icon));
    this.changed.emit();
  }

  async go(target: GuestTarget, distance: 1 | -1): Promise<void> {
    const { currentIndex, entries } = await readHistory(target);
    const entry = entries[currentIndex + distance];
    if (entry) await target.send('Page.navigateToHistoryEntry', { entryId: entry.id });
  }

  stopLoading(): void {
    this.#pending = undefined;
    this.#setLoading(false);
  }

  #commit(target: GuestTarget, frame: NavigatedFrame['frame']): void {
    this.#pending = undefined;
    this.title = '';
    this.icon = null;
    const { unreachableUrl } = frame;
    this.address = unreachableUrl ?? frame.url + (frame.urlFragment ?? '');
    this.failure = null;
    this.answersForm = this.#isLoaderPosting && frame.loaderId === this.#loader;
    if (unreachableUrl !== undefined) {
      this.#explainFailure(target, unreachableUrl).catch(ignoreGone);
    } else {
      this.navigated.emit(this.address);
    }
    this.#readHistory(target).catch(ignoreGone);
  }

  async #explainFailure(target: GuestTarget, url: string): Promise<void> {
    // Set at once, so that the browser's own page of the failure does not count as loaded.
    this.failure = this.#failureOf(url) ?? 'ERR_FAILED';
    if (this.failure === 'ERR_FAILED') {
      const name = await target.evaluate(readFailureName);
      if (this.address !== url || this.failure === null) return;
      if (typeof name === 'string') this.failure = name;
    }
    this.#fail(url, this.failure);
    this.changed.emit();
  }

  #fail(url: string, name: string): void {
    this.failed.emit({ url, errorCode: failureNumber(name), errorDescription: name });
  }

  #setLoading(isLoading: boolean): void {
    if (this.isLoading === isLoading) return;
    this.isLoading = isLoading;
    this.changed.emit();
  }

  async #readHistory(target: GuestTarget): Promise<void> {
    const { currentIndex, entries } = await readHistory(target);
    this.canGoBack = currentIndex > 0;
    this.canGoForward = currentIndex < entries.length - 1;
    this.changed.emit();
  }
}

/** Returns the history without the empty page with which each guest starts. */
async function readHistory(target: GuestTarget): Promise<History> {
  const history = await target.send<History>('Page.getNavigationHistory');
  const isBlankFirst = history.entries[0]?.url === 'about:blank' && history.entries.length > 1;
  if (!isBlankFirst) return history;
  return { currentIndex: history.currentIndex - 1, entries: history.entries.slice(1) };
}

/** Waits until the browser's page about the failure has named it. Before that, its scripts name others. */
const readFailureName = `new Promise((resolve) => {
  const read = () => {
    const page = document.documentElement?.outerHTML ?? '';
    const [, name] = /"errorCode":"(?:net::)?(ERR_[A-Z_]+)/i.exec(page) ?? [];
    return name ?? (document.readyState === 'complete' ? /ERR_[A-Z_]+/.exec(page)?.[0] : undefined);
  };
  const end = Date.now() + 2000;
  const look = () => read() || Date.now() > end ? resolve(read()) : setTimeout(look, 20);
  look();
})`;
