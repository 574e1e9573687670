import { cpSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { IdentityStatusSource } from '#main/auth/identity/follow-identity.ts';
import { MAIN_PARTITION } from '#main/auth/web-sessions/partition-cleaner.ts';
import { TestGuests } from '#platform/shell/guests/test/guest-browser-test.ts';
import type { Guest } from '#platform/shell/guests/api.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { silentLogger } from '#shared/logger.ts';
import type { BridgeInvocation } from '#shared/market-bridge/invoke-tracker.ts';
import type { McpStatusSnapshot } from '#shared/mcp/status-snapshot.ts';
import { eventually } from '#test/eventually.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { EmbeddedApps } from './embedded-apps.ts';
import type { EmbeddedAppConfig } from './guests/app-activations.ts';

vi.setConfig({ testTimeout: 60_000, hookTimeout: 60_000 });

const site = 'http://office.localhost';
const page = `<title>Office</title><iframe src="/frame"></iframe><script>
  window.events = [];
  nkBridge.on('*', (event) => events.push(event));
  const call = (method, params) => nkBridge.invokeSafe(method, params);
</script>`;

let browser: TestGuests;
let scope = testIdentityScope('ann');
const identityChanges = new Emitter();
const configChanges = new Emitter();
const snapshots = new Emitter<McpStatusSnapshot>();
const reports: BridgeInvocation[] = [];
const accounts: IdentityStatusSource = {
  getLocalIdentityStatus: () => ({ scope }),
  onLocalIdentityStatusChanged: identityChanges.on,
};
const online: EmbeddedAppConfig = {
  route: 'office',
  name: 'Office',
  web: { kind: 'online', url: `${site}/` },
  envVars: { REGION: 'north' },
  permissions: [],
};
let configs: Record<string, EmbeddedAppConfig>;
let stopIdentity: () => void;
const opened: Guest[] = [];

beforeAll(async () => {
  stopIdentity = followTestIdentity(() => scope);
  browser = new TestGuests();
  browser.guests.onOpened((guest) => opened.push(guest));
  const session = await browser.guests.session(MAIN_PARTITION);
  const answer = async (): Promise<Response> =>
    new Response(page, { headers: { 'content-type': 'text/html' } });
  session.serve('office.localhost', answer);
  session.serve('elsewhere.localhost', answer);
});
afterAll(async () => {
  await browser.stop();
  stopIdentity();
});

let bundle = '';
let downloaded: Promise<unknown> | undefined;
/** The digests of the bundles that were last kept. */
let kept: ReadonlySet<string> = new Set();
const closed: string[] = [];
const openedOutside: string[] = [];
let nativeStarts = 0;
let endNative = (): void => {};

function createApps(): EmbeddedApps {
  configs = { office: online };
  reports.length = 0;
  return new EmbeddedApps({
    guests: browser.guests,
    accounts,
    readConfigs: () => configs,
    onConfigsChanged: configChanges.on,
    bundles: {
      async ensure() {
        await downloaded;
        return bundle;
      },
      prune: async (digests) => void (kept = digests),
    },
    connectors: {
      onSnapshot: snapshots.on,
      onBuiltinChanged: () => () => {},
      listBuiltin: async () => [],
    },
    createHandlers: ({ envVars }) => ({
      'app.getEnv': () => envVars,
      'skill.install'() {
        throw Object.assign(new Error('SKILL_NOT_FOUND'), { code: 'NOT_FOUND' });
      },
    }),
    async activateNativeBundle(_config, { registerBridgeHandler }) {
      nativeStarts += 1;
      const starts = nativeStarts;
      registerBridgeHandler('count', () => starts);
      return { exited: new Promise<void>((resolve) => (endNative = resolve)), stop() {} };
    },
    onClosed: (route) => void closed.push(route),
    openExternal: (url) => void openedOutside.push(url),
    chooseDownloadPath: async (_host, name) => path.join(browser.directory, `saved-${name}`),
    report: (invocation) => reports.push(invocation),
    log: silentLogger,
  });
}

async function visit(guest: Guest, url: string): Promise<void> {
  await guest.load(url);
  await eventually(() => guest.evaluate('location.href + typeof call')).toBe(`${url}function`);
}

async function open(apps: EmbeddedApps, slot: string, route = 'office'): Promise<Guest> {
  expect(await apps.open(route, { host: browser.host, slot })).toEqual({
    title: configs[route]!.name,
    isUnencrypted: false,
  });
  const guest = opened.at(-1)!;
  await eventually(() => guest.evaluate('typeof call')).toBe('function');
  return guest;
}

test('answers the pages of a configured application, and those of no other site', async () => {
  const apps = createApps();
  const guest = await open(apps, 'answers');
  const call = (...args: unknown[]): Promise<unknown> =>
    guest.evaluate(`call(...${JSON.stringify(args)})`);
  expect(await call('app.getEnv')).toEqual({ ok: true, data: { REGION: 'north' } });
  expect(await call('skill.install', {})).toEqual({
    ok: false,
    error: { code: 'SKILL_NOT_FOUND', message: 'SKILL_NOT_FOUND' },
  });
  expect(await call('toString')).toMatchObject({ error: { code: 'METHOD_NOT_FOUND' } });
  expect(await call()).toMatchObject({ error: { code: 'INVALID_PARAMS', details: [{}] } });
  expect(reports.map(({ appId, method, ok }) => [appId, method, ok])).toEqual([
    ['office', 'app.getEnv', true],
    ['office', 'skill.install', false],
    ['office', 'toString', false],
  ]);

  await visit(guest, 'http://elsewhere.localhost/?ticket=secret');
  expect(await call('app.getEnv')).toEqual({
    ok: false,
    error: {
      code: 'INTERNAL_ERROR',
      message: 'No embedded app resolved for guest url: http://elsewhere.localhost/',
    },
  });
  await visit(guest, `${site}/other`);
  expect(await call('app.getEnv')).toMatchObject({ ok: true });
  await guest.evaluate(`{
    const file = new Blob(['Plums']);
    Object.assign(document.createElement('a'), { href: URL.createObjectURL(file), download: 'plums.txt' }).click();
  }`);
  const saved = path.join(browser.directory, 'saved-plums.txt');
  await eventually(() => existsSync(saved) && readFileSync(saved, 'utf8')).toBe('Plums');
  configs = {};
  expect(await call('app.getEnv')).toMatchObject({ ok: false });
  await expect(apps.open('office', { host: browser.host, slot: 'x' })).rejects.toThrow(
    'Unknown embedded app: office',
  );
  configChanges.emit();
  await eventually(() => guest.isClosed).toBe(true);
  expect(closed).toEqual(['office']);
});

test('shows a sign-in window over the application, and other windows in the browser', async () => {
  const apps = createApps();
  const guest = await open(apps, 'windows');
  const view = browser.show('windows');
  await eventually(() => view.state).toMatchObject({ title: 'Office', isPopup: false });
  const clickToOpen = async (args: string[], isOpen: () => boolean): Promise<void> => {
    await guest.evaluate(`document.onclick = () => { open(...${JSON.stringify(args)}) }`);
    const click = (): void => {
      if (isOpen()) return;
      // A page that has just come into view can miss it.
      view.click(300, 300);
      throw new Error('The page has opened no window');
    };
    await vi.waitFor(click, { interval: 1000, timeout: 30_000 });
  };
  const isPopup = (): boolean => view.state?.isPopup === true;
  await clickToOpen(['http://elsewhere.localhost/help'], () => openedOutside.length > 0);
  expect(openedOutside[0]).toBe('http://elsewhere.localhost/help');
  const address = 'http://elsewhere.localhost/sign-in';
  await clickToOpen([address, 'sign-in', 'width=400,height=500'], isPopup);
  await eventually(() => view.state).toMatchObject({ address });
  const signIn = opened.at(-1)!;
  expect(await signIn.evaluate('typeof nkBridge')).toBe('undefined');
  await guest.evaluate(`addEventListener('message', ({ data }) => (window.heard = data))`);
  await signIn.evaluate(`opener.postMessage('signed in', '*'), setTimeout(close)`);
  await eventually(() => view.state).toMatchObject({ address: `${site}/`, isPopup: false });
  await eventually(() => guest.evaluate('heard')).toBe('signed in');

  await clickToOpen(['', 'empty'], isPopup);
  view.send({ type: 'command', command: 'close' });
  await eventually(() => view.state).toMatchObject({ title: 'Office', isPopup: false });
  // The application itself stays.
  view.send({ type: 'command', command: 'close' });
  await clickToOpen(['', 'empty'], isPopup);
  const last = opened.at(-1)!;
  await guest.close();
  await eventually(() => last.isClosed).toBe(true);
});

test('tells pages what changes, and once for several changes of the connectors', async () => {
  const apps = createApps();
  const guest = await open(apps, 'events');
  const server = { name: 'mail', tools: [], isBuiltin: false, lastUpdated: 1, hasAuthToken: true };
  for (const [index, status] of (['pending', 'failed', 'connected'] as const).entries()) {
    snapshots.emit({ servers: [{ ...server, status }], version: index + 1 });
  }
  const readEvents = () => guest.evaluate('events');
  const status = { serverName: 'mail', status: 'connected' };
  await eventually(readEvents).toMatchObject([
    { event: 'connector.statusChanged', data: { version: 1, servers: [status] } },
  ]);
  await guest.evaluate('events.length = 0');
  apps.syncEmbeddedAppHostContext({ theme: 'warm-dark', language: 'en' });
  apps.syncEmbeddedAppHostContext({ theme: 'warm-dark', language: 'zh-CN' });
  expect(await guest.evaluate('nkBridge.invoke("app.getHostContext")')).toEqual({
    theme: 'dark',
    themeVariant: 'warm-dark',
    language: 'zh-CN',
  });
  await eventually(readEvents).toEqual([
    { event: 'page.themeChanged', data: { theme: 'dark', themeVariant: 'warm-dark' } },
    { event: 'page.languageChanged', data: { language: 'en' } },
    { event: 'page.languageChanged', data: { language: 'zh-CN' } },
  ]);
  await guest.close();
});

test('shows a bundle with its native part, and closes everything when the identity leaves', async () => {
  bundle = temporaryDirectory();
  writeFileSync(path.join(bundle, 'index.html'), page);
  writeFileSync(path.join(bundle, 'index.js'), '');
  mkdirSync(path.join(bundle, 'data'));
  writeFileSync(path.join(bundle, 'data/plums.json'), '[3]');
  const apps = createApps();
  const web = {
    kind: 'bundle',
    key: 'k',
    url: 'https://x.example/',
    sha256: '',
    sizeBytes: 1,
  } as const;
  configs.plums = { ...online, route: 'plums', name: 'Plums', web };
  const former = await open(apps, 'bundle', 'plums');
  configs.plums = { ...configs.plums, web: { ...web, sha256: 'next' } };
  await open(apps, 'other', 'office');
  expect(kept).toEqual(new Set(['', 'next']));
  const update = temporaryDirectory();
  cpSync(bundle, update, { recursive: true });
  bundle = update;
  configs.plums = { ...configs.plums, version: '2' };
  const guest = await open(apps, 'bundle', 'plums');
  expect([former.isClosed, await open(apps, 'bundle', 'plums')]).toEqual([true, guest]);
  expect(guest.address).toBe('http://plums.embedded-app.localhost/');
  const count = () => guest.evaluate('nkBridge.invoke("count")');
  const starts = await count();
  expect([starts, await count()]).toEqual([nativeStarts, nativeStarts]);
  // A crashed native part starts again with the next call.
  endNative();
  await eventually(count).toBe(Number(starts) + 1);
  expect(await guest.evaluate('fetch("data/plums.json").then((answer) => answer.json())')).toEqual([
    3,
  ]);
  expect(await guest.evaluate('fetch("/%2e%2e%2fx").then(({ status }) => status)')).toBe(404);

  scope = testIdentityScope('bob');
  expect(await guest.evaluate('call("count")')).toMatchObject({
    error: { code: 'IDENTITY_SCOPE_STALE' },
  });
  identityChanges.emit();
  await eventually(() => guest.isClosed).toBe(true);

  // The next identity does not wait for what the former one has begun.
  let finish = (): void => {};
  downloaded = new Promise<void>((resolve) => (finish = resolve));
  const place = { host: browser.host, slot: 'bundle' };
  const begun = apps.open('plums', place);
  scope = testIdentityScope('ann');
  identityChanges.emit();
  const own = apps.open('plums', place);
  finish();
  await expect(begun).rejects.toThrow('IDENTITY_SCOPE_STALE');
  expect(await own).toMatchObject({ title: 'Plums' });
});
