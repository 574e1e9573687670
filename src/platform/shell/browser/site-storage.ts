import { CodedError } from '#shared/errors.ts';
import type { SiteStorage, SiteVisit } from '../api.ts';
import type { GuestCookie } from '../guests/api.ts';
import { type BrowserCookie, isSentTo, toGuestCookie } from './cookies.ts';
import { appOrigin } from './flags.ts';
import { type BrowserEvent, type BrowserPipe, ignoreGone } from './pipe.ts';

interface VisitEvent {
  requestId: string;
  networkId?: string;
  request?: { url: string };
  responseStatusCode?: number;
  responseErrorReason?: string;
  headers?: Record<string, string>;
}

const cookiesTimeoutMs = 200;

/** The browser keeps all other cookies from frames in our pages. */
const framePartition = { topLevelSite: appOrigin, hasCrossSiteAncestor: true };

interface StoredCookie extends BrowserCookie {
  /** Set if the cookie exists only in frames of one site's pages. */
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

async function readCookies(pipe: BrowserPipe): Promise<StoredCookie[]> {
  return (await pipe.send<{ cookies: StoredCookie[] }>('Storage.getCookies')).cookies;
}

/** Returns whether a visit of the site sends the cookie. */
function isOfVisits({ partitionKey: key }: StoredCookie, { hostname }: URL): boolean {
  if (!key) return true;
  const site = new URL(key.topLevelSite).hostname;
  return !key.hasCrossSiteAncestor && (hostname === site || hostname.endsWith(`.${site}`));
}

/** The browser deletes a cookie that has expired. */
async function expireCookies(pipe: BrowserPipe, cookies: StoredCookie[]): Promise<void> {
  const expired = cookies.map((cookie) => ({ ...cookie, expires: 1 }));
  if (expired.length > 0) await pipe.send('Storage.setCookies', { cookies: expired });
}

/** Stores cookies both for visits and for frames in our pages. */
export async function storeSharedCookies(
  pipe: BrowserPipe,
  cookies: readonly GuestCookie[],
): Promise<void> {
  // Frames of another site never get the others.
  const shared = cookies.filter(({ secure, sameSite }) => secure && sameSite === 'None');
  const copies = shared.map((cookie) => ({ ...cookie, partitionKey: framePartition }));
  if (cookies.length > 0) {
    await pipe.send('Storage.setCookies', { cookies: [...cookies, ...copies] });
  }
}

type CookieScope = Pick<GuestCookie, 'name' | 'domain' | 'path'>;

const isSameCookie = (one: CookieScope, other: CookieScope): boolean =>
  one.name === other.name && one.domain === other.domain && one.path === other.path;

/**
 * Gives access to the cookies that sites have from visits, and in frames of our pages. Those of a visit reach the frames
 * only once they are shared.
 */
export class BrowserSiteStorage implements SiteStorage {
  readonly #getPipe: () => Promise<BrowserPipe>;

  constructor(getPipe: () => Promise<BrowserPipe>) {
    this.#getPipe = getPipe;
  }

