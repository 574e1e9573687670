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

interface StoredCookie extends BrowserCookie {
  /** Set if the cookie exists only in frames of one site's pages. */
  partitionKey?: { topLevelSite: string };
}

async function readCookies(pipe: BrowserPipe): Promise<StoredCookie[]> {
  const { cookies } = await pipe.send<{ cookies: StoredCookie[] }>('Storage.getCookies');
  return cookies.filter(
    ({ partitionKey }) => (partitionKey?.topLevelSite ?? appOrigin) === appOrigin,
  );
}

/** The browser deletes a cookie that has expired. */
async function expireCookies(pipe: BrowserPipe, cookies: StoredCookie[]): Promise<void> {
  const expired = cookies.map((cookie) => ({ ...cookie, expires: 1 }));
  if (expired.length > 0) await pipe.send('Storage.setCookies', { cookies: expired });
}

/** Removes the cookies that only frames in our pages have, and would send beside the ordinary ones. */
export async function removePartitionedCookies(
  pipe: BrowserPipe,
  url: string,
  names: readonly string[],
): Promise<void> {
  const found = (await readCookies(pipe)).filter(
    (cookie) =>
      cookie.partitionKey && names.includes(cookie.name) && isSentTo(cookie, new URL(url)),
  );
  await expireCookies(pipe, found);
}

/** Gives access to the cookies that sites have in frames of our pages. */
export class BrowserSiteStorage implements SiteStorage {
  readonly #getPipe: () => Promise<BrowserPipe>;

  constructor(getPipe: () => Promise<BrowserPipe>) {
    this.#getPipe = getPipe;
  }

  async cookies(url?: string): Promise<GuestCookie[]> {
    const found = await readCookies(await this.#getPipe());
    const sent = url === undefined ? found : found.filter((it) => isSentTo(it, new URL(url)));
    return sent.map(toGuestCookie);
  }

  async setCookie(cookie: GuestCookie): Promise<void> {
    const pipe = await this.#getPipe();
    await pipe.send('Storage.setCookies', { cookies: [cookie] });
    const url = `https://${cookie.domain.replace(/^\./, '')}${cookie.path}`;
    await removePartitionedCookies(pipe, url, [cookie.name]);
  }

  async removeCookie(url: string, name: string): Promise<void> {
    const pipe = await this.#getPipe();
    const found = (await readCookies(pipe)).filter((it) => it.name === name);
    await expireCookies(
      pipe,
      found.filter((it) => isSentTo(it, new URL(url))),
    );
  }

  async visit(url: string, signal: AbortSignal): Promise<SiteVisit> {
    signal.throwIfAborted();
    const pipe = await this.#getPipe();
    const { targetId } = await pipe.send<{ targetId: string }>('Target.createTarget', {
      url: 'about:blank',
      hidden: true,
    });
    try {
      const attach = { targetId, flatten: true };
      const { sessionId } = await pipe.send<{ sessionId: string }>('Target.attachToTarget', attach);
      return await new VisitedPage(pipe, sessionId).load(url, signal);
    } finally {
      await pipe.send('Target.closeTarget', { targetId }).catch(ignoreGone);
    }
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
