import * as z from 'zod';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { defaultTambloEndpoints, type TambloEndpoints } from './endpoints.ts';
import { fetchTambloWithIpv4Fallback } from './ipv4-fallback.ts';

interface CachedToken {
  token: string;
  /** In milliseconds. */
  expiresAt: number;
}

const openApiTokenSchema = z.object({ accessToken: z.string().min(1), expireIn: z.number() });
const olderApiTokenSchema = z.object({
  errcode: z.literal(0),
  access_token: z.string().min(1),
  expires_in: z.number(),
});

/** A token that expires earlier is replaced, because a request with it may still be on its way then. */
const reservedLifetimeMs = 60_000;
const requestTimeoutMs = 15_000;

const openApiTokens = new Map<string, CachedToken>();
const olderApiTokens = new Map<string, CachedToken>();

/** Returns the application's token for the open API. Throws if the platform gives none. */
export async function getAccessToken(
  clientId: string,
  clientSecret: string,
  log: CategoryLogger,
  endpoints?: Partial<TambloEndpoints>,
): Promise<string> {
  const baseUrl = endpoints?.apiBaseUrl ?? defaultTambloEndpoints.apiBaseUrl;
  const key = JSON.stringify([baseUrl, clientId, clientSecret]);
  const cached = readFresh(openApiTokens, key);
  if (cached) return cached;

  log.debug('Refreshing Tamblo access token');
  const startedAt = Date.now();
  const response = await fetchTambloWithIpv4Fallback(
    `${baseUrl}/v1.0/oauth2/accessToken`,
    {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ appKey: clientId, appSecret: clientSecret }),
      signal: AbortSignal.timeout(requestTimeoutMs),
    },
    log,
  );
  if (!response.ok) {
    throw new Error(`Failed to get access token: ${response.status} ${response.statusText}`);
  }
  const { accessToken: token, expireIn } = openApiTokenSchema.parse(await response.json());
  openApiTokens.set(key, { token, expiresAt: startedAt + expireIn * 1000 });
  log.debug('Tamblo access token refreshed');
  return token;
}

/** Returns the application's token for the older open API, or null if the platform gives none. */
export async function getOapiAccessToken(config: {
  clientId: string;
  clientSecret: string;
  endpoints?: Partial<TambloEndpoints>;
}): Promise<string | null> {
  const { clientId, clientSecret, endpoints } = config;
  const baseUrl = endpoints?.oapiBaseUrl ?? defaultTambloEndpoints.oapiBaseUrl;
  const key = JSON.stringify([baseUrl, clientId, clientSecret]);
  const cached = readFresh(olderApiTokens, key);
  if (cached) return cached;

  const startedAt = Date.now();
  const query = new URLSearchParams({ appkey: clientId, appsecret: clientSecret });
  try {
    const address = `${baseUrl}/gettoken?${query}`;
    const response = await fetchTambloWithIpv4Fallback(
      address,
      { signal: AbortSignal.timeout(requestTimeoutMs) },
      createCategoryLogger('Tamblo'),
    );
    if (!response.ok) return null;
    const answer = olderApiTokenSchema.parse(await response.json());
    const { access_token: token, expires_in: lifetime } = answer;
    olderApiTokens.set(key, { token, expiresAt: startedAt + lifetime * 1000 });
    return token;
  } catch {
    return null;
  }
}

function readFresh(tokens: ReadonlyMap<string, CachedToken>, key: string): string | undefined {
  const cached = tokens.get(key);
  return cached && cached.expiresAt - Date.now() > reservedLifetimeMs ? cached.token : undefined;
}
