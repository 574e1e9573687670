import { sha256Hex } from '#main/lib/system/digest.ts';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const FLUSH_DELAY_MS = 1000;
const COOLDOWN_MS = 60_000;

interface Deps {
  readCookies: () => Promise<GuestCookie[]>;
  listApps: () => { embeddedAppId: string; url: string }[];
  /** Tells the application's pages that its site has new cookies. */
  broadcast: (event: { embeddedAppId: string; refreshGeneration: number }) => void;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

/** Notices when the sign-in at a site has changed elsewhere, for example in another application or a sign-in window. */
export class CookieChanges {
  readonly #deps: Deps;
  readonly #broadcastAt = new Map<string, number>();
  #known: ReadonlyMap<string, string> | undefined;
  #loaded = new Set<string>();
  #timer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /**
   * Compares the cookies soon. Call it when a page has loaded, because the browser does not report changes. The
   * application whose own page has loaded knows its cookies.
   */
  check(embeddedAppId?: string): void {
    if (embeddedAppId !== undefined) this.#loaded.add(embeddedAppId);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#flush(), FLUSH_DELAY_MS).unref();
  }

  async #flush(): Promise<void> {
    const loaded = this.#loaded;
    this.#loaded = new Set();
    try {
      const former = this.#known;
      const current = digestByDomain(await this.#deps.readCookies());
      this.#known = current;
      if (!former) return;
      const domains = Array.from(new Set([...former.keys(), ...current.keys()]));
      const changed = domains.filter((domain) => former.get(domain) !== current.get(domain));
      for (const { embeddedAppId, url } of this.#deps.listApps()) {
        const host = URL.parse(url)?.hostname;
        const isConcerned = host && changed.some((domain) => belongsTo(host, domain));
        if (isConcerned && !loaded.has(embeddedAppId)) this.#tell(embeddedAppId, host);
      }
    } catch (error) {
      const about = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to compare the cookies of embedded applications', about);
    }
  }

  #tell(embeddedAppId: string, host: string): void {
    const now = Date.now();
    if (now - (this.#broadcastAt.get(embeddedAppId) ?? 0) < COOLDOWN_MS) return;
    this.#broadcastAt.set(embeddedAppId, now);
    this.#deps.broadcast({ embeddedAppId, refreshGeneration: now });
    this.#deps.log.info('Embedded app cookie change refresh broadcast', { embeddedAppId, host });
  }
}

function belongsTo(host: string, domain: string): boolean {
  return domain.startsWith('.') ? `.${host}`.endsWith(domain) : host === domain;
}

function digestByDomain(cookies: readonly GuestCookie[]): Map<string, string> {
  const texts = new Map<string, string[]>();
  for (const { domain, name, path, value } of cookies) {
    texts.set(domain, [...(texts.get(domain) ?? []), JSON.stringify([name, path, value])]);
  }
  return new Map(
    Array.from(texts, ([domain, own]) => [domain, sha256Hex(own.toSorted().join())] as const),
  );
}
