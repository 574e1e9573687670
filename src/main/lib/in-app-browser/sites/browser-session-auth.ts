import type { SiteBinding } from '#main/lib/remote-config/client-config/adapters/web-sign-on.ts';
import type { GuestCookie, GuestSession } from '#platform/shell/guests/api.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { SingleFlight } from '#shared/async/single-flight.ts';
import { CodedError, errorCode } from '#shared/errors.ts';

export type BrowserSession = Pick<GuestSession, 'cookies' | 'setCookie' | 'holdRequests'>;

/** A secret of the signed-in user for one site. */
export interface SiteCredential {
  value: string;
  /** In milliseconds since the epoch. */
  expiresAt: number;
}

export interface SiteAuthContext {
  /** Differs for each sign-in. */
  key: string;
}

interface Deps {
  bindings: readonly SiteBinding[];
  /** Returns undefined if the session does not belong to the signed-in identity. */
  context: (session: BrowserSession) => SiteAuthContext | undefined;
  /** Requests a credential. "SITE_CREDENTIAL_REFUSED" is not retried in the background. */
  exchange: (origin: string, signal: AbortSignal) => Promise<SiteCredential>;
  /** Called after each failure that no caller learns of. */
  failed?: (error: unknown) => void;
  now?: () => number;
}

interface Installed {
  key: string;
  credential: SiteCredential;
}

interface Entry {
  session: BrowserSession;
  owners: Set<object>;
  /** Advances when everything that was installed before is void. */
  version: number;
  /** By the origin of the site. */
  installed: Map<string, Installed>;
  /** When each site was last requested. */
  usedAt: Map<string, number>;
  stopHolding: Dispose;
}

interface CachedCredential {
  credential?: SiteCredential;
  refreshAt: number;
  retry?: { isAutomatic: boolean; at: number; error: unknown };
}

const cookieName = 'token';
const retryDelayMs = 30_000;
/** A site that was not requested for this long gets its next credential with its next request. */
const useLastsMs = 10 * 60_000;

/**
 * Signs browser sessions in to the product's own sites. A request to such a site waits until its credential stands in the
 * session's cookies.
 */
