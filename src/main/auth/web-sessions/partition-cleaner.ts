import type { GuestCookie, GuestSession, GuestStorageKind } from '#platform/shell/guests/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MarketSessionTargets } from './session-targets.ts';

/** The web session that the main window and the pages embedded in it share. */
export const MAIN_PARTITION = 'persist:main';

export type WebSession = Pick<GuestSession, 'cookies' | 'removeCookie' | 'clearStorage' | 'clear'>;

interface PartitionCleanerDeps {
  mainPartition: () => Promise<WebSession>;
  log: CategoryLogger;
}

/** Returns false once a newer sign-in has superseded the clearing, which then stops. */
export type IsCurrent = () => boolean;

/** Maps a host to the URL schemes, such as "https:", under which it is used. */
type BaseHosts = ReadonlyMap<string, ReadonlySet<string>>;

const always: IsCurrent = () => true;
const firstPartyStorage: GuestStorageKind[] = ['localStorage', 'indexedDb'];
export const siteStorage: GuestStorageKind[] = [
  ...firstPartyStorage,
  'serviceWorkers',
  'cacheStorage',
];

/** Removes cookies and site storage. Unless a method says otherwise, it never throws but returns whether it succeeded. */
export class PartitionCleaner {
  readonly #deps: PartitionCleanerDeps;

  constructor(deps: PartitionCleanerDeps) {
    this.#deps = deps;
  }

  /** Removes all cookies and the targets' storage. A step that fails does not skip the later ones. */
  async clearMainPartitionForLogout(targets: MarketSessionTargets, reason: string) {
    const session = await this.#resolve(reason);
    if (!session) return false;
    const subdomains = await this.#clearSubdomains(session, targets, reason, always);
    const hasNoCookies = await this.clearAllMainPartitionCookies(reason, always);
    const hasNoStorage = await this.clearFirstPartyOriginStorage(subdomains.origins, reason);
    return subdomains.succeeded && hasNoCookies && hasNoStorage;
  }

  /** Removes everything that any site has stored. Throws if that fails. */
  async clearMainPartition(reason: string): Promise<void> {
    const { mainPartition, log } = this.#deps;
    await (await mainPartition()).clear();
    log.info('Main partition cleared', { reason });
  }

  async clearEnterpriseMarketSession(
    targets: MarketSessionTargets,
    reason: string,
    isCurrent: IsCurrent,
  ): Promise<boolean> {
    const { log } = this.#deps;
    if (!isCurrent()) return false;
    if (targets.cookieUrls.length === 0 && targets.storageOrigins.length === 0) {
      log.warn('Skipped enterprise market session cleanup: no target resolved', { reason });
      return false;
    }
    const session = await this.#resolve(reason);
    if (!session) return false;
    const byUrl = await this.clearCookiesForUrls(session, targets.cookieUrls, reason, isCurrent);
    if (!isCurrent()) return false;
    const { succeeded, origins } = await this.#clearSubdomains(session, targets, reason, isCurrent);
    const warning = 'Failed to clear enterprise market storage';
    const options = { kinds: siteStorage, warning, reason, isCurrent };
    const cleared = await this.#clearStorage(session, origins, options);
    return byUrl && succeeded && cleared === origins.length;
  }