  async cookies(url?: string): Promise<GuestCookie[]> {
    const found = (await readCookies(await this.#getPipe())).filter((it) => !it.partitionKey);
    const sent = url === undefined ? found : found.filter((it) => isSentTo(it, new URL(url)));
    return sent.map(toGuestCookie);
  }

  async setCookie(cookie: GuestCookie): Promise<void> {
    const pipe = await this.#getPipe();
    const isShared = (await readCookies(pipe)).some(
      (it) => it.partitionKey?.topLevelSite === appOrigin && isSameCookie(it, cookie),
    );
    if (isShared) await storeSharedCookies(pipe, [cookie]);
    else await pipe.send('Storage.setCookies', { cookies: [cookie] });
  }

  async shareWithFrames(url: string): Promise<void> {
    const pipe = await this.#getPipe();
    const ofSite = (await readCookies(pipe)).filter(
      (it) => isOfVisits(it, new URL(url)) && isSentTo(it, new URL(it.path, url)),
    );
    const ordinary = ofSite.filter((it) => !it.partitionKey);
    const partitioned = ofSite.filter((it) => it.partitionKey);
    await storeSharedCookies(pipe, [...ordinary, ...partitioned].map(toGuestCookie));
    // A later visit would send them beside the ordinary ones that now stand for them.
    await expireCookies(pipe, partitioned);
  }

  async removeCookie(url: string, name: string): Promise<void> {
    const pipe = await this.#getPipe();
    const found = (await readCookies(pipe)).filter((it) => it.name === name);
    await expireCookies(
      pipe,
      found.filter((it) => isSentTo(it, new URL(url))),
    );
  }

  async clearCookies(): Promise<void> {
    await (await this.#getPipe()).send('Storage.clearCookies');
  }

  async clear(origins: readonly string[]): Promise<void> {
    if (origins.length === 0) return;
    const pipe = await this.#getPipe();
    const isOfSite = (cookie: StoredCookie): boolean =>
      origins.some((origin) => isSentTo(cookie, new URL(cookie.path, origin)));
    await expireCookies(pipe, (await readCookies(pipe)).filter(isOfSite));
    await withHiddenPage(pipe, (sessionId) => {
      const clear = (storageKey: string): Promise<unknown> =>
        pipe.send('Storage.clearDataForStorageKey', { storageKey, storageTypes: 'all' }, sessionId);
      // A site has a storage of its own in the frames of another one.
      const keys = origins.flatMap((origin) => [`${origin}/`, `${origin}/^0${appOrigin}`]);
      return Promise.all(keys.map(clear));
    });
  }

  async visit(url: string, signal: AbortSignal): Promise<SiteVisit> {
    signal.throwIfAborted();
    const pipe = await this.#getPipe();
    return withHiddenPage(pipe, (sessionId) => new VisitedPage(pipe, sessionId).load(url, signal));
  }
}

async function withHiddenPage<T>(
  pipe: BrowserPipe,
  work: (sessionId: string) => Promise<T>,
): Promise<T> {
  const { targetId } = await pipe.send<{ targetId: string }>('Target.createTarget', {
    url: 'about:blank',
    hidden: true,
  });
  try {
    const attach = { targetId, flatten: true };
    const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', attach);
    return await work(sessionId);
  } finally {
    await pipe.send('Target.closeTarget', { targetId }).catch(ignoreGone);
  }
}

/** A page that nobody sees. It ends with its first document, before any of its scripts run. */
class VisitedPage {
  readonly #pipe: BrowserPipe;
  readonly #sessionId: string;
  readonly #responses: SiteVisit['responses'] = [];
  /** The cookies of each response, in their order. */
  readonly #cookies: string[][] = [];
  #finish: (() => void) | undefined;

  constructor(pipe: BrowserPipe, sessionId: string) {
    this.#pipe = pipe;
    this.#sessionId = sessionId;
  }

  async load(url: string, signal: AbortSignal): Promise<SiteVisit> {
    const send = (method: string, params?: object): Promise<{ errorText?: string }> =>
      this.#pipe.send(method, params, this.#sessionId);
    let stop = (): void => {};
    try {
      const status = await new Promise<number>((resolve, reject) => {
        const onAbort = (): void => reject(signal.reason);
        signal.addEventListener('abort', onAbort, { once: true });
        const stopEvents = this.#pipe.onEvent((event) => this.#receive(event, resolve));
        const stopClosed = this.#pipe.onClosed(() => reject(new CodedError('BROWSER_GONE')));
        stop = () => {
          signal.removeEventListener('abort', onAbort);
          stopEvents();
          stopClosed();
        };
        Promise.all([
          send('Network.enable', { maxTotalBufferSize: 0 }),
          send('Fetch.enable', {
            patterns: [{ urlPattern: '*', requestStage: 'Response' }],
            handleAuthRequests: true,
          }),
        ])
          .then(() => send('Page.navigate', { url }))
          .then(({ errorText }) => {
            if (!errorText) return;
            const reason = errorText.replace(/^net::/, '');
            reject(new CodedError('GUEST_LOAD_FAILED', { details: { kind: 'shell', reason } }));
          })
          .catch(reject);
      });
      const responses = this.#responses.map((response, index) => ({
        ...response,
        setCookie: this.#cookies[index] ?? [],
      }));
      return { status, responses };
    } finally {
      stop();
    }
  }

  #receive({ method, params, sessionId }: BrowserEvent, finish: (status: number) => void): void {
    if (sessionId !== this.#sessionId) return;
    const { requestId, request, responseStatusCode: status, ...event } = params as VisitEvent;
    if (method === 'Network.responseReceivedExtraInfo') {
      const found = Object.entries(event.headers ?? {}).find(([name]) =>
        /^set-cookie$/i.test(name),
      );
      this.#cookies.push(found ? found[1].split('\n') : []);
      this.#finish?.();
    } else if (method === 'Fetch.authRequired') {
      const authChallengeResponse = { response: 'CancelAuth' };
      this.#answer('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    } else if (method === 'Fetch.requestPaused') {
      if (status === undefined) {
        this.#answer('Fetch.continueRequest', { requestId });
        return;
      }
      this.#responses.push({ url: request!.url, setCookie: [] });
      if (status >= 300 && status < 400) {
        this.#answer('Fetch.continueRequest', { requestId });
        return;
      }
      // The browser reports the cookies of a response apart from it, and nearly at the same time.
      this.#finish = () => {
        if (this.#cookies.length >= this.#responses.length) finish(status);
      };
      this.#finish();
      setTimeout(() => finish(status), cookiesTimeoutMs);
    }
  }

  #answer(method: string, params: object): void {
    this.#pipe.send(method, params, this.#sessionId).catch(ignoreGone);
  }
}
