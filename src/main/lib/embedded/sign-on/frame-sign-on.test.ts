import type { IncomingMessage, ServerResponse } from 'node:http';
import { setImmediate } from 'node:timers/promises';
import type { Page, SiteStorage } from '#platform/shell/api.ts';
import type { GuestRequestHold } from '#platform/shell/guests/api.ts';
import { createTestShell } from '#platform/shell/test-shell.ts';
import { MCP_APP_PATH } from '#shared/embedded-apps/mcp-app-frames.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { startWebsites } from '#test/http-servers.ts';
import { expect, it, onTestFinished } from 'vitest';
import { FrameSignOn } from './frame-sign-on.ts';

const hosts = ['office.corp.test', 'login.idp.test'];
const [office, login] = hosts.map((host) => `https://${host}`) as [string, string];
const common = 'Path=/; Secure; HttpOnly; SameSite=None';

/** An office site whose sessions begin at a sign-on service. That one knows the user by a credential, and remembers it. */
class OfficeSite {
  readonly visits: string[] = [];
  session = 0;

  readonly answer = ({ url = '', headers }: IncomingMessage, response: ServerResponse): void => {
    const cookies = headers.cookie ?? '';
    this.visits.push(url);
    const redirect = (location: string): void => void response.writeHead(302, { location }).end();
    if (url === '/start') redirect(`${login}/login`);
    else if (url === '/login') {
      const isKnown = /token=ann|remembered=ann/.test(cookies);
      if (isKnown) response.setHeader('set-cookie', `remembered=ann; ${common}`);
      redirect(isKnown ? `${office}/done` : '/form');
    } else if (url === '/done') {
      this.session += 1;
      response.setHeader('set-cookie', [
        `sid=; Max-Age=0; ${common}`,
        `sid=${this.session}; ${common}; Partitioned`,
      ]);
      response.end();
    } else {
      const isSignedIn = cookies === `sid=${this.session}`;
      response.writeHead(isSignedIn ? 200 : 401, {
        'content-type': 'text/html',
        'x-frame-options': 'DENY',
        'content-security-policy': "default-src 'self'; frame-ancestors 'none'",
      });
      response.end(`<title>${isSignedIn ? `Session ${this.session}` : 'Refused'}</title>`);
    }
  };
}

async function start() {
  const site = new OfficeSite();
  const { port, keyDigest } = await startWebsites(hosts, site.answer);
  const test = createTestShell(
    'headless',
    { 'index.html': '<iframe></iframe>' },
    {
      readAddressMap: () => ({
        hosts: Object.fromEntries(hosts.map((host) => [host, port])),
        certificateAuthority: '',
        clientIdentity: '',
        sites: { hosts, keyDigest },
      }),
    },
  );
  onTestFinished(() => test.stop());
  const { shell } = test;
  const view = `<script>
    window.states = [];
    addEventListener('message', ({ data }) => states.push(data.data.params.args.state));
  </script><iframe src="${office}/page"></iframe>`;
  shell.schemes.register('view', async () => {
    return new Response(view, { headers: { 'content-type': 'text/html' } });
  });
  await shell.app.start();
  const { page } = await shell.windows.open({ role: 'main', address: '/index.html' });
  await eventually(() => page.isLoading).toBe(false);

  const state = { identity: 'ann', allowed: [office] };
  const signOn = new FrameSignOn({
    getStorage: () => shell.session.sites,
    listAllowedOrigins: () => state.allowed,
    useCredentials(storage) {
      const prepare: GuestRequestHold['prepare'] = () =>
        storage.setCookie({
          name: 'token',
          value: state.identity,
          domain: 'login.idp.test',
          path: '/',
          secure: true,
        });
      return storage.holdRequests({ hosts: ['login.idp.test'], prepare });
    },
    getIdentityFingerprint: () => state.identity,
    track: () => {},
    log: silentLogger,
  });
  /** The view of an application is known by its frame. */
  const open = async (routeId: string, isDeclared = false) => {
    const closed = new AbortController();
    const policy = {
      policyId: 'office',
      origins: new Set([office]),
      sessions: [`${office}/start`],
      reuseMs: 60_000,
    };
    const { signal } = closed;
    const address = `view://a${isDeclared ? '/app' : MCP_APP_PATH}?server=desk&route=${routeId}`;
    const declaredSource = {
      isCurrent: () => !signal.aborted,
      isFrame: ({ url }: { url: string }) => url === address,
    };
    const view = { page, routeId, serverName: 'desk', sessionId: 'one', policy, signal };
    await signOn.open({ ...view, ...(isDeclared && { declaredSource }) });
    const show = `document.querySelector('iframe').src = shell.toPageAddress('${address}')`;
    await page.evaluate(show);
    return closed;
  };
  const readFrame = async (at: number, script: string): Promise<unknown> => {
    const frame = page.embeddedFrames()[at];
    return frame?.evaluate(script).catch(() => undefined);
  };
  return { site, state, signOn, page, open, readFrame, sites: shell.session.sites! };
}