  async clearCookiesForUrls(
    session: WebSession,
    urls: readonly string[],
    reason: string,
    isCurrent: IsCurrent,
  ): Promise<boolean> {
    const { log } = this.#deps;
    let succeeded = true;
    for (const url of urls) {
      if (!isCurrent()) return false;
      // The query of a sign-in address holds its one-time codes.
      const about = { reason, url: url.replace(/[?#].*/s, '') };
      try {
        const counts = await removeCookies(session, await session.cookies(url), isCurrent);
        if (!counts) return false;
        log.info('Enterprise market cookies cleared', { ...about, ...counts });
        succeeded &&= counts.failed === 0;
      } catch (error) {
        const failure = { ...about, error: errorMessage(error) };
        log.warn('Failed to clear enterprise market cookies', failure);
        succeeded = false;
      }
    }
    return succeeded;
  }

  /** Removes the cookies below the base hosts. Those of a base host itself are removed by URL. */
  async clearCookiesForSubdomains(
    session: WebSession,
    baseHosts: BaseHosts,
    reason: string,
    isCurrent: IsCurrent,
  ): Promise<{ succeeded: boolean; matchedHosts: string[] }> {
    const bases = [...baseHosts.keys()];
    if (bases.length === 0) return { succeeded: true, matchedHosts: [] };
    const warning = 'Failed to enumerate cookies for host subtree cleanup';
    const all = await this.#listCookies(session, warning, reason);
    if (!all) return { succeeded: false, matchedHosts: [] };
    const cookies = all.filter((cookie) => bases.some((base) => isBelow(hostOf(cookie), base)));
    const matchedHosts = [...new Set(cookies.map(hostOf))];
    const counts = await removeCookies(session, cookies, isCurrent);
    if (counts) {
      const outcome = { reason, baseHosts: bases, matchedHosts, ...counts };
      this.#deps.log.info('Cookies cleared for auth subdomains', outcome);
    }
    return { succeeded: counts?.failed === 0, matchedHosts };
  }

  async clearAllMainPartitionCookies(reason: string, isCurrent: IsCurrent): Promise<boolean> {
    const session = await this.#resolve(reason);
    if (!session) return false;
    const warning = 'Failed to enumerate cookies for full partition cleanup';
    const cookies = await this.#listCookies(session, warning, reason);
    const counts = cookies && (await removeCookies(session, cookies, isCurrent));
    if (!cookies || !counts) return false;
    const hosts = [...new Set(cookies.map(hostOf))];
    this.#deps.log.info('All partition cookies cleared', { reason, hosts, ...counts });
    return counts.failed === 0;
  }

  async clearFirstPartyOriginStorage(origins: readonly string[], reason: string) {
    if (origins.length === 0) return true;
    const session = await this.#resolve(reason);
    if (!session) return false;
    const warning = 'Failed to clear first-party origin storage';
    const options = { kinds: firstPartyStorage, warning, reason, isCurrent: always };
    const cleared = await this.#clearStorage(session, origins, options);
    this.#deps.log.info('First-party origin storage cleared', { reason, origins, cleared });
    return cleared === origins.length;
  }

  /** Clears the subdomains if the targets include them, and returns every origin whose storage has to go. */
  async #clearSubdomains(
    session: WebSession,
    { cookieUrls, storageOrigins, includeSubdomains }: MarketSessionTargets,
    reason: string,
    isCurrent: IsCurrent,
  ): Promise<{ succeeded: boolean; origins: string[] }> {
    const bases = groupSchemesByHost(includeSubdomains ? cookieUrls : []);
    const result = await this.clearCookiesForSubdomains(session, bases, reason, isCurrent);
    const found = [...bases].flatMap(([base, schemes]) =>
      result.matchedHosts
        .filter((host) => isBelow(host, base))
        .flatMap((host) => Array.from(schemes, (scheme) => `${scheme}//${host}`)),
    );
    return { succeeded: result.succeeded, origins: [...new Set([...storageOrigins, ...found])] };
  }

  /** Returns the number of origins that were cleared. */
  async #clearStorage(
    session: WebSession,
    origins: readonly string[],
    options: { kinds: GuestStorageKind[]; warning: string; reason: string; isCurrent: IsCurrent },
  ): Promise<number> {
    const { kinds, warning, reason, isCurrent } = options;
    let cleared = 0;
    for (const origin of origins) {
      if (!isCurrent()) break;
      try {
        await session.clearStorage(origin, kinds);
        cleared += 1;
      } catch (error) {
        this.#deps.log.warn(warning, { reason, origin, error: errorMessage(error) });
      }
    }
    return cleared;
  }

  #resolve(reason: string): Promise<WebSession | undefined> {
    const warning = 'Failed to resolve main session partition';
    return this.#orWarn(this.#deps.mainPartition, warning, reason);
  }

  #listCookies(session: WebSession, warning: string, reason: string) {
    return this.#orWarn(() => session.cookies(), warning, reason);
  }

  async #orWarn<Value>(read: () => Promise<Value>, warning: string, reason: string) {
    try {
      return await read();
    } catch (error) {
      this.#deps.log.warn(warning, { reason, error: errorMessage(error) });
      return undefined;
    }
  }
}

/** Returns undefined if the clearing was superseded before it had finished. */
async function removeCookies(
  session: WebSession,
  cookies: readonly GuestCookie[],
  isCurrent: IsCurrent,
): Promise<{ removed: number; failed: number } | undefined> {
  const counts = { removed: 0, failed: 0 };
  for (const cookie of cookies) {
    if (!isCurrent()) return undefined;
    const url = `${cookie.secure ? 'https' : 'http'}://${hostOf(cookie)}${cookie.path}`;
    await session.removeCookie(url, cookie.name).then(
      () => (counts.removed += 1),
      () => (counts.failed += 1),
    );
  }
  return counts;
}

function groupSchemesByHost(urls: readonly string[]): BaseHosts {
  const hosts = new Map<string, Set<string>>();
  for (const { hostname, protocol } of urls.map((url) => new URL(url))) {
    hosts.set(hostname, (hosts.get(hostname) ?? new Set<string>()).add(protocol));
  }
  return hosts;
}

function hostOf({ domain }: GuestCookie): string {
  return domain.replace(/^\./, '').toLowerCase();
}

function isBelow(host: string, base: string): boolean {
  return host.endsWith(`.${base}`);
}
