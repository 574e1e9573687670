import { delay } from '#shared/async/abort.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { sendWithThrottling } from '../../worker-kit/retry-after.ts';
import { reportWhileWaiting } from '../../worker-kit/transfer-progress.ts';
import type { WorkerToolCall } from '../../worker-kit/worker-tool.ts';
import type { Microsoft365Auth } from '../auth/microsoft-365-auth.ts';
import type { WorkerFetch } from '../network/worker-network.ts';
import { readGraphError } from './graph-error.ts';
import { type GraphQuery, withQuery } from './graph-path.ts';

export interface GraphDeps {
  auth: Pick<Microsoft365Auth, 'getAccessToken' | 'graphUrl'>;
  fetch: WorkerFetch;
  log: CategoryLogger;
  wait?: typeof delay;
}

export interface GraphRequest {
  method?: 'GET' | 'POST' | 'PATCH' | 'PUT' | 'DELETE';
  query?: GraphQuery;
  /** Sent as JSON. */
  json?: unknown;
  body?: Uint8Array<ArrayBuffer> | string;
  headers?: Record<string, string>;
  /** Preferences on the form of the answer. */
  prefer?: string;
  /** Uploads and downloads may take long. */
  isTransfer?: boolean;
}

export interface GraphPage<Item> {
  items: Item[];
  /** The address of the next page, if there is one. */
  next?: string;
}

const requestTimeoutMs = 60_000;
const progressStepBytes = 1_000_000;

/** Calls Microsoft Graph with the user's token, on behalf of one tool call. Every refusal becomes a `GraphError`. */
export class GraphClient {
  readonly #deps: GraphDeps;
  readonly #signal: AbortSignal;
  /** Tells the host that a long transfer goes on. */
  readonly reportProgress: (bytes: number) => void;

  constructor(deps: GraphDeps, { signal, reportProgress }: WorkerToolCall) {
    this.#deps = deps;
    this.#signal = signal;
    this.reportProgress = reportProgress;
  }

  /** The address of Microsoft Graph in the user's cloud. */
  get baseUrl(): string {
    return this.#deps.auth.graphUrl;
  }

  get signal(): AbortSignal {
    return this.#signal;
  }

  /** Returns a client that removes what this call leaves behind, also after the user has cancelled it. */
  forCleanUp(): GraphClient {
    const { signal } = new AbortController();
    return new GraphClient(this.#deps, { signal, reportProgress: this.reportProgress });
  }

  async pause(milliseconds: number): Promise<void> {
    await (this.#deps.wait ?? delay)(milliseconds, this.#signal);
  }

  get<Answer>(path: string, query?: GraphQuery, options?: GraphRequest): Promise<Answer> {
    return this.#readJson(path, { ...options, query });
  }

  post<Answer>(path: string, json?: unknown, options?: GraphRequest): Promise<Answer> {
    return this.#readJson(path, { ...options, method: 'POST', json });
  }

  patch<Answer>(path: string, json: unknown, options?: GraphRequest): Promise<Answer> {
    return this.#readJson(path, { ...options, method: 'PATCH', json });
  }

  async delete(path: string): Promise<void> {
    await this.#readJson(path, { method: 'DELETE' });
  }

  /** Reads one page of a list. `address` is a path or the address of a next page. */
  async getPage<Item>(
    address: string,
    query?: GraphQuery,
    options?: GraphRequest,
  ): Promise<GraphPage<Item>> {
    const answer = await this.get<{ value?: Item[]; '@odata.nextLink'?: string }>(
      address,
      query,
      options,
    );
    return { items: answer.value ?? [], next: answer['@odata.nextLink'] };
  }

  /** Reads a list to its end, or up to `maxItems`. */
  async getAll<Item>(
    path: string,
    query?: GraphQuery,
    { maxItems = 500, ...options }: GraphRequest & { maxItems?: number } = {},
  ): Promise<Item[]> {
    let page = await this.getPage<Item>(path, query, options);
    const items = [...page.items];
    while (page.next && items.length < maxItems) {
      page = await this.getPage<Item>(page.next, undefined, options);
      items.push(...page.items);
    }
    return items.slice(0, maxItems);
  }

  async send(address: string, request: GraphRequest = {}): Promise<Response> {
    const { auth } = this.#deps;
    const url = this.#toUrl(withQuery(address, request.query));
    const token = await auth.getAccessToken();
    let response = await this.#attempt(url, request, token);
    if (response.status === 401) {
      // Microsoft may end a token early. Another call may have got a new one meanwhile.
      const fresh = await auth.getAccessToken(token);
      await response.body?.cancel();
      response = await this.#attempt(url, request, fresh);
    }
    if (response.ok) return response;
    const error = await readGraphError(response);
    this.#deps.log.warn('Microsoft Graph refused a request', {
      method: request.method ?? 'GET',
      status: error.status,
      code: error.graphCode,
      requestId: response.headers.get('request-id'),
    });
    throw error;
  }

  /** Sends a request to an address that holds its own permission, such as that of an upload session. */
  sendWithoutToken(url: string, request: GraphRequest): Promise<Response> {
    return this.#attempt(url, request, undefined);
  }

  /** Counts the bytes of a download for the host while somebody reads it. */
  trackDownload(response: Response): Response {
    const { reportProgress } = this;
    let received = 0;
    let reported = 0;
    const counter = new TransformStream<Uint8Array, Uint8Array>({
      transform(chunk, controller) {
        received += chunk.length;
        if (received - reported >= progressStepBytes) {
          reported = received;
          reportProgress(received);
        }
        controller.enqueue(chunk);
      },
    });
    return new Response(response.body?.pipeThrough(counter), { headers: response.headers });
  }

  async #readJson<Answer>(address: string, request: GraphRequest): Promise<Answer> {
    const response = await this.send(address, request);
    const text = await response.text();
    return (text ? JSON.parse(text) : undefined) as Answer;
  }

  /** The token goes to Microsoft Graph only, whatever address an answer or a caller names. */
  #toUrl(address: string): string {
    const { graphUrl } = this.#deps.auth;
    if (address.startsWith('/')) return graphUrl + address;
    if (new URL(address).origin !== new URL(graphUrl).origin) {
      throw new Error('The address does not belong to Microsoft Graph');
    }
    return address;
  }

  #attempt(url: string, request: GraphRequest, token: string | undefined): Promise<Response> {
    const { fetch, log, wait } = this.#deps;
    const { method = 'GET', json, body, headers, prefer, isTransfer } = request;
    const send = (): Promise<Response> =>
      fetch(url, {
        method,
        headers: {
          ...(token && {
            Authorization: `Bearer ${token}`,
            Prefer: toPreferences(url, prefer),
          }),
          ...(json !== undefined && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        body: json === undefined ? body : JSON.stringify(json),
        signal: isTransfer
          ? this.#signal
          : AbortSignal.any([this.#signal, AbortSignal.timeout(requestTimeoutMs)]),
      });
    // The address of an upload session takes each part once. Other content might be stored under a second name.
    const isRepeatable = method === 'GET' || (method === 'PUT' && token === undefined);
    const transfer = (): Promise<Response> => reportWhileWaiting(this.reportProgress, send);
    const options = { log, signal: this.#signal, wait };
    return sendWithThrottling(isTransfer ? transfer : send, isRepeatable, options);
  }
}

/** Asks for ids that stay the same when an item moves, and for access to what a sharing link names. */
function toPreferences(url: string, prefer: string | undefined): string {
  const access = url.includes('/shares/') && 'redeemSharingLinkIfNecessary';
  return ['IdType="ImmutableId"', access, prefer].filter(Boolean).join(', ');
}
