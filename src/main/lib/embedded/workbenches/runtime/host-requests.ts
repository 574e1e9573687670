import * as z from 'zod';
import { getNuvikWorkClientHeaders } from '#main/lib/config/product-api/api-config.ts';
import { isPublicWebAddress } from '#platform/sandbox-network/public-address.ts';
import {
  type NetworkFetch,
  NETWORK_RUNTIME_NO_REPLAY,
  toPublicFetch,
} from '#main/lib/network/request-options.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { errorMessage } from '#shared/errors.ts';
import { parseJson } from '#shared/json.ts';
import type { GuestNetworkPolicy, GuestSecurityPolicy } from '../packages/types.ts';

const defaultTimeoutMs = 15_000;
const longestTimeoutMs = 5 * 60_000;
const maxAnswerBytes = 6 * 1024 * 1024;

const optionsSchema = z.object({
  method: z.enum(['GET', 'POST', 'PUT', 'PATCH', 'DELETE']).optional(),
  body: z.unknown().optional(),
  timeout: z.number().positive().max(longestTimeoutMs).default(defaultTimeoutMs),
});
const apiRequestSchema = optionsSchema.extend({ path: z.string().max(2048) });
const webRequestSchema = optionsSchema.extend({
  url: z.string().max(8192),
  headers: z.record(z.string(), z.string()).default({}),
  body: z.string().optional(),
});

export interface ApiAnswer {
  readonly ok: boolean;
  readonly status: number;
  readonly data: unknown;
}

interface ApiDeps {
  readonly fetch: NetworkFetch;
  readonly getBaseUrl: () => string;
  readonly getAccessToken: () => Promise<string | null>;
}

/**
 * Calls the organisation's API for a package, as the signed-in user. Only paths that the package has declared are
 * called, and redirects are not followed, so that the token stays with the API.
 */
export async function fetchOpenApi(
  request: unknown,
  { apiPaths }: Pick<GuestSecurityPolicy, 'apiPaths'>,
  { fetch, getBaseUrl, getAccessToken }: ApiDeps,
): Promise<ApiAnswer> {
  const { path, method = 'POST', body, timeout } = apiRequestSchema.parse(request);
  const [plainPath = ''] = path.split('?', 1);
  if (!apiPaths.includes(plainPath)) {
    throw new Error(`The manifest does not declare the API path "${plainPath}"`);
  }
  const baseUrl = getBaseUrl().replace(/(?<!\/)\/+$/, '');
  const token = await getAccessToken();
  if (!token) return { ok: false, status: 401, data: { error: 'No auth token available' } };
  try {
    const response = await fetch(new URL(baseUrl + path), {
      method,
      headers: {
        ...getNuvikWorkClientHeaders(),
        'Content-Type': 'application/json',
        Authorization: `Bearer ${token}`,
        'User-Agent': 'DevizOvev',
      },
      ...(body !== undefined && method !== 'GET' && { body: JSON.stringify(body) }),
      redirect: 'error',
      signal: AbortSignal.timeout(timeout),
    });
    const text = Buffer.from(await readBoundedBody(response, maxAnswerBytes)).toString();
    return { ok: response.ok, status: response.status, data: parseJson(text) ?? null };
  } catch (error) {
    return { ok: false, status: 0, data: { error: errorMessage(error) } };
  }
}

/** Fetches a public address for a package, without the user's cookies or tokens. Throws if its policy rules that out. */
export async function fetchForPackage(
  request: unknown,
  { mode, allowedHosts = [] }: GuestNetworkPolicy,
  fetch: NetworkFetch,
): Promise<{ status: number; headers: Record<string, string>; text: string }> {
  const { url, method = 'GET', headers, body, timeout } = webRequestSchema.parse(request);
  const { hostname = '' } = URL.parse(url) ?? {};
  const isAllowed = mode === 'system' || (mode === 'allowlist' && allowedHosts.includes(hostname));
  if (!isAllowed || !isPublicWebAddress(url)) {
    throw new Error(`The workbench may not reach "${hostname}"`);
  }
  // It follows no redirect, which could lead to a host that is not allowed.
  const response = await toPublicFetch(fetch)(url, {
    method,
    headers,
    body,
    [NETWORK_RUNTIME_NO_REPLAY]: true,
    signal: AbortSignal.timeout(timeout),
  });
  const text = Buffer.from(await readBoundedBody(response, maxAnswerBytes)).toString();
  return { status: response.status, headers: Object.fromEntries(response.headers), text };
}
