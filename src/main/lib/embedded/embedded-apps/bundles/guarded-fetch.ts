import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import {
  type NetworkFetch,
  NETWORK_RUNTIME_NO_REPLAY,
  toPublicFetch,
} from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** The answer also has to fit into one message to the worker, as JSON. */
export const SANDBOX_FETCH_MAX_BODY_BYTES = 4 * 1024 * 1024;
export const SANDBOX_FETCH_TIMEOUT_MS = 30_000;
const maxRedirects = 5;

export interface GuardedResponse {
  status: number;
  ok: boolean;
  headers: Record<string, string>;
  body: string;
}

/**
 * Returns the `fetch` of an application's native part. It reaches public hosts only, also after a redirect, and sends
 * nothing of the user's but what the request names.
 */
export function buildGuardedFetch(fetchImpl: NetworkFetch) {
  return async (input: unknown): Promise<GuardedResponse> => {
    const request = isRecord(input) ? input : {};
    const { url, method, headers, body, timeoutMs } = request;
    if (typeof url !== 'string' || !/^https?:\/\//i.test(url)) {
      throw new CodedError('FETCH_REFUSED', { message: 'fetch 仅支持 http/https 地址' });
    }
    const limit = typeof timeoutMs === 'number' && Number.isFinite(timeoutMs) && timeoutMs > 0;
    const controller = new AbortController();
    const timer = setTimeout(
      () => controller.abort(new DOMException('The request timed out', 'TimeoutError')),
      limit ? Math.min(timeoutMs, longestTimerMs) : SANDBOX_FETCH_TIMEOUT_MS,
    );
    try {
      const response = await follow(fetchImpl, url, {
        method: typeof method === 'string' ? method.toUpperCase() : 'GET',
        headers: new Headers(
          Object.entries(isRecord(headers) ? headers : {}).filter(
            (entry): entry is [string, string] => typeof entry[1] === 'string',
          ),
        ),
        ...(typeof body === 'string' && { body }),
        signal: controller.signal,
      });
      const bytes = await readResponseWithinLimit(response, controller);
      return {
        status: response.status,
        ok: response.ok,
        headers: Object.fromEntries(response.headers),
        body: new TextDecoder().decode(bytes),
      };
    } finally {
      clearTimeout(timer);
    }
  };
}

/** Returns the whole body. Aborts the request if it is larger than the limit, if possible before reading it. */
export async function readResponseWithinLimit(
  response: Response,
  request: AbortController,
): Promise<Uint8Array> {
  try {
    if (Number(response.headers.get('content-length')) > SANDBOX_FETCH_MAX_BODY_BYTES) {
      throw new CodedError('BODY_TOO_LARGE');
    }
    return await readBoundedBody(response, SANDBOX_FETCH_MAX_BODY_BYTES);
  } catch (error) {
    request.abort();
    throw error;
  }
}

interface Request {
  method: string;
  headers: Headers;
  body?: string;
  signal: AbortSignal;
}

/** Follows redirects as browsers do, and checks each address. */
async function follow(fetchImpl: NetworkFetch, url: string, first: Request): Promise<Response> {
  const fetchPublic = toPublicFetch(fetchImpl);
  const request = { ...first };
  let current = url;
  for (let hop = 0; hop <= maxRedirects; hop += 1) {
    if (!isPublicWebAddress(current)) {
      const message = 'The address is not public';
      throw new CodedError('FETCH_REFUSED', { message });
    }
    const response = await fetchPublic(current, {
      ...request,
      [NETWORK_RUNTIME_NO_REPLAY]: true,
    });
    const location = response.headers.get('location');
    if (![301, 302, 303, 307, 308].includes(response.status) || !location) return response;
    await response.body?.cancel();
    const next = new URL(location, current);
    if (next.origin !== new URL(current).origin) {
      for (const name of ['authorization', 'cookie', 'proxy-authorization']) {
        request.headers.delete(name);
      }
    }
    const isPostAnswered = response.status < 303 && request.method === 'POST';
    if (isPostAnswered || (response.status === 303 && request.method !== 'HEAD')) {
      request.method = 'GET';
      delete request.body;
      for (const name of ['content-type', 'content-length']) request.headers.delete(name);
    }
    current = next.href;
  }
  throw new CodedError('FETCH_REFUSED', { message: 'Too many redirects' });
}