export class BrowserSessionAuthService {
  readonly #deps: Deps;
  readonly #entries = new Map<BrowserSession, Entry>();
  /** Runs all changes to the cookies of a session in their order. */
  readonly #queue = new KeyedMutex<Entry>();
  readonly #requests = new SingleFlight<string, SiteCredential>();
  readonly #exchanges = new Set<AbortController>();
  /** By the key of the context, then by the origin of the site. */
  readonly #credentials = new Map<string, Map<string, CachedCredential>>();
  readonly #timers = new Map<string, NodeJS.Timeout>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Signs the session in for as long as it has owners. Returns the function that removes this owner. */
  register(session: BrowserSession, owner: object): Dispose {
    if (this.#deps.bindings.length === 0) return () => {};
    const entry = this.#entries.get(session) ?? this.#open(session);
    entry.owners.add(owner);
    return () => {
      if (!entry.owners.delete(owner) || entry.owners.size > 0) return;
      entry.version += 1;
      entry.usedAt.clear();
      this.#wipe(entry).catch(this.#report);
    };
  }

  /** Returns whether guests open the URL with a credential. */
  covers(url: string): boolean {
    return this.#findBinding(url) !== undefined;
  }

  /** Drops every credential, for example because the user has signed out. */
  async invalidate(): Promise<void> {
    for (const exchange of this.#exchanges) exchange.abort();
    this.#exchanges.clear();
    this.#credentials.clear();
    for (const timer of this.#timers.values()) clearTimeout(timer);
    this.#timers.clear();
    const wipes = Array.from(this.#entries.values(), (entry) => {
      entry.version += 1;
      entry.installed.clear();
      entry.usedAt.clear();
      return this.#wipe(entry);
    });
    await Promise.all(wipes);
  }

  /** Removes expired credentials, and renews those of the sites that are in use. */
  async maintain(): Promise<void> {
    const now = this.#now();
    const entries = Array.from(this.#entries.values());
    const isExpired = ({ credential }: Installed): boolean => credential.expiresAt <= this.#now();
    await Promise.all(
      entries.flatMap((entry) =>
        Array.from(entry.installed)
          .filter(([, installed]) => isExpired(installed))
          .map(([origin]) =>
            this.#queue.run(entry, async () => {
              const installed = entry.installed.get(origin);
              if (installed && isExpired(installed)) await this.clear(entry, origin);
            }),
          ),
      ),
    );
    for (const cached of this.#credentials.values()) {
      for (const [origin, { credential, ...rest }] of cached) {
        if (!credential || credential.expiresAt > now) continue;
        if (rest.retry) cached.set(origin, rest);
        else cached.delete(origin);
      }
    }
    const contexts = new Map<string, { context: SiteAuthContext; isUsed: boolean }>();
    const renewals: Promise<void>[] = [];
    for (const entry of entries) {
      const context = this.#deps.context(entry.session);
      if (!context) continue;
      const used = Array.from(entry.usedAt)
        .filter(([, usedAt]) => now - usedAt < useLastsMs)
        .map(([origin]) => this.#install(entry, origin, context));
      renewals.push(...used);
      const isUsed = used.length > 0 || contexts.get(context.key)?.isUsed === true;
      contexts.set(context.key, { context, isUsed });
    }
    const results = await Promise.allSettled(renewals);
    for (const result of results) if (result.status === 'rejected') this.#report(result.reason);
    for (const { context, isUsed } of contexts.values()) this.schedule(context, !isUsed);
  }

  /** Sets the timer of the next maintenance for a context. */
  schedule({ key }: SiteAuthContext, isExpiryOnly = false): void {
    clearTimeout(this.#timers.get(key));
    this.#timers.delete(key);
    const now = this.#now();
    const times: number[] = [];
    for (const { credential, refreshAt, retry } of this.#credentials.get(key)?.values() ?? []) {
      if (credential && credential.expiresAt > now) times.push(credential.expiresAt);
      const nextAttempt = retry ? retry.isAutomatic && retry.at : refreshAt;
      // The next request renews the credential of a site that is not in use.
      if (!isExpiryOnly && nextAttempt && nextAttempt > now) times.push(nextAttempt);
    }
    for (const { installed } of this.#entries.values()) {
      for (const one of installed.values()) {
        if (one.key === key) times.push(one.credential.expiresAt);
      }
    }
    if (times.length === 0) return;
    const delay = Math.max(1, Math.min(longestTimerMs, Math.min(...times) - now));
    const timer = setTimeout(() => {
      this.#timers.delete(key);
      this.maintain().catch(this.#report);
    }, delay);
    this.#timers.set(key, timer.unref());
  }

  /** Removes the credentials of one site, or of all, from a session's cookies. */
  async clear({ session, installed }: Entry, origin?: string): Promise<void> {
    const bindings = this.#deps.bindings.filter(
      ({ webOrigin }) => origin === undefined || webOrigin === origin,
    );
    try {
      for (const cookie of await session.cookies()) {
        const host = cookie.domain.replace(/^\./, '');
        if (cookie.name !== cookieName || cookie.path !== '/') continue;
        if (!bindings.some((binding) => isManagedHost(binding, host))) continue;
        await session.setCookie({ ...cookie, value: '', expires: 1 });
      }
    } finally {
      // The browser removes an expired cookie by itself.
      if (origin === undefined) installed.clear();
      else installed.delete(origin);
    }
  }

  #open(session: BrowserSession): Entry {
    const hosts = this.#deps.bindings.flatMap(({ webOrigin, cookieDomain }) =>
      cookieDomain ? [cookieDomain, `*.${cookieDomain}`] : [new URL(webOrigin).hostname],
    );
    const entry: Entry = {
      session,
      owners: new Set(),
      version: 0,
      installed: new Map(),
      usedAt: new Map(),
      stopHolding: session.holdRequests({
        hosts: [...new Set(hosts)],
        prepare: (url) => this.#prepare(entry, url),
      }),
    };
    this.#entries.set(session, entry);
    // An earlier run may have left a credential.
    this.#queue.run(entry, () => this.clear(entry)).catch(this.#report);
    return entry;
  }

  /** Removes all credentials from a session once earlier changes are done, and forgets it if nobody uses it. */
  #wipe(entry: Entry): Promise<void> {
    return this.#queue.run(entry, async () => {
      try {
        await this.clear(entry);
      } finally {
        if (entry.owners.size === 0 && this.#entries.get(entry.session) === entry) {
          this.#entries.delete(entry.session);
          entry.stopHolding();
        }
      }
    });
  }

  async #prepare(entry: Entry, url: string): Promise<void> {
    const binding = this.#findBinding(url);
    if (!binding) return;
    const context = this.#deps.context(entry.session);
    if (!context) {
      // The site is shown signed out, and never with a credential that is about to be removed.
      await this.#queue.run(entry, () => {});
      return;
    }
    try {
      await this.#install(entry, binding.webOrigin, context);
      if (entry.owners.size > 0) entry.usedAt.set(binding.webOrigin, this.#now());
    } catch (error) {
      this.#report(error);
      throw error;
    }
  }

  async #install(entry: Entry, origin: string, context: SiteAuthContext): Promise<void> {
    const { version } = entry;
    const credential = await this.#getCredential(context, origin);
    const isInstalled = (): boolean => {
      const installed = entry.installed.get(origin);
      return installed?.key === context.key && installed.credential === credential;
    };
    if (isInstalled() && !this.#queue.isBusy(entry)) return;
    await this.#queue.run(entry, async () => {
      const isCurrent = this.#deps.context(entry.session)?.key === context.key;
      if (entry.version !== version || !isCurrent) throw new CodedError('SITE_CREDENTIAL_STALE');
      if (isInstalled()) return;
      await entry.session.setCookie(this.#toCookie(origin, credential));
      entry.installed.set(origin, { key: context.key, credential });
    });
    this.schedule(context);
  }

  async #getCredential(context: SiteAuthContext, origin: string): Promise<SiteCredential> {
    const ofContext = this.#credentials.get(context.key) ?? new Map<string, CachedCredential>();
    this.#credentials.set(context.key, ofContext);
    const { credential: former, refreshAt = 0, retry } = ofContext.get(origin) ?? {};
    const now = this.#now();
    const isFormerValid = (): boolean => former !== undefined && former.expiresAt > this.#now();
    if (isFormerValid() && (now < refreshAt || (retry && now < retry.at))) return former!;
    if (retry && now < retry.at) throw retry.error;
    try {
      return await this.#requests.run(JSON.stringify([context.key, origin]), () =>
        this.#exchange(ofContext, origin),
      );
    } catch (error) {
      // The credentials were dropped in the meantime.
      if (this.#credentials.get(context.key) !== ofContext) throw error;
      const isAutomatic = errorCode(error) !== 'SITE_CREDENTIAL_REFUSED';
      const failed = { isAutomatic, at: this.#now() + retryDelayMs, error };
      ofContext.set(origin, { credential: former, refreshAt, retry: failed });
      if (isFormerValid()) return former!;
      throw error;
    }
  }

  async #exchange(
    ofContext: Map<string, CachedCredential>,
    origin: string,
  ): Promise<SiteCredential> {
    const controller = new AbortController();
    const { signal } = controller;
    this.#exchanges.add(controller);
    try {
      const requestedAt = this.#now();
      const credential = await this.#deps.exchange(origin, signal);
      signal.throwIfAborted();
      // Renew it before it expires, so that no request has to wait.
      const refreshAt = requestedAt + (credential.expiresAt - requestedAt) * 0.8;
      ofContext.set(origin, { credential, refreshAt });
      return credential;
    } finally {
      this.#exchanges.delete(controller);
    }
  }

  #toCookie(origin: string, { value, expiresAt }: SiteCredential): GuestCookie {
    const { cookieDomain } = this.#deps.bindings.find(({ webOrigin }) => webOrigin === origin)!;
    return {
      name: cookieName,
      value,
      domain: cookieDomain ? `.${cookieDomain}` : new URL(origin).hostname,
      path: '/',
      secure: true,
      httpOnly: true,
      // Other sites in the same session cannot send it.
      sameSite: 'Lax',
      expires: Math.floor(expiresAt / 1000),
    };
  }

  #findBinding(url: string): SiteBinding | undefined {
    const { protocol, hostname } = URL.parse(url) ?? {};
    if (protocol !== 'https:' && protocol !== 'wss:') return undefined;
    return this.#deps.bindings.find((binding) => isManagedHost(binding, hostname!));
  }

  readonly #report = (error: unknown): void => this.#deps.failed?.(error);

  readonly #now = (): number => this.#deps.now?.() ?? Date.now();
}

function isManagedHost({ webOrigin, cookieDomain }: SiteBinding, host: string): boolean {
  if (cookieDomain) return host === cookieDomain || host.endsWith(`.${cookieDomain}`);
  return host === new URL(webOrigin).hostname;
}
