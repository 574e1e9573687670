import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { parseJson } from '#shared/json.ts';
import type { NuvikWorkApiConfig } from './api-config.ts';

export interface ApiRequest {
  method: string;
  /** The path relative to the base URL. */
  path: string;
  query?: Readonly<Record<string, string | number | boolean | undefined>>;
  /** The request body, which is sent as JSON. */
  json?: unknown;
  /** A binary request body or a form, for requests without `json`. */
  body?: Uint8Array<ArrayBuffer> | FormData;
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal;
}

export interface ApiResponse {
  status: number;
  headers: Headers;
  /** The parsed body, or undefined if it is not JSON. */
  data: unknown;
  statusText?: string;
  /** The body as text. */
  text?: string;
}

const firstRetryDelayMs = 250;
const maxResponseBytes = 32 * 1024 * 1024;

/**
 * Sends one request to the product's API and returns the response, whatever its status. Retries reads after
 * transient failures. The caller handles authentication and errors.
 */
export async function sendApiRequest(
  request: ApiRequest,
  config: NuvikWorkApiConfig,
  fetch: typeof globalThis.fetch,
): Promise<ApiResponse> {
  const url = requestUrl(request, config.baseUrl);
  const { maxAttempts, statuses, maxDelayMs } = config.readRetry;

  for (let attempt = 1; ; attempt += 1) {
    const response = await withDeadline(
      config.timeoutMs,
      (signal) => sendOnce(request, url, config, fetch, signal),
      { signal: request.signal, what: `${request.method} ${request.path}` },
    );
    const isRetryable = request.method === 'GET' && statuses.includes(response.status);
    if (!isRetryable || attempt >= maxAttempts) return response;
    const wait = retryAfterMs(response.headers) ?? firstRetryDelayMs * attempt;
    await delay(Math.min(wait, maxDelayMs), request.signal);
  }
}

/** Returns the delay that a Retry-After header asks for, if there is one. */
export function retryAfterMs(headers: Headers): number | undefined {
  const value = headers.get('Retry-After');
  if (!value) return undefined;
  const wait = /^\d+$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isNaN(wait) ? undefined : Math.max(0, wait);
}

/** Parses a base URL, which may have a path. Throws if it has credentials, a query or a fragment. */
export function parseBaseUrl(address: string): URL {
  const url = new URL(address);
  if (url.protocol !== 'https:' && url.protocol !== 'http:') {
    throw new TypeError('API base URL must use HTTP or HTTPS');
  }
  if (url.username || url.password || url.search || url.hash) {
    throw new TypeError('API base URL cannot include credentials, query, or fragment');
  }
  if (!url.pathname.endsWith('/')) url.pathname += '/';
  return url;
}

async function sendOnce(
  request: ApiRequest,
  url: URL,
  config: NuvikWorkApiConfig,
  fetch: typeof globalThis.fetch,
  signal: AbortSignal,
): Promise<ApiResponse> {
  const hasBody = request.json !== undefined;
  const response = await fetch(url, {
    method: request.method,
    headers: {
      ...config.getDefaultHeaders(),
      ...(hasBody && { 'Content-Type': 'application/json' }),
      ...request.headers,
    },
    body: hasBody ? JSON.stringify(request.json) : request.body,
    signal,
  });
  const body = await readBoundedBody(response, maxResponseBytes);
  const text = new TextDecoder().decode(body);
  const { status, statusText, headers } = response;
  return { status, statusText, headers, text, data: parseJson(text) };
}

function requestUrl({ path, query = {} }: ApiRequest, baseUrl: string): URL {
  // The leading "./" keeps a path from being read as an address of another host.
  const url = new URL(`./${path.replace(/^\/+/, '')}`, parseBaseUrl(baseUrl));
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined) url.searchParams.set(name, String(value));
  }
  return url;
}
