import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import type { FrameResponse, SiteStorage } from '../api.ts';
import { createTestShell } from '../test-shell.ts';
import { eventually } from '#test/eventually.ts';
import { startWebsites } from '#test/http-servers.ts';

const hosts = ['office.corp.test', 'login.idp.test'];
const secure = 'Path=/; Secure; HttpOnly; SameSite=None';

async function start() {
  const cookies: Record<string, string | undefined> = {};
  const { port, keyDigest } = await startWebsites(hosts, ({ headers, url = '' }, response) => {
    cookies[`${headers.host}${url}`] = headers.cookie;
    if (url === '/start') {
      response.writeHead(302, {
        location: 'https://login.idp.test/login',
        'set-cookie': `first=1; ${secure}`,
      });
    } else if (url === '/login') {
      response.writeHead(302, { location: 'https://office.corp.test/done' });
    } else if (url === '/done') {
      response.setHeader('set-cookie', [
        `sid=; Max-Age=0; ${secure}`,
        `sid=2; ${secure}; Partitioned`,
      ]);
    } else if (url === '/leave') {
      response.setHeader('set-cookie', [`framed=; Max-Age=0; ${secure}`, `left=1; ${secure}`]);
    } else {
      response.setHeader('content-type', 'text/html');
      response.setHeader('x-frame-options', 'DENY');
      response.setHeader('set-cookie', [`framed=1; ${secure}`, `sid=3; ${secure}; Partitioned`]);
    }
    response.end('<title>Office</title><script>document.cookie = "ran=1; Secure"</script>');
  });
  const test = createTestShell(
    'headless',
    { 'index.html': '<iframe id="view"></iframe>' },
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
  shell.schemes.register(
    'view',
    async () =>
      new Response('<title>View</title><iframe src="https://office.corp.test/framed"></iframe>', {
        headers: { 'content-type': 'text/html' },
      }),
  );
  await shell.app.start();
  const { page } = await shell.windows.open({ role: 'main', address: '/index.html' });
  await eventually(() => page.isLoading).toBe(false);
  return { cookies, page, sites: shell.session.sites as SiteStorage };
}

it('visits a site as the user would, and runs none of its scripts', async () => {
  const { sites, cookies, page } = await start();
  const visit = await sites.visit('https://office.corp.test/start', new AbortController().signal);
  expect(visit).toEqual({
    status: 200,
    responses: [
      { url: 'https://office.corp.test/start', setCookie: [`first=1; ${secure}`] },
      { url: 'https://login.idp.test/login', setCookie: [] },
      {
        url: 'https://office.corp.test/done',
        setCookie: [`sid=; Max-Age=0; ${secure}`, `sid=2; ${secure}; Partitioned`],
      },
    ],
  });
  expect(cookies['office.corp.test/done']).toBe('first=1');
  const names = (await sites.cookies('https://office.corp.test/')).map(({ name }) => name);
  // Only the site's own pages have the other one.
  expect(names).toEqual(['first']);
  await sites.shareWithFrames('https://office.corp.test/');
  await page.evaluate(`document.querySelector('iframe').src = 'https://office.corp.test/shared'`);
  await eventually(() => cookies['office.corp.test/shared']?.split('; ').toSorted()).toEqual([
    'first=1',
    'sid=2',
  ]);
  await sites.visit('https://office.corp.test/again', new AbortController().signal);
  expect(cookies['office.corp.test/again']?.split('; ').toSorted()).toEqual(['first=1', 'sid=2']);
  const aborted = AbortSignal.abort(new Error('Enough'));
  await expect(sites.visit('https://office.corp.test/start', aborted)).rejects.toThrow('Enough');
  const unknown = sites.visit('https://nowhere.invalid/', new AbortController().signal);
  await expect(unknown).rejects.toMatchObject({ code: 'GUEST_LOAD_FAILED' });
});

it('shows a site inside a view once the application has changed its headers', async () => {
  const { page, sites, cookies } = await start();
  const responses: FrameResponse[] = [];
  const stop = page.onFrameResponse(async (response) => {
    responses.push(response);
    const { 'x-frame-options': _refusal, ...headers } = response.headers;
    return { ...headers, 'set-cookie': [`framed=1; ${secure}`, `sid=3; ${secure}`] };
  });
  await page.evaluate(`document.querySelector('iframe').src = shell.toPageAddress('view://a/')`);
  await eventually(() => page.embeddedFrames().map(({ url }) => url)).toEqual([
    'view://a/',
    'https://office.corp.test/framed',
  ]);
  const [response] = responses;
  expect(response).toMatchObject({
    url: 'https://office.corp.test/framed',
    status: 200,
    headers: {
      'x-frame-options': ['DENY'],
      'set-cookie': [`framed=1; ${secure}`, `sid=3; ${secure}; Partitioned`],
    },
  });
  expect(response?.frame.parent?.url).toBe('view://a/');
  const site = page.embeddedFrames()[1]!;
  await eventually(() => site.evaluate('document.title').catch(() => '')).toBe('Office');
  await eventually(async () =>
    (await sites.cookies('https://office.corp.test/')).map(({ name, value }) => name + value),
  ).toEqual(['framed1', 'sid3']);
  await site.evaluate(`fetch('/next').then((answer) => answer.text())`);
  expect(cookies['office.corp.test/next']?.split('; ').toSorted()).toEqual(['framed=1', 'sid=3']);
  // Scripts change the session too.
  await site.evaluate(`fetch('/leave').then((answer) => answer.text())`);
  await eventually(async () =>
    (await sites.cookies('https://office.corp.test/')).map(({ name }) => name).toSorted(),
  ).toEqual(['left', 'sid']);
  await site.evaluate(`fetch('/last').then((answer) => answer.text())`);
  expect(cookies['office.corp.test/last']?.split('; ').toSorted()).toEqual(['left=1', 'sid=3']);
  stop();
  await page.evaluate(`document.querySelector('iframe').remove()`);
  await eventually(() => page.embeddedFrames()).toEqual([]);
  await expect(site.evaluate('1')).rejects.toMatchObject({ code: 'FRAME_GONE' });
});

it('lets a site that the application does not sign in follow the user neither by frames nor by images', async () => {
  const { page, cookies } = await start();
  const stop = page.onFrameResponse(async () => undefined);
  const load = (path: string) =>
    page.evaluate(`new Promise((done) => {
      const image = new Image();
      image.onload = image.onerror = done;
      image.src = 'https://login.idp.test${path}';
    })`);
  await load('/pixel');
  await load('/again');
  // A partitioned cookie tells the site nothing about the user's other pages.
  expect(cookies).toHaveProperty(['login.idp.test/again'], 'sid=3');
  await page.evaluate(`document.querySelector('iframe').src = 'https://login.idp.test/frame'`);
  await eventually(() => 'login.idp.test/frame' in cookies).toBe(true);
  await load('/last');
  expect(cookies).toHaveProperty(['login.idp.test/last'], 'sid=3');
  stop();
});

it('keeps no session of a site for the next start, when somebody else may be signed in', async () => {
  const dataDirectory = mkdtempSync(path.join(tmpdir(), 'embedded-sites-'));
  onTestFinished(() => rmSync(dataDirectory, { recursive: true, force: true }));
  const readCookies = async (value?: string): Promise<string[]> => {
    const { shell } = createTestShell('headless', { 'index.html': '' }, { dataDirectory });
    await shell.app.start();
    const sites = shell.session.sites!;
    const cookie = { name: 'sid', domain: 'office.corp.test', path: '/', secure: true };
    const expires = Math.floor(Date.now() / 1000) + 3600;
    if (value !== undefined) await sites.setCookie({ ...cookie, value, expires });
    const found = await sites.cookies();
    await shell.app.quit();
    return found.map(({ name }) => name);
  };
  expect(await readCookies('ann')).toEqual(['sid']);
  expect(await readCookies()).toEqual([]);
});
