import type { SiteStorage } from '#platform/shell/api.ts';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const WORKBENCH_SSO_COOKIE_LOG_LIMIT = 50;

/** Logs which cookies sites have. Their values never appear. */
export class CookieLog {
  readonly #log: CategoryLogger;
  /** The cookies of each storage as last seen. */
  readonly #seen = new WeakMap<object, Map<string, string>>();

  constructor(log: CategoryLogger) {
    this.#log = log;
  }

  /** Logs the cookies that a URL has, without their values, and what has changed since the last time. */
  async read(
    storage: SiteStorage,
    url: string,
    ids: { requestId: string; diagnosticId: string },
  ): Promise<GuestCookie[]> {
    const { origin } = new URL(url);
    const log = this.#log;
    try {
      const cookies = await storage.cookies(url);
      const shown = cookies.slice(0, WORKBENCH_SSO_COOKIE_LOG_LIMIT).map(describeCookie);
      log.debug('Workbench SSO cookie snapshot', {
        ...ids,
        origin,
        count: cookies.length,
        isCut: cookies.length > shown.length,
        cookies: shown,
      });
      this.#logCookieChanges(storage, origin, cookies);
      return cookies;
    } catch (error) {
      const name = error instanceof Error ? error.name : 'unknown';
      log.warn('Workbench SSO cookie snapshot failed', { ...ids, origin, error: name });
      return [];
    }
  }

  #logCookieChanges(storage: object, origin: string, cookies: readonly GuestCookie[]): void {
    const seen = this.#seen.get(storage) ?? new Map<string, string>();
    this.#seen.set(storage, seen);
    const present = new Map(
      cookies.map((cookie) => [
        JSON.stringify([origin, cookie.domain, cookie.name]),
        JSON.stringify([cookie.path, cookie.expires ?? null]),
      ]),
    );
    const known = Array.from(seen.keys()).filter((key) => key.startsWith(`["${origin}"`));
    for (const key of new Set([...known, ...present.keys()])) {
      const facts = present.get(key);
      if (seen.get(key) === facts) continue;
      const [, domain, name] = JSON.parse(key) as string[];
      this.#log.debug('Workbench SSO cookie changed', { domain, name, removed: !facts });
      if (facts === undefined) seen.delete(key);
      else seen.set(key, facts);
    }
  }
}

function describeCookie({ name, domain, path, expires, sameSite }: GuestCookie): object {
  const isPersistent = expires !== undefined;
  return { name, domain, path, isPersistent, expires: expires ?? null, sameSite };
}
