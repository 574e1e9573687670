import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { delay } from '#shared/async/abort.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { parseJson } from '#shared/json.ts';
import type { NuvikWorkApiConfig } from './api-config.ts';

export interface ApiRequest {
  method: string;
  /** Below the base URL. */
  path: string;
  query?: Readonly<Record<string, string | number | boolean | undefined>>;
  /** Sent as JSON. */
  json?: unknown;
  headers?: Readonly<Record<string, string>>;
  signal?: AbortSignal;
}

export interface ApiResponse {
  status: number;
  headers: Headers;
  /** Undefined when the answer is no JSON. */
  data: unknown;
}

const firstRetryDelay = 250;
const maxResponseBytes = 32 * 1024 * 1024;

/**
 * Sends one request to the product's API and answers whatever comes back. A read that fails for reasons
 * that pass is tried again. Signing in and judging the answer is up to the caller.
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
    const isWorthRetrying = request.method === 'GET' && statuses.includes(response.status);
    if (!isWorthRetrying || attempt >= maxAttempts) return response;
    const wait = retryAfterMs(response.headers) ?? firstRetryDelay * attempt;
    await delay(Math.min(wait, maxDelayMs), request.signal);
  }
}

/** How long the server wants to be left alone, if it says so. */
export function retryAfterMs(headers: Headers): number | undefined {
  const value = headers.get('Retry-After');
  if (!value) return undefined;
  const wait = /^\d+$/.test(value) ? Number(value) * 1000 : Date.parse(value) - Date.now();
  return Number.isNaN(wait) ? undefined : Math.max(0, wait);
}

/** The address that requests are made below; it may hold a path. */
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
    body: hasBody ? JSON.stringify(request.json) : undefined,
    signal,
  });
  const body = await readBoundedBody(response, maxResponseBytes);
  const data = parseJson(new TextDecoder().decode(body));
  return { status: response.status, headers: response.headers, data };
}

function requestUrl({ path, query = {} }: ApiRequest, baseUrl: string): URL {
  // The leading "./" keeps a path from being read as an address of another host.
  const url = new URL(`./${path.replace(/^\/+/, '')}`, parseBaseUrl(baseUrl));
  for (const [name, value] of Object.entries(query)) {
    if (value !== undefined) url.searchParams.set(name, String(value));
  }
  return url;
}