it('shows a site signed in inside a view, and signs in again once the site refuses', async () => {
  const { site, state, signOn, open, readFrame, sites, page } = await start();
  const first = await open('1');
  await eventually(() => readFrame(1, 'document.title')).toBe('Session 1');
  // The next view uses the same session.
  first.abort();
  await open('2', true);
  await eventually(() => readFrame(0, 'location.search')).toContain('route=2');
  await eventually(() => readFrame(1, 'document.title')).toBe('Session 1');

  // The site has ended the session.
  site.session = 7;
  await readFrame(1, 'location.reload()');
  await eventually(() => readFrame(1, 'document.title')).toBe('Session 8');
  expect(await readFrame(0, 'states')).toEqual(['recovering', 'recovered']);
  expect(site.visits.filter((url) => url === '/start')).toHaveLength(2);

  // The organisation does not allow the site any more.
  state.allowed = [];
  await signOn.synchronizePolicy();
  expect(await sites.cookies(office)).toEqual([]);
  await readFrame(1, 'location.reload()');
  await eventually(() => page.embeddedFrames().at(-1)?.url).toContain('chrome-error');
}, 60_000);

it('leaves no session to the next identity, and none to sites that nobody allows', async () => {
  const { site, state, signOn, open, readFrame, sites, page } = await start();
  await open('1');
  await eventually(() => readFrame(1, 'document.title')).toBe('Session 1');
  await readFrame(1, `localStorage.setItem('user', 'ann')`);
  state.identity = 'ben';
  signOn.synchronizeIdentity();
  await eventually(() => readFrame(0, 'states')).toEqual(['failed']);
  await eventually(async () => (await sites.cookies(office)).length).toBe(0);

  // The sign-on service does not know this user.
  await open('2');
  await eventually(() => readFrame(0, 'location.search')).toContain('route=2');
  await eventually(() => readFrame(1, 'document.title')).toBe('Refused');
  expect(await readFrame(1, `localStorage.getItem('user')`)).toBeNull();
  const { length } = site.visits;
  state.allowed = [];
  const closed = await open('3');
  await eventually(() => readFrame(0, 'location.search')).toContain('route=3');
  // Without a session, the site's own rules hold: it is not shown in a frame.
  await eventually(() => page.embeddedFrames().at(-1)?.url).toContain('chrome-error');
  expect(site.visits.slice(length)).not.toContain('/start');
  closed.abort();
}, 60_000);

it('removes the sessions of the former identity only when nothing can begin another one', async () => {
  const steps: string[] = [];
  const storage: SiteStorage = {
    cookies: async () => [],
    setCookie: async () => {},
    removeCookie: async () => {},
    shareWithFrames: async () => {},
    clear: async () => {},
    clearCookies: async () => void steps.push('cleared'),
    async visit(_url, signal) {
      steps.push('visiting');
      await new Promise((resolve) => signal.addEventListener('abort', resolve));
      await setImmediate();
      steps.push('visited');
      throw signal.reason;
    },
  };
  let identity = 'ann';
  const signOn = new FrameSignOn({
    getStorage: () => storage,
    listAllowedOrigins: () => [office],
    useCredentials: () => () => {},
    getIdentityFingerprint: () => identity,
    track: () => {},
    log: silentLogger,
  });
  const never = () => () => {};
  const page = { id: 1, onFrameResponse: never, onUnloaded: never, embeddedFrames: () => [] };
  const policy = { policyId: 'office', origins: new Set([office]), sessions: [`${office}/start`] };
  const { signal } = new AbortController();
  const view = { routeId: '1', serverName: 'desk', sessionId: 'one', policy, signal };
  const opening = signOn.open({ ...view, page: page as unknown as Page });
  await eventually(() => steps).toEqual(['cleared', 'visiting']);
  identity = 'ben';
  signOn.synchronizeIdentity();
  await opening;
  await eventually(() => steps.length).toBe(4);
  expect(steps.slice(2)).toEqual(['visited', 'cleared']);
});
