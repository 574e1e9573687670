import { withDeadline } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { EmbeddedFrame, FrameResponse, ResponseHeaders } from '../api.ts';
import type { GuestCookie } from '../guests/api.ts';
import { type BrowserCookie, isSentTo, toGuestCookie } from './cookies.ts';
import { type BrowserPipe, ignoreGone } from './pipe.ts';
import { storeSharedCookies } from './site-storage.ts';

export interface PausedResponse {
  requestId: string;
  networkId?: string;
  request: { url: string };
  frameId: string;
  responseStatusCode?: number;
  responseHeaders?: { name: string; value: string }[];
}

/** What the browser reports of a response's cookies. */
export interface CookieReport {
  requestId: string;
  headers: Record<string, string>;
  blockedCookies: {
    blockedReasons: string[];
    /** Missing if the browser cannot read it. */
    cookie?: BrowserCookie & { session: boolean };
  }[];
}

interface ReceivedCookies {
  lines: string[];
  /** Those that the browser has not stored, because the frame is in a page of another site. */
  blocked: GuestCookie[];
}

interface PendingCookies {
  cookies: Promise<ReceivedCookies>;
  resolve: (cookies: ReceivedCookies) => void;
}

type Prepare = (response: FrameResponse) => Promise<ResponseHeaders | undefined>;

/** The browser reports the cookies of a response apart from it, and nearly at the same time. */
const cookiesTimeoutMs = 200;
const cookieHeader = 'set-cookie';
const maxRememberedResponses = 100;
/** They describe the body as it was sent, which the browser hands over decoded. */
const bodyHeaders = /^(?:content-encoding|content-length|transfer-encoding)$/i;

const thirdPartyReasons = ['UserPreferences', 'ThirdPartyPhaseout'];

/**
 * Lets the application change the headers of documents before frames of a page show them. The sites of these documents
 * keep their cookies in frames, and no others do.
 */
export class FrameResponses {
  readonly #pipe: BrowserPipe;
  readonly #findFrame: (id: string) => EmbeddedFrame;
  readonly #sessions = new Set<string>();
  readonly #handlers = new Set<Prepare>();
  /** By the id of the request. A redirected request keeps its id. */
  readonly #cookies = new Map<string, PendingCookies>();
  /** The addresses of the sites that keep their cookies. */
  readonly #sites = new Set<string>();

  constructor(pipe: BrowserPipe, findFrame: (id: string) => EmbeddedFrame) {
    this.#pipe = pipe;
    this.#findFrame = findFrame;
  }

