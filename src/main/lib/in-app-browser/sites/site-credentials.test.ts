import { expect, it, onTestFinished, vi } from 'vitest';
import type { GuestCookie } from '#platform/shell/guests/api.ts';
import { TestGuests } from '#platform/shell/guests/test/guest-browser-test.ts';
import { CodedError } from '#shared/errors.ts';
import { eventually } from '#test/eventually.ts';
import { startWebsites } from '#test/http-servers.ts';
import { captureLocalIdentityScope } from '#main/auth/identity/scope.ts';
import { webSignOn } from '#main/lib/remote-config/client-config/adapters/web-sign-on.ts';
import { signInTestAccount } from '#test/account.ts';
import { BrowserSessionAuthService, type SiteCredential } from './browser-session-auth.ts';
import { SiteCredentials } from './site-credentials.ts';

const corp = { webOrigin: 'https://office.corp.test', cookieDomain: 'corp.test' };

it('signs real guests in to the site and its subdomains, and to no other site', async () => {
  const hosts = ['office.corp.test', 'mail.corp.test', 'other.test', 'corp.test.other.test'];
  const cookies = new Map<string, string>();
  const guests = new TestGuests();
  onTestFinished(() => guests.stop());
  guests.sites = await startWebsites(hosts, ({ headers, url }, response) => {
    cookies.set(`${headers.host}${url}`, headers.cookie ?? '');
    response.setHeader('content-type', 'text/html').end('<title>Office</title>');
  });
  let issued = 0;
  let fails = false;
  const auth = new BrowserSessionAuthService({
    bindings: [corp],
    context: () => ({ key: 'ann' }),
    async exchange() {
      if (fails) throw new CodedError('SITE_CREDENTIAL_UNAVAILABLE');
      issued += 1;
      return { value: `secret-${issued}`, expiresAt: Date.now() + 600_000 };
    },
  });
  const session = await guests.guests.session('persist:test');
  // What an earlier run and the sites themselves have left.
  const left = { name: 'token', value: 'old', path: '/', secure: true };
  await session.setCookie({ ...left, domain: 'office.corp.test' });
  await session.setCookie({ ...left, domain: '.corp.test', path: '/own' });
  await session.setCookie({ ...left, domain: 'other.test' });
  const leaveFirst = auth.register(session, {});
  const leaveSecond = auth.register(session, {});
  const guest = await guests.open('site', 'about:blank');
  for (const host of hosts) {
    await guest.load(`https://${host}/`);
    await guest.evaluate(`fetch('/data').then((answer) => answer.text())`);
  }
  const sent = (host: string) => ['/', '/data'].map((place) => cookies.get(host + place));
  expect(hosts.map(sent)).toEqual([
    ['token=secret-1', 'token=secret-1'],
    ['token=secret-1', 'token=secret-1'],
    ['token=old', 'token=old'],
    ['', ''],
  ]);
  await guest.load('https://office.corp.test/');
  expect(await guest.evaluate('document.cookie')).toBe('');

  const listTokens = async () =>
    (await session.cookies())
      .filter(({ name }) => name === 'token')
      .map((cookie) => cookie.domain + cookie.path)
      .toSorted();
  leaveFirst();
  expect(await listTokens()).toEqual(['.corp.test/', '.corp.test/own', 'other.test/']);
  // The browser may request the site's icon at any time, which would sign the session in again.
  fails = true;
  await auth.invalidate();
  expect(await listTokens()).toEqual(['.corp.test/own', 'other.test/']);
  await expect(guest.load('https://office.corp.test/late')).rejects.toMatchObject({
    code: 'GUEST_LOAD_FAILED',
  });
  expect(cookies.has('office.corp.test/late')).toBe(false);
  leaveSecond();
  // Once nobody signs the session in, its requests are not held either.
  await eventually(async () => {
    await guest.load('https://office.corp.test/late').catch(() => {});
    return cookies.get('office.corp.test/late');
  }).toBe('');
}, 60_000);

it('opens a configured site as the user who owns the session', async () => {
  const webOrigin = 'https://sign-on.nuvikwork.test';
  const { backend, api, signInAs } = await signInTestAccount('local');
  const guests = new TestGuests();
  onTestFinished(() => guests.stop());
  const { hosts, sites } = backend.addressMap;
  guests.sites = { findPort: (host) => hosts[host], keyDigest: sites!.keyDigest };
  const credentials = new SiteCredentials({ createSession: () => api });
  onTestFinished(() => {
    credentials.dispose();
    webSignOn.reset();
  });
  const session = await guests.guests.session('persist:test');
  void credentials.use(session, captureLocalIdentityScope().identityKey);
  const guest = await guests.open('site', 'about:blank');
  const expectTitle = async (title: string) => {
    await guest.load(`${webOrigin}/`);
    await eventually(() => guest.evaluate('document.title')).toBe(title);
  };
  await expectTitle('You are not signed in');
  const configuration = { allowed_origins: [], sites: [{ web_origin: webOrigin }] };
  const context = { payloadKind: 'module-config', edition: 'saas', generation: 1 } as never;
  const prepared = webSignOn.prepare({ 'web-sign-on': configuration }, context);
  if (prepared.ok) webSignOn.apply(prepared.value, context);
  expect(credentials.covers(`${webOrigin}/page`)).toBe(true);
  await expectTitle('Signed in as Alex');

  // The session still belongs to the former user.
  await signInAs('local-harbour');
  credentials.invalidate();
  await expectTitle('You are not signed in');
}, 60_000);

