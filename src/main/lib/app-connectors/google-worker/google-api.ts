import type { delay } from '#shared/async/abort.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { sendWithThrottling } from '../worker-kit/retry-after.ts';
import { reportWhileWaiting } from '../worker-kit/transfer-progress.ts';
import type { WorkerToolCall } from '../worker-kit/worker-tool.ts';
import type { GoogleAuth } from './auth/google-auth.ts';
import { describeFetchErrorCause, type WorkerFetch } from './auth/token-endpoint.ts';
import type { GoogleDownloads } from './downloads.ts';
import type { GoogleEndpoints } from './endpoints.ts';
import { assertSuccess } from './error-text.ts';

export interface GoogleApiDeps {
  auth: GoogleAuth;
  endpoints: GoogleEndpoints;
  fetch: WorkerFetch;
  downloads: GoogleDownloads;
  log: CategoryLogger;
  wait?: typeof delay;
  /** The time zone that applies where a tool names none. */
  timeZone?: string;
  now?: () => number;
}

export interface GoogleRequest {
  method?: string;
  /** Sent as JSON. */
  json?: unknown;
  headers?: Record<string, string>;
  body?: RequestInit['body'];
  /** Names the operation in diagnostics, such as "gmail.send_email". */
  operation?: string;
  /** True for uploads and downloads, which may take long. */
  isTransfer?: boolean;
}

const requestTimeoutMs = 60_000;

/** Calls Google's APIs with the user's token, on behalf of one tool call. */
export class GoogleApi {
  readonly #deps: GoogleApiDeps;
  readonly #call: WorkerToolCall;

  constructor(deps: GoogleApiDeps, call: WorkerToolCall) {
    this.#deps = deps;
    this.#call = call;
  }

  get endpoints(): GoogleEndpoints {
    return this.#deps.endpoints;
  }

  get downloads(): GoogleDownloads {
    return this.#deps.downloads;
  }

  get log(): CategoryLogger {
    return this.#deps.log;
  }

  get timeZone(): string {
    return this.#deps.timeZone ?? Intl.DateTimeFormat().resolvedOptions().timeZone;
  }

  now(): Date {
    return new Date(this.#deps.now?.() ?? Date.now());
  }

  get reportProgress(): WorkerToolCall['reportProgress'] {
    return this.#call.reportProgress;
  }

  /** Throws unless the user is signed in. */
  async assertSignedIn(): Promise<void> {
    await this.#deps.auth.getGoogleAccessToken();
  }

  /** Returns the response whatever its status. Waits and repeats if Google asks for fewer requests. */
  async send(url: string, request: GoogleRequest = {}): Promise<Response> {
    const { auth, log, wait } = this.#deps;
    const { signal } = this.#call;
    const isReadOnly = (request.method ?? 'GET') === 'GET';
    const attempt = async (token: string): Promise<Response> =>
      sendWithThrottling(async () => this.#sendOnce(url, token, request), isReadOnly, {
        log,
        signal,
        wait,
        isThrottled,
      });
    const token = await auth.getGoogleAccessToken();
    const response = await attempt(token);
    if (response.status !== 401) {
      this.#logFailure(response, request);
      return response;
    }
    // Google may end a token early. Another call may have refreshed it in the meantime.
    const current = await auth.getGoogleAccessToken();
    const fresh = current === token ? await auth.getGoogleAccessToken(true) : current;
    if (fresh === token) return response;
    await response.body?.cancel();
    return attempt(fresh);
  }

  /** Returns the answer's JSON. Throws "<failure> <status>: <text>" if Google refuses. */
  async json<Answer>(url: string, failure: string, request?: GoogleRequest): Promise<Answer> {
    const response = await this.send(url, request);
    await assertSuccess(response, failure);
    const read = async (): Promise<Answer> => (await response.json()) as Answer;
    return request?.isTransfer ? reportWhileWaiting(this.reportProgress, read) : read();
  }

  async #sendOnce(url: string, token: string, request: GoogleRequest): Promise<Response> {
    const { method, json, headers, body, isTransfer } = request;
    const { signal } = this.#call;
    const options: RequestInit = {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        ...(json !== undefined && { 'Content-Type': 'application/json' }),
        ...headers,
      },
      body: json === undefined ? body : JSON.stringify(json),
      signal: isTransfer
        ? signal
        : AbortSignal.any([signal, AbortSignal.timeout(requestTimeoutMs)]),
    };
    const send = (): Promise<Response> => this.#deps.fetch(url, options);
    try {
      return await (isTransfer ? reportWhileWaiting(this.reportProgress, send) : send());
    } catch (error) {
      signal.throwIfAborted();
      const cause = describeFetchErrorCause(error);
      const reason = cause ? `${errorMessage(error)} [cause: ${cause}]` : errorMessage(error);
      throw new Error(`Google could not be reached: ${reason}`, { cause: error });
    }
  }

  #logFailure({ ok, status }: Response, { operation }: GoogleRequest): void {
    if (ok || !operation) return;
    const [service] = operation.split('.');
    this.log.warn('Google API request refused', { service, operation, status });
  }
}

/** Google reports some exceeded quotas as 403. */
async function isThrottled(response: Response): Promise<boolean> {
  if (response.status !== 403) return false;
  return /"(?:userR|r)ateLimitExceeded"/.test(await response.clone().text());
}

/** Appends the parameters that have a value. A list gives one parameter for each item. */
export function withQuery(
  url: string,
  parameters: Record<string, string | number | boolean | readonly string[] | undefined>,
): string {
  const query = new URLSearchParams();
  for (const [name, value] of Object.entries(parameters)) {
    if (value === undefined) continue;
    for (const item of Array.isArray(value) ? value : [value]) query.append(name, String(item));
  }
  const text = query.toString();
  return text ? `${url}?${text}` : url;
}

export function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(Math.trunc(value), min), max);
}

const maxPageLength = 30_000;

/** Returns one page of a long text, and where the next one starts. */
export function cutText(
  text: string,
  offset = 0,
): { text: string; next_offset?: number; total_length?: number } {
  const end = offset + maxPageLength;
  if (offset === 0 && end >= text.length) return { text };
  const hasMore = end < text.length;
  return {
    text: text.slice(offset, end),
    ...(hasMore && { next_offset: end }),
    total_length: text.length,
  };
}

/** Returns a reply as the agent reads it. */
export function toReply(reply: unknown): string {
  return JSON.stringify(reply, null, 2);
}

export function toCompactReply(reply: unknown): string {
  return JSON.stringify(reply);
}
