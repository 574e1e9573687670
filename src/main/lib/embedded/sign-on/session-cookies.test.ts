import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { expect, it } from 'vitest';
import {
  clearWorkbenchCookieConflicts,
  findWorkbenchCookieConflicts,
  listPartitionedScopes,
  normalizePartitionedSessionCookieHeaders,
  parseSessionCookie,
  readPairedSessionCookieWrites,
  repairPairedResponseCookies,
  verifyWorkbenchCookieRecovery,
  WorkbenchCookiePartitionPolicy,
} from './session-cookies.ts';

const origin = 'https://office.test';
const common = 'Path=/; Secure; HttpOnly; SameSite=None';
const deletion = `sid=; Max-Age=0; ${common}`;
const partitioned = `sid=a=b; ${common}; Partitioned`;
const { signal } = new AbortController();

it.each([
  ['sid=1; Path=/', { name: 'sid', domain: 'office.test', path: '/' }],
  ['sid=1; path=/; DOMAIN=.Office.test', { name: 'sid', domain: '.office.test', path: '/' }],
  ['sid=1; Path=/app', undefined],
  ['sid=1', undefined],
  ['sid=1; Path=/; Domain=test', undefined],
  ['s id=1; Path=/', undefined],
  ['sid; Path=/', undefined],
  ['sid=1; Path=/; PATH=/', undefined],
])('takes %j only if it serves exactly the whole host', (line, scope) => {
  expect(parseSessionCookie(line, origin)?.scope).toEqual(scope);
});

it.each([
  ['a pair in any order', [partitioned, deletion], ['a=b']],
  ['two partitioned lines', [deletion, partitioned, partitioned], []],
  ['no deletion', [partitioned], []],
  ['another ordinary cookie', [partitioned, deletion, `sid=1; ${common}`], []],
  ['an ambiguous line of that name', [partitioned, deletion, `sid=1; Path=/; Path=/`], []],
  ['a cookie that scripts can read', [deletion, 'sid=1; Path=/; Secure; Partitioned'], []],
])('reads pairs from %s', (_case, lines, values) => {
  const writes = readPairedSessionCookieWrites({ 'Set-Cookie': lines }, origin);
  expect(writes.map(({ value }) => value)).toEqual(values);
  const ordinary = { secure: true, httpOnly: true, sameSite: 'None', domain: 'office.test' };
  for (const write of writes) expect(write).toMatchObject(ordinary);
});

it.each([
  ['Max-Age=34560001', 34_560_000],
  ['Max-Age=60', 60],
  ['Max-Age=1.5; Expires=Fri, 01 Jan 2100 00:00:00 GMT', 4_102_444_800 - Date.now() / 1000],
  ['Max-Age=never', 0],
])('keeps a cookie with %j as long as the site wants', (attributes, lifetime) => {
  const lines = [deletion, `${partitioned}; ${attributes}`];
  const [write] = readPairedSessionCookieWrites({ 'set-cookie': lines }, origin);
  // A cookie without an end lasts as long as the browser.
  const now = Date.now() / 1000;
  expect((write!.expires ?? now) - now).toBeCloseTo(lifetime, -1);
});

it('turns only remembered cookies of a response into ordinary ones', () => {
  const other = `other=1; ${common}; Partitioned`;
  const headers = { 'set-cookie': [deletion, partitioned, other], date: ['today'] };
  const policy = new WorkbenchCookiePartitionPolicy();
  const owner = {};
  policy.remember(owner, origin, []);
  expect(policy.normalize(owner, `${origin}/page`, headers)).toBe(headers);
  policy.remember(owner, origin, listPartitionedScopes({ 'set-cookie': [partitioned] }, origin));
  expect(policy.normalize(owner, `${origin}/page`, headers)).toEqual({
    'set-cookie': [`sid=a=b; ${common}`, other],
    date: ['today'],
  });
  for (const [asking, url] of [
    [{}, `${origin}/`],
    [owner, 'https://else.test/'],
    [owner, 'no'],
  ]) {
    expect(policy.normalize(asking as object, url as string, headers)).toBe(headers);
  }
  expect(normalizePartitionedSessionCookieHeaders(headers, origin, new Set())).toBe(headers);
});

function createStorage(cookies: GuestCookie[]) {
  return {
    jar: cookies,
    cookies: async () => [...cookies],
    setCookie: async (cookie: GuestCookie) => void cookies.push(cookie),
    async removeCookie(_url: string, name: string) {
      cookies.splice(0, cookies.length, ...cookies.filter((it) => it.name !== name));
    },
  };
}

const cookie = (name: string, details: Partial<GuestCookie> = {}): GuestCookie => ({
  name,
  value: '1',
  domain: 'office.test',
  path: '/',
  secure: true,
  httpOnly: true,
  ...details,
});

it('repairs a missing cookie, and leaves one that another writer has set or removed', async () => {
  const headers = { 'set-cookie': [deletion, partitioned] };
  const storage = createStorage([]);
  await repairPairedResponseCookies(storage, headers, origin, signal);
  await repairPairedResponseCookies(storage, headers, origin, signal);
  expect(storage.jar.map(({ value }) => value)).toEqual(['a=b']);

  const reads = [[cookie('sid')], []];
  const racing = { ...storage, cookies: async () => reads.shift() ?? [] };
  await expect(repairPairedResponseCookies(racing, headers, origin, signal)).rejects.toThrow(
    'SSO_COOKIE_REPAIR_CONCURRENT_CHANGE',
  );
  const aborted = repairPairedResponseCookies(storage, headers, origin, AbortSignal.abort());
  await expect(aborted).rejects.toThrow('SSO_REQUEST_ABORTED');
});

it('clears duplicates of the host and demands the cookies that a recovery needs', async () => {
  const twice = (...cookies: GuestCookie[]): GuestCookie[] => [...cookies, ...cookies];
  const storage = createStorage([
    ...twice(
      cookie('sid'),
      cookie('deep', { path: '/app' }),
      cookie('far', { domain: 'else.test' }),
    ),
    cookie('open'),
    cookie('open', { httpOnly: false }),
  ]);
  const target = `${origin}/start`;
  const names = (found: { name: string }[]) => found.map(({ name }) => name);
  expect(names(findWorkbenchCookieConflicts(storage.jar, 'office.test'))).toEqual(['sid', 'deep']);
  const verify = () => verifyWorkbenchCookieRecovery(storage, target, [{ name: 'sid' }], signal);
  await expect(verify()).rejects.toThrow('SSO_COOKIE_CONFLICT_REMAINING');
  const skipped: { name: string }[] = [];
  const skip = (conflict: { name: string }) => void skipped.push(conflict);
  const cleared = await clearWorkbenchCookieConflicts(storage, target, signal, undefined, skip);
  expect([names(cleared), names(skipped)]).toEqual([['sid'], ['deep']]);
  await expect(verify()).rejects.toThrow('SSO_COOKIE_RECOVERY_INCOMPLETE');
  await storage.setCookie(cookie('sid'));
  await verify();
  const insecure = clearWorkbenchCookieConflicts(storage, 'http://office.test/', signal);
  await expect(insecure).rejects.toThrow('SSO_COOKIE_INVALID_PROTOCOL');
});