  readonly add = (prepare: Prepare): Dispose => {
    this.#handlers.add(prepare);
    if (this.#handlers.size === 1) this.#switch((sessionId) => this.#enable(sessionId));
    return () => {
      if (!this.#handlers.delete(prepare) || this.#handlers.size > 0) return;
      this.#switch((sessionId) => this.#disable(sessionId));
      this.#cookies.clear();
      this.#sites.clear();
    };
  };

  /** Follows the documents that this frame and those inside it request. */
  async watch(sessionId: string): Promise<void> {
    this.#sessions.add(sessionId);
    if (this.#handlers.size > 0) await this.#enable(sessionId);
  }

  unwatch(sessionId: string): void {
    this.#sessions.delete(sessionId);
  }

  receive(sessionId: string, paused: PausedResponse): void {
    this.#answer(sessionId, paused).catch(ignoreGone);
  }

  receiveCookies({ requestId, headers, blockedCookies }: CookieReport): void {
    const found = Object.entries(headers).find(([name]) => name.toLowerCase() === cookieHeader);
    const blocked = blockedCookies.flatMap(({ blockedReasons, cookie }) =>
      cookie && blockedReasons.every((reason) => thirdPartyReasons.includes(reason))
        ? [toStoredCookie(cookie)]
        : [],
    );
    this.#pendingCookies(requestId).resolve({ lines: found?.[1].split('\n') ?? [], blocked });
    // Scripts of a site renew its session too.
    this.#keep(blocked).catch(ignoreGone);
  }

  async #keep(cookies: GuestCookie[]): Promise<void> {
    const sites = Array.from(this.#sites, (site) => new URL(site));
    const ofSites = cookies.filter((it) =>
      sites.some((site) => isSentTo({ ...it, path: '/' }, site)),
    );
    await storeSharedCookies(this.#pipe, ofSites);
  }

  #switch(change: (sessionId: string) => Promise<unknown>): void {
    for (const sessionId of this.#sessions) change(sessionId).catch(ignoreGone);
  }

  #enable(sessionId: string): Promise<unknown> {
    const documents = { urlPattern: 'https://*', resourceType: 'Document' };
    return Promise.all([
      this.#pipe.send('Network.enable', { maxTotalBufferSize: 0 }, sessionId),
      this.#pipe.send(
        'Fetch.enable',
        { patterns: [{ ...documents, requestStage: 'Response' }] },
        sessionId,
      ),
    ]);
  }

  #disable(sessionId: string): Promise<unknown> {
    return Promise.all(
      ['Fetch.disable', 'Network.disable'].map((method) => this.#pipe.send(method, {}, sessionId)),
    );
  }

  async #answer(sessionId: string, paused: PausedResponse): Promise<void> {
    const { requestId, responseStatusCode: status = 0 } = paused;
    const change = await this.#change(paused).catch(() => undefined);
    if (!change) {
      await this.#pipe.send('Fetch.continueRequest', { requestId }, sessionId);
      return;
    }
    const { headers, cookies } = change;
    // Other answers have no document that a frame could show.
    if (status < 200 || status === 204 || (status >= 300 && status < 400)) {
      await this.#pipe.send('Fetch.continueRequest', { requestId }, sessionId);
      return;
    }
    const { body, base64Encoded } = await this.#pipe.send<{ body: string; base64Encoded: boolean }>(
      'Fetch.getResponseBody',
      { requestId },
      sessionId,
    );
    // The browser checks whether a document may be framed before it asks, unless it gets a new response.
    const answer = {
      requestId,
      responseCode: status,
      responseHeaders: Object.entries(headers)
        .filter(([name]) => !bodyHeaders.test(name))
        .flatMap(([name, values]) => values.map((value) => ({ name, value })))
        // The browser has stored the others already.
        .filter(({ name, value }) => name !== cookieHeader || !cookies.includes(value)),
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    };
    await this.#pipe.send('Fetch.fulfillRequest', answer, sessionId);
  }

  /** Returns undefined if the response stays as it is. */
  async #change(
    paused: PausedResponse,
  ): Promise<{ headers: ResponseHeaders; cookies: string[] } | undefined> {
    const { request, networkId, frameId, responseStatusCode: status = 0 } = paused;
    const { lines: cookies, blocked } = await this.#readCookies(networkId);
    const received: Record<string, string[]> = {};
    for (const { name, value } of paused.responseHeaders ?? []) (received[name] ??= []).push(value);
    if (cookies.length > 0) received[cookieHeader] = cookies;
    let headers: ResponseHeaders | undefined;
    for (const prepare of this.#handlers) {
      const frame = this.#findFrame(frameId);
      headers =
        (await prepare({ frame, url: request.url, status, headers: headers ?? received })) ??
        headers;
    }
    if (!headers) return undefined;
    this.#sites.add(new URL('/', request.url).href);
    await this.#keep(blocked);
    return { headers, cookies };
  }

  async #readCookies(networkId: string | undefined): Promise<ReceivedCookies> {
    if (networkId === undefined) return { lines: [], blocked: [] };
    const { cookies } = this.#pendingCookies(networkId);
    try {
      return await withDeadline(cookiesTimeoutMs, () => cookies);
    } catch {
      // An answer from the cache sets none.
      return { lines: [], blocked: [] };
    } finally {
      this.#cookies.delete(networkId);
    }
  }

  #pendingCookies(id: string): PendingCookies {
    const known = this.#cookies.get(id);
    if (known) return known;
    let resolve!: PendingCookies['resolve'];
    const cookies = new Promise<ReceivedCookies>((settle) => (resolve = settle));
    const awaited = { cookies, resolve };
    this.#cookies.set(id, awaited);
    const [oldest] = this.#cookies.keys();
    if (this.#cookies.size > maxRememberedResponses && oldest) this.#cookies.delete(oldest);
    return awaited;
  }
}

/** A cookie that the site deletes has expired, at a time that the browser may not take back. */
function toStoredCookie(cookie: BrowserCookie & { session: boolean }): GuestCookie {
  const stored = toGuestCookie(cookie);
  return cookie.session ? stored : { ...stored, expires: Math.max(cookie.expires, 1) };
}
