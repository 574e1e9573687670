import type { ResponseHeaders, SiteStorage } from '#platform/shell/api.ts';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { isSentTo } from '#platform/shell/browser/cookies.ts';
import { CodedError } from '#shared/errors.ts';

/**
 * Sign-on services set a session cookie twice: once to delete the ordinary cookie, and once as a partitioned one, which only
 * frames of one page would have. Such a pair is turned into one ordinary cookie, which serves every frame.
 */

export type CookieStorage = Pick<SiteStorage, 'cookies' | 'setCookie' | 'removeCookie'>;

export interface SessionCookie {
  scope: { name: string; domain: string; path: string };
  /** By lower-case name. The value of a flag is empty. */
  attrs: ReadonlyMap<string, string>;
  value: string;
}

export interface CookieConflict {
  name: string;
  domain: string;
  path: string;
}

/** Names a cookie that must be there once a site has been signed in to. */
export interface RecoveryRequirement {
  name: string;
}

const longestLifetimeSeconds = 400 * 24 * 60 * 60;
const tokenPattern = /^[\w!#$%&'*+.^`|~-]+$/;

/** Parses a "Set-Cookie" line for an https origin. Only cookies of exactly that host and of all paths count. */
export function parseSessionCookie(
  line: string,
  origin: string,
  onAmbiguousName?: (name: string) => void,
): SessionCookie | undefined {
  const { protocol, hostname: host } = new URL(origin);
  const [first = '', ...segments] = line.split(';');
  const [name, value] = splitAtEquals(first);
  if (protocol !== 'https:' || value === undefined || !tokenPattern.test(name)) return undefined;
  const attrs = new Map<string, string>();
  for (const segment of segments) {
    const [attribute, text = ''] = splitAtEquals(segment);
    const key = attribute.toLowerCase();
    if (attrs.has(key)) {
      onAmbiguousName?.(name);
      return undefined;
    }
    attrs.set(key, text);
  }
  const domain = attrs.get('domain')?.replace(/^\./, '').toLowerCase();
  if (attrs.get('path') !== '/' || (domain !== undefined && domain !== host)) return undefined;
  return {
    scope: { name, domain: domain === undefined ? host : `.${domain}`, path: '/' },
    attrs,
    value,
  };
}

export function cookieScopeKey({ name, domain, path }: SessionCookie['scope']): string {
  return JSON.stringify([name, domain, path]);
}

/** Returns the partitioned line of each wanted scope that the response also deletes as an ordinary cookie. */
export function findPairedCookies(
  headers: ResponseHeaders,
  origin: string,
  scopes: ReadonlySet<string>,
): { pairs: Map<string, SessionCookie>; ambiguousNames: Set<string> } {
  const ambiguousNames = new Set<string>();
  const groups = new Map<string, SessionCookie[]>();
  for (const line of setCookieLines(headers)) {
    const cookie = parseSessionCookie(line, origin, (name) => ambiguousNames.add(name));
    if (!cookie) continue;
    const key = cookieScopeKey(cookie.scope);
    groups.set(key, [...(groups.get(key) ?? []), cookie]);
  }
  const pairs = new Map<string, SessionCookie>();
  for (const [key, group] of groups) {
    const partitioned = group.filter(({ attrs }) => attrs.has('partitioned'));
    const others = group.filter(({ attrs }) => !attrs.has('partitioned'));
    const [cookie] = partitioned;
    const isPair =
      scopes.has(key) &&
      !ambiguousNames.has(group[0]!.scope.name) &&
      partitioned.length === 1 &&
      isPartitionedSessionCookie(cookie!) &&
      others.length > 0 &&
      others.every(isDeletion);
    if (isPair) pairs.set(key, cookie!);
  }
  return { pairs, ambiguousNames };
}

/** Turns the partitioned cookies of the wanted scopes into ordinary ones. */
export function normalizePartitionedSessionCookieHeaders(
  headers: ResponseHeaders,
  origin: string,
  scopes: ReadonlySet<string>,
): ResponseHeaders {
  const { pairs, ambiguousNames } = findPairedCookies(headers, origin, scopes);
  let hasChanged = false;
  const changed = Object.entries(headers).map(([header, lines]) => {
    if (header.toLowerCase() !== 'set-cookie') return [header, lines];
    const kept = lines.flatMap((line) => {
      const cookie = parseSessionCookie(line, origin);
      const key = cookie && cookieScopeKey(cookie.scope);
      if (!cookie || !scopes.has(key!) || ambiguousNames.has(cookie.scope.name)) return [line];
      if (!cookie.attrs.has('partitioned')) return pairs.has(key!) ? [] : [line];
      if (!isPartitionedSessionCookie(cookie)) return [line];
      const segments = line
        .split(';')
        .filter((part) => part.trim().toLowerCase() !== 'partitioned');
      return [segments.join(';')];
    });
    hasChanged ||= kept.length !== lines.length || kept.some((line, at) => line !== lines[at]);
    return [header, kept];
  });
  return hasChanged ? (Object.fromEntries(changed) as ResponseHeaders) : headers;
}

/** Returns the scopes of the partitioned session cookies that a response sets. */
export function listPartitionedScopes(headers: ResponseHeaders, origin: string): Set<string> {
  const cookies = setCookieLines(headers).flatMap((line) => parseSessionCookie(line, origin) ?? []);
  return new Set(
    cookies.filter(isPartitionedSessionCookie).map(({ scope }) => cookieScopeKey(scope)),
  );
}

/** Returns the ordinary cookies that stand for the pairs of a response. */
export function readPairedSessionCookieWrites(
  headers: ResponseHeaders,
  origin: string,
): GuestCookie[] {
  const { pairs } = findPairedCookies(headers, origin, listPartitionedScopes(headers, origin));
  return Array.from(pairs.values(), ({ scope, attrs, value }) => {
    const expires = readExpiry(attrs);
    return {
      ...scope,
      value,
      secure: true,
      httpOnly: true,
      sameSite: 'None' as const,
      ...(expires !== undefined && { expires }),
    };
  });
}

/**
 * Stores the ordinary cookies that stand for the pairs of a response, unless another writer has set them since. Throws if
 * one vanishes meanwhile.
 */
export async function repairPairedResponseCookies(
  storage: CookieStorage,
  headers: ResponseHeaders,
  origin: string,
  signal: AbortSignal,
): Promise<void> {
  for (const write of readPairedSessionCookieWrites(headers, origin)) {
    const isStored = async (): Promise<boolean> => {
      assertNotAborted(signal);
      const cookies = await storage.cookies(`${origin}/`);
      assertNotAborted(signal);
      return cookies.some(
        ({ name, domain, path, value }) =>
          name === write.name && domain === write.domain && path === write.path && value !== '',
      );
    };
    // The browser does not report changes, so a second look has to find them.
    const wasStored = await isStored();
    const isStoredNow = await isStored();
    if (wasStored && !isStoredNow) throw new CodedError('SSO_COOKIE_REPAIR_CONCURRENT_CHANGE');
    if (!isStoredNow) await storage.setCookie(write);
  }
}

/** Returns the secure cookies of a host that exist more than once, so that the site might read the wrong one. */
export function findWorkbenchCookieConflicts(
  cookies: readonly GuestCookie[],
  host: string,
): CookieConflict[] {
  const ofHost = cookies.filter(
    ({ domain, path }) => domain && path && domain.replace(/^\./, '').toLowerCase() === host,
  );
  const groups = new Map<string, GuestCookie[]>();
  for (const cookie of ofHost) {
    const key = cookieScopeKey(cookie);
    groups.set(key, [...(groups.get(key) ?? []), cookie]);
  }
  return Array.from(groups.values())
    .filter((group) => group.length > 1 && group.every((it) => it.httpOnly && it.secure))
    .map(([first]) => ({ name: first!.name, domain: first!.domain, path: first!.path }));
}

/** Removes the duplicates that a request for the origin would send. Returns what it has removed. */
export async function clearWorkbenchCookieConflicts(
  storage: CookieStorage,
  targetUrl: string,
  signal: AbortSignal,
  onClear?: (conflict: CookieConflict) => void,
  onSkip?: (conflict: CookieConflict) => void,
): Promise<CookieConflict[]> {
  assertNotAborted(signal);
  const { protocol, hostname, origin } = new URL(targetUrl);
  if (protocol !== 'https:') throw new CodedError('SSO_COOKIE_INVALID_PROTOCOL');
  const conflicts = findWorkbenchCookieConflicts(await storage.cookies(), hostname);
  for (const conflict of conflicts.filter((it) => !isRepairable(it))) onSkip?.(conflict);
  const cleared = conflicts.filter(isRepairable);
  for (const conflict of cleared) {
    assertNotAborted(signal);
    onClear?.(conflict);
    await storage.removeCookie(`${origin}/`, conflict.name);
    assertNotAborted(signal);
  }
  return cleared;
}

/** Throws unless the cookies of the target are complete and unambiguous. */
export async function verifyWorkbenchCookieRecovery(
  storage: CookieStorage,
  targetUrl: string,
  requirements: Iterable<RecoveryRequirement>,
  signal: AbortSignal,
): Promise<void> {
  assertNotAborted(signal);
  const cookies = await storage.cookies();
  assertNotAborted(signal);
  if (hasRepairableConflict(cookies, new URL(targetUrl).hostname)) {
    throw new CodedError('SSO_COOKIE_CONFLICT_REMAINING');
  }
  if (!meetsRequirements(cookies, targetUrl, requirements)) {
    throw new CodedError('SSO_COOKIE_RECOVERY_INCOMPLETE');
  }
}

export function hasRepairableConflict(cookies: readonly GuestCookie[], host: string): boolean {
  return findWorkbenchCookieConflicts(cookies, host).some(isRepairable);
}

export function meetsRequirements(
  cookies: readonly GuestCookie[],
  targetUrl: string,
  requirements: Iterable<RecoveryRequirement>,
): boolean {
  const sent = cookies.filter((cookie) => isSentTo(cookie, new URL(targetUrl)));
  return Array.from(requirements).every(({ name }) => sent.some((cookie) => cookie.name === name));
}

/** Knows which cookies of a storage are turned into ordinary ones, by the origin that sets them. */
export class WorkbenchCookiePartitionPolicy {
  readonly #scopes = new WeakMap<object, Map<string, Set<string>>>();

  remember(owner: object, origin: string, scopes: Iterable<string>): void {
    const added = Array.from(scopes);
    if (added.length === 0) return;
    const ofOwner = this.#scopes.get(owner) ?? new Map<string, Set<string>>();
    this.#scopes.set(owner, ofOwner);
    ofOwner.set(origin, new Set([...(ofOwner.get(origin) ?? []), ...added]));
  }

  normalize(owner: object, url: string, headers: ResponseHeaders): ResponseHeaders {
    const origin = URL.parse(url)?.origin;
    const remembered = origin === undefined ? undefined : this.#scopes.get(owner)?.get(origin);
    if (origin === undefined || !remembered) return headers;
    const found = Array.from(listPartitionedScopes(headers, origin));
    const wanted = new Set(found.filter((key) => remembered.has(key)));
    return normalizePartitionedSessionCookieHeaders(headers, origin, wanted);
  }
}

/** A removal by the origin's address reaches only the cookies of all paths. */
function isRepairable({ path }: CookieConflict): boolean {
  return path === '/';
}

function isPartitionedSessionCookie(cookie: SessionCookie): boolean {
  const isMarked = ['partitioned', 'secure', 'httponly'].every((name) => cookie.attrs.has(name));
  return isMarked && !isDeletion(cookie);
}

function isDeletion({ attrs, value }: SessionCookie): boolean {
  if (value === '') return true;
  const expires = readExpiry(attrs);
  return expires !== undefined && expires * 1000 <= Date.now();
}

/** Returns the seconds since the epoch at which the cookie expires, or undefined if it ends with the browser. */
function readExpiry(attrs: ReadonlyMap<string, string>): number | undefined {
  const maxAge = attrs.get('max-age') ?? '';
  if (/^-?\d+$/.test(maxAge)) {
    return Math.floor(Date.now() / 1000) + Math.min(Number(maxAge), longestLifetimeSeconds);
  }
  const expires = Date.parse(attrs.get('expires') ?? '');
  return Number.isNaN(expires) ? undefined : Math.floor(expires / 1000);
}

function setCookieLines(headers: ResponseHeaders): string[] {
  return Object.entries(headers).flatMap(([name, lines]) =>
    name.toLowerCase() === 'set-cookie' ? lines : [],
  );
}

function splitAtEquals(text: string): [string, string | undefined] {
  const at = text.indexOf('=');
  return at < 0 ? [text.trim(), undefined] : [text.slice(0, at).trim(), text.slice(at + 1).trim()];
}

function assertNotAborted(signal: AbortSignal): void {
  if (signal.aborted) throw new CodedError('SSO_REQUEST_ABORTED', { cause: signal.reason });
}