/** A session that only keeps cookies. */
class FakeSession {
  readonly jar = new Map<string, GuestCookie>();
  request: (url: string) => Promise<void> = async () => {};
  isHeld = false;
  cookies = async () => [...this.jar.values()];
  setCookie = async (cookie: GuestCookie) => {
    const key = `${cookie.name} ${cookie.domain}`;
    if (cookie.expires && cookie.expires * 1000 <= Date.now()) this.jar.delete(key);
    else this.jar.set(key, cookie);
  };
  holdRequests = ({ prepare }: { prepare: (url: string) => Promise<void> }) => {
    this.isHeld = true;
    this.request = prepare;
    return () => void (this.isHeld = false);
  };
  get tokens() {
    return [...this.jar.values()].map(({ value }) => value);
  }
}

const minute = 60_000;

function createAuth(exchange?: () => Promise<SiteCredential>) {
  vi.useFakeTimers({ now: 1_000_000_000 });
  onTestFinished(() => void vi.useRealTimers());
  let issued = 0;
  const failures: unknown[] = [];
  const state = { context: { key: 'ann' } as { key: string } | undefined };
  const auth = new BrowserSessionAuthService({
    bindings: [corp, { webOrigin: 'https://wiki.test' }],
    context: () => state.context,
    exchange:
      exchange ??
      (async () => ({ value: `secret-${(issued += 1)}`, expiresAt: Date.now() + 5 * minute })),
    failed: (error) => failures.push(error),
  });
  const session = new FakeSession();
  return { auth, session, state, failures, leave: auth.register(session, {}) };
}

it('renews the credential of a site in use, and removes that of an idle one when it expires', async () => {
  const { session } = createAuth();
  await session.request('https://office.corp.test/');
  expect(session.tokens).toEqual(['secret-1']);
  await vi.advanceTimersByTimeAsync(4 * minute + 1000);
  expect(session.tokens).toEqual(['secret-2']);
  // Ten minutes after its last request the site is idle.
  await vi.advanceTimersByTimeAsync(20 * minute);
  expect(session.tokens).toEqual([]);
  expect(vi.getTimerCount()).toBe(0);
  await session.request('https://office.corp.test/');
  expect(session.tokens).toHaveLength(1);
});

it('keeps the sites apart and asks once for concurrent requests', async () => {
  const asked: string[] = [];
  const { session } = createAuth(async () => {
    asked.push('');
    await Promise.resolve();
    return { value: `secret-${asked.length}`, expiresAt: Date.now() + minute };
  });
  await Promise.all([
    session.request('https://office.corp.test/'),
    session.request('https://mail.corp.test/'),
  ]);
  await session.request('https://wiki.test/');
  expect(session.jar.get('token .corp.test')?.value).toBe('secret-1');
  expect(session.jar.get('token wiki.test')?.value).toBe('secret-2');
});

it('leaves no credential behind that arrives after the last owner has gone or the user has signed out', async () => {
  let finish = (_credential: SiteCredential): void => {};
  const { auth, session, state, leave } = createAuth(
    () => new Promise((resolve) => (finish = resolve)),
  );
  const first = session.request('https://wiki.test/');
  void auth.invalidate();
  finish({ value: 'late', expiresAt: Date.now() + minute });
  await expect(first).rejects.toThrow('aborted');

  state.context = { key: 'ben' };
  const second = session.request('https://wiki.test/');
  leave();
  finish({ value: 'late', expiresAt: Date.now() + minute });
  await expect(second).rejects.toMatchObject({ code: 'SITE_CREDENTIAL_STALE' });
  await vi.advanceTimersByTimeAsync(1);
  expect([session.tokens, session.isHeld]).toEqual([[], false]);
});

it('shows the site signed out if nobody is signed in, and asks a failing service only now and then', async () => {
  let asked = 0;
  const { session, state, failures } = createAuth(async () => {
    asked += 1;
    throw new CodedError('SITE_CREDENTIAL_REFUSED');
  });
  state.context = undefined;
  await session.request('https://wiki.test/');
  expect([asked, session.tokens]).toEqual([0, []]);
  state.context = { key: 'ann' };
  const expectRefusal = () =>
    expect(session.request('https://wiki.test/')).rejects.toThrow('SITE_CREDENTIAL_REFUSED');
  await expectRefusal();
  await expectRefusal();
  expect([asked, failures.length]).toEqual([1, 2]);
  await vi.advanceTimersByTimeAsync(minute);
  expect(asked).toBe(1);
  await expectRefusal();
  expect(asked).toBe(2);
});
