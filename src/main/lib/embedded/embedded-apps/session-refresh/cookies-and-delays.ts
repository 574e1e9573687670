import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import type { GuestSession } from '#platform/shell/guests/api.ts';
import { errorMessage } from '#shared/errors.ts';

const hourMs = 3_600_000;

export const MIN_REFRESH_DELAY_MS = 5 * 60_000;

/** The cookies that keep the user signed in to a site. Their values stay in `readCookieSnapshot`. */
export interface CookieSnapshot {
  present: boolean;
  /** When the last of them expires. Null if all end with the browser's session. */
  expiryMs: number | null;
  /** Changes with any value and any time of expiry. */
  digest: string;
}

/** Reads the named cookies that a site would receive. Returns an empty snapshot if they cannot be read. */
export async function readCookieSnapshot(
  url: string,
  names: readonly string[],
  session: () => Promise<Pick<GuestSession, 'cookies'>>,
  now = Date.now(),
): Promise<CookieSnapshot> {
  const absent = { present: false, expiryMs: null, digest: '' };
  try {
    const cookies = await (await session()).cookies(url);
    const kept = cookies.filter(
      ({ name, expires }) => names.includes(name) && (!expires || expires * 1000 > now),
    );
    if (kept.length === 0) return absent;
    const expiries = kept.flatMap(({ expires }) => (expires ? [Math.round(expires * 1000)] : []));
    const texts = kept.map(({ name, value, expires }) => `${name}=${value};${expires || ''}`);
    return {
      present: true,
      expiryMs: expiries.length > 0 ? Math.max(...expiries) : null,
      digest: sha256Hex(texts.toSorted().join('|')).slice(0, 16),
    };
  } catch (error) {
    createCategoryLogger('EmbeddedAppSessionRefresh').warn(
      'Failed to read session cookie snapshot',
      {
        origin: URL.parse(url)?.origin,
        error: errorMessage(error),
      },
    );
    return absent;
  }
}

export interface DelayParams {
  /** A session is refreshed at least this often. */
  maxIntervalHours: number;
  /** The part of the cookies' remaining lifetime that a refresh keeps in reserve. */
  refreshLeadRatio: number;
  /** The part of a delay by which it is shortened at random, so that not all computers refresh at once. */
  jitterRatio: number;
}

export interface RefreshDelay {
  delayMs: number;
  reason: 'cookie-expired' | 'cookie-expiry' | 'first-run' | 'max-interval';
}

/** Returns when a session has to be refreshed. */
export function computeRefreshDelay({
  now,
  cookieExpiryMs,
  lastSuccessAt,
  params: { maxIntervalHours, refreshLeadRatio, jitterRatio },
  random = Math.random,
}: {
  now: number;
  cookieExpiryMs: number | null;
  lastSuccessAt: number | null;
  params: DelayParams;
  random?: () => number;
}): RefreshDelay {
  const maxIntervalMs = maxIntervalHours * hourMs;
  const withJitter = (delayMs: number): number =>
    Math.round(delayMs * (1 - jitterRatio * random()));
  if (cookieExpiryMs !== null) {
    const remaining = cookieExpiryMs - now;
    if (remaining <= 0) return { delayMs: 0, reason: 'cookie-expired' };
    const planned = Math.min(remaining * (1 - refreshLeadRatio), maxIntervalMs);
    const delayMs = planned > 0 ? withJitter(Math.max(planned, MIN_REFRESH_DELAY_MS)) : 0;
    return { delayMs, reason: 'cookie-expiry' };
  }
  if (lastSuccessAt === null) return { delayMs: 0, reason: 'first-run' };
  const left = maxIntervalMs - (now - lastSuccessAt);
  const delayMs = left > 0 ? withJitter(Math.max(left, MIN_REFRESH_DELAY_MS)) : 0;
  return { delayMs, reason: 'max-interval' };
}
