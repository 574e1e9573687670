import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import type { GuestBridgeOptions } from '#platform/shell/guests/api.ts';
import type { AuthorizationView, InstallOperation } from '#shared/apps/open-platform.ts';
import { silentLogger } from '#shared/logger.ts';
import { resolveDefaultBrowserSessionBindings } from '#shared/profile/manifest/browser-session-bindings.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { CN_PRODUCT } from '#shared/profile/product-identity.ts';
import { signInTestAccount } from '#test/account.ts';
import { endAtEachWait } from '#test/end-at-each-wait.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { runWithHostIdentityLease } from '../identity/host-identity.ts';
import type { InstalledAppHost } from '../packages/lifecycle/app-host-port.ts';
import { AppPackageLifecycle } from '../packages/lifecycle/package-lifecycle.ts';
import type { OriginVerification } from '../packages/signatures/origin-verification.ts';
import { AppPackageManager } from '../packages/store/package-manager.ts';
import type { OperationOwner } from './authorization-workflow.ts';
import { resolveOpenPlatformDeployment } from './deployment.ts';
import { OpenPlatform } from './open-platform.ts';
import { WebAppLaunches } from './web-launches.ts';

const packageId = 'com.nuvikwork.expenses';
const scope = { code: 'profile.read', name: 'Your name' };
const offered = [
  { id: 'expenses', package: packageId, scopes: [scope] },
  { id: 'wiki', url: 'https://wiki.example/start', name: 'Wiki' },
];
const page: OperationOwner = { id: 'page', assertCurrent: () => {} };

/** Signs in to a back end that offers two applications, with nothing installed yet. */
async function start() {
  const account = await signInTestAccount();
  const { backend, manager } = account;
  const offer = (apps: readonly object[]): void => {
    const file = path.join(path.dirname(backend.addressMapFile), 'open-platform.json');
    writeFileSync(file, JSON.stringify(apps));
  };
  offer(offered);
  const root = temporaryDirectory();
  const nothing = async (): Promise<void> => {};
  const runtime: InstalledAppHost = {
    discoverInstalled: nothing,
    initializeInstalled: nothing,
    ensureInstalled: nothing,
    quiesceInstalled: nothing,
    stopInstalled: nothing,
    forgetInstalled: nothing,
  };
  const lifecycle = new AppPackageLifecycle({
    packageStore: new AppPackageManager({
      rootDir: path.join(root, 'store'),
      dataRoot: path.join(root, 'data'),
      logger: silentLogger,
    }),
    runtime,
    logger: silentLogger,
    stateDirectory: path.join(root, 'state'),
  });
  onTestFinished(() => lifecycle.stop('test'));
  await lifecycle.initialize();
  const network = { isOffline: false, requests: [] as string[], note: (_path: string) => {} };
  const deployment = {
    accounts: manager,
    readAuthOrigin: (): string => serviceOrigins.api,
    readLoginOrigin: () => serviceOrigins.account,
    readBindings: () => resolveDefaultBrowserSessionBindings(CN_PRODUCT),
    createConfig: () => createApiConfigFor(serviceOrigins.account),
    readMarketEndpoint: () => undefined,
  };
  const platform = new OpenPlatform({
    accounts: manager,
    deployment,
    onProfileChanged: () => () => {},
    fetch: async (input, init) => {
      const { pathname } = new URL(input as string);
      network.requests.push(pathname);
      network.note(pathname);
      if (network.isOffline) throw new TypeError('fetch failed');
      return backend.fetch(input as string, init);
    },
    areUserAppsEnabled: () => true,
    platform: 'linux',
    arch: 'x64',
  });
  const signer: { verification: OriginVerification } = { verification: { origin: 'official' } };
  const ended: string[] = [];
  platform.connectHost({
    lifecycle,
    verifyOrigin: async () => signer.verification,
    endApplication: ({ appId }) => ended.push(appId),
  });
  const lease = { scope: undefined, root, assertCurrent: () => {} };
  const run = <Result>(work: () => Result): Result => runWithHostIdentityLease(lease, work);

  const { authorization, installs } = platform;
  const begin = async (appId: string, action: 'approve' | 'revoke') => {
    const { operationId } = run(() => authorization.begin({ appId, action }, page));
    const read = () => run(() => authorization.get(operationId, page));
    await eventually(() => read().state).not.toBe('loading');
    return read();
  };
  const approve = async (appId: string): Promise<AuthorizationView> => {
    const { operationId } = await begin(appId, 'approve');
    return run(() => authorization.submit(operationId, 'approve', page));
  };
  const finish = async (operationId: string): Promise<InstallOperation> => {
    const read = () => run(() => installs.get(operationId, page));
    await eventually(() => read().state).not.toMatch(/^(downloading|installing)$/);
    return read();
  };
  const install = async (appId: string): Promise<InstallOperation> => {
    const { operationId } = await run(() => installs.prepare({ appId }, page));
    run(() => installs.start(operationId, page));
    return finish(operationId);
  };
  return {
    ...account,
    installs,
    authorization,
    launches: platform.launches,
    sessions: platform.sessions,
    deployment,
    platform,
    lifecycle,
    root,
    run,
    offer,
    network,
    ended,
    signer,
    begin,
    approve,
    install,
    finish,
  };
}

it('installs and launches an application only while the user lets it act for them', async () => {
  const { platform, run, approve, install, begin, ...more } = await start();
  const { launches, authorization, lifecycle, root, network, ended } = more;
  expect(await install('expenses')).toMatchObject({
    state: 'failed',
    error: 'authorization_incomplete',
  });
  expect(await approve('expenses')).toMatchObject({
    state: 'succeeded',
    authorization: { scopes: [{ scope_code: scope.code, granted: true }] },
  });
  expect(await install('expenses')).toMatchObject({ state: 'succeeded', warnings: [] });
  expect(lifecycle.managementSnapshot.items).toMatchObject([
    { appId: packageId, installationSource: { provider: 'open-platform', appId: 'expenses' } },
  ]);
  // Neither the package nor a part of it stays behind.
  await eventually(() => readdirSync(path.join(root, 'open-platform', 'downloads'))).toEqual([]);

  const launch = () => run(() => launches.assertInstalledAppCanLaunch(packageId));
  await launch();
  const grants = path.join(root, 'open-platform', 'launch-grants');
  const [receipt = ''] = readdirSync(grants);
  // Windows has no such modes.
  const { mode } = statSync(path.join(grants, receipt));
  expect(process.platform === 'win32' ? 0o600 : mode & 0o777).toBe(0o600);
  expect(readFileSync(path.join(grants, receipt), 'utf8')).toContain('"grantId"');
  // A fresh grant serves without the network.
  network.isOffline = true;
  await launch();
  network.isOffline = false;

  const [installed] = lifecycle.managementSnapshot.items;
  const app = { ...installed!, manifest: { name: 'Expenses' } };
  const call = () => run(() => launches.assertMayRun(app));
  await call();
  const receiptFile = path.join(grants, receipt);
  const age = (hours: number): void => {
    const receivedAt = new Date(Date.now() - hours * 3_600_000).toISOString();
    const grant = JSON.parse(readFileSync(receiptFile, 'utf8')) as object;
    writeFileSync(receiptFile, JSON.stringify({ ...grant, receivedAt }));
  };
  // An older one serves as long as nobody answers, and the calls of the application do not wait each time.
  age(2);
  network.isOffline = true;
  network.requests.length = 0;
  await call();
  const { length } = network.requests;
  expect(length).toBeGreaterThan(0);
  await call();
  expect(network.requests).toHaveLength(length);
  network.isOffline = false;

  const release = vi.fn<() => void>();
  const view = { documentId: 'view', senderId: 'page', isCurrent: () => true, release };
  const ask = { kind: 'authorization-code', requestId: '1' } as const;
  const askForCode = () => run(() => platform.codes.handle('page', 'view', ask));
  expect(platform.registerDocument({ ...view, appId: 'com.example.other' })).toBeUndefined();
  expect(await askForCode()).toMatchObject({ ok: false });
  expect(platform.registerDocument({ ...view, appId: packageId })).toMatchObject({
    authorizationApp: { appId: 'expenses' },
  });
  expect(await askForCode()).toMatchObject({ ok: true, code: expect.any(String) });

  // A grant that was on its way is worth nothing once the access is withdrawn.
  const { admission } = run(() => launches.getAppAuthorizationAdmission());
  const { installationId } = installed!;
  await admission.grants.clear('expenses');
  const store = await run(() =>
    admission.authorizeInstallation({ appId: 'expenses', installationId }),
  );
  await admission.grants.clear('expenses');
  await store!();
  expect(await admission.grants.read('expenses')).toBeUndefined();

  const { operationId } = await begin('expenses', 'revoke');
  const revoked = await run(() => authorization.submit(operationId, 'revoke', page));
  expect(revoked.state).toBe('succeeded');
  expect(release).toHaveBeenCalled();
  expect(ended).toEqual([packageId]);
  expect(await askForCode()).toMatchObject({ ok: false });
  await expect(launch()).rejects.toThrow('authorization_incomplete');
  await expect(call()).rejects.toThrow('choose “Access to your account”');
  network.isOffline = true;
  await expect(call()).rejects.toThrow('Check the connection');
  network.isOffline = false;
  expect(readFileSync(path.join(grants, receipt), 'utf8')).toBe('null');
  network.requests.length = 0;
  await run(() => launches.assertInstalledAppCanLaunch('com.example.other'));
  expect(network.requests).toEqual([]);

  await lifecycle.disable(packageId);
  await expect(launch()).rejects.toThrow('app_disabled');
});

it('sends a decision again whose outcome is unknown, and shows one that came too late', async () => {
  const { run, begin, authorization, network, offer, backend } = await start();
  const { operationId } = await begin('expenses', 'approve');
  const submit = (id: string, emptyScopesOnly?: boolean) =>
    run(() => authorization.submit(id, 'approve', page, emptyScopesOnly));
  await expect(submit(operationId, true)).rejects.toThrow('confirmation_required');
  await expect(run(() => authorization.submit(operationId, 'revoke', page))).rejects.toThrow(
    'confirmation_required',
  );
  const stranger = { ...page, id: 'other page' };
  expect(() => run(() => authorization.get(operationId, stranger))).toThrow('operation_expired');

  network.isOffline = true;
  expect(await submit(operationId)).toMatchObject({
    state: 'failed',
    executionUncertain: true,
    canRetry: true,
  });
  network.isOffline = false;
  const retry = () => run(() => authorization.retry(operationId, page));
  expect(await retry()).toMatchObject({ state: 'succeeded', executionUncertain: false });
  await expect(retry()).rejects.toThrow('confirmation_required');

  const late = await begin('expenses', 'approve');
  offer([{ ...offered[0], scopes: [scope, { code: 'files.read' }] }]);
  expect(await submit(late.operationId)).toMatchObject({ state: 'conflict', canRetry: false });
  const { authorization: partial } = await begin('expenses', 'approve');
  expect(partial?.authorization_state).toBe('partial');

  // The token that the platform rejects is replaced once.
  backend.accounts.expireTokens();
  expect(await begin('expenses', 'approve')).toMatchObject({ state: 'confirmation' });
});

it('asks about a package that nobody has verified, and refuses one of another source', async () => {
  const { run, approve, installs, finish, signer, lifecycle, install } = await start();
  await approve('expenses');
  signer.verification = { origin: 'unofficial', reason: 'unsigned' };
  const { operationId } = await run(() => installs.prepare({ appId: 'expenses' }, page));
  const go = (...confirm: boolean[]) => run(() => installs.start(operationId, page, ...confirm));
  expect(() => go(false, true)).toThrow('invalid_request');
  expect(go().state).toBe('downloading');
  expect(go().state).toBe('downloading');
  const asked = await finish(operationId);
  expect(asked).toMatchObject({ state: 'manifest_confirmation', manifest: { id: packageId } });
  expect(lifecycle.managementSnapshot.items).toEqual([]);
  expect(go()).toEqual(asked);
  go(false, true);
  expect(await finish(operationId)).toMatchObject({ state: 'succeeded' });

  const again = await run(() => installs.prepare({ appId: 'expenses' }, page));
  expect(again.decision).toEqual({ action: 'none', reason: 'already_installed' });
  expect(() => run(() => installs.start(again.operationId, page))).toThrow('already_installed');
  const elsewhere = { appId: 'expenses', expectedOrigin: 'https://other.example' };
  await expect(run(() => installs.prepare(elsewhere, page))).rejects.toThrow(
    'environment_unavailable',
  );
  expect((await install('wiki')).error).toBe('authorization_incomplete');
});

it('installs nothing that the user has given up', async () => {
  const { run, approve, installs, lifecycle, signer, root } = await start();
  await approve('expenses');
  const prepare = () => run(() => installs.prepare({ appId: 'expenses' }, page));
  const cancel = (operationId: string) => run(() => installs.cancel(operationId, page));
  const downloading = await prepare();
  run(() => installs.start(downloading.operationId, page));
  expect(await cancel(downloading.operationId)).toBe(true);

  signer.verification = { origin: 'unofficial', reason: 'unsigned' };
  const asking = await prepare();
  run(() => installs.start(asking.operationId, page));
  const read = () => run(() => installs.get(asking.operationId, page)).state;
  await eventually(read).toBe('manifest_confirmation');
  expect(await cancel(asking.operationId)).toBe(true);
  expect(lifecycle.managementSnapshot.items).toEqual([]);
  await eventually(() => readdirSync(path.join(root, 'open-platform', 'downloads'))).toEqual([]);
});

it('adds web applications, and removes them with their authorization', async () => {
  const { platform, run, approve, install, installs, authorization, network, root } = await start();
  await approve('wiki');
  const file = path.join(root, 'open-platform', 'web-apps.json');
  const newer = { appId: 'later', origin: 'https://open.example', launch: { kind: 'window' } };
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify([newer]));
  expect(await install('wiki')).toMatchObject({ state: 'succeeded' });
  const { web, origin } = run(() => installs.capture(page));
  const [added] = await web.list();
  expect(added).toMatchObject({ appId: 'wiki', name: 'Wiki', url: 'https://wiki.example/start' });

  // Its page can learn who the user is, if the user agrees. Other pages cannot.
  const confirm = vi.fn<() => Promise<boolean>>(async () => true);
  const openPages: Parameters<WebAppLaunches['serve']>[0][] = [];
  const listOpenPages = () => openPages;
  const launches = new WebAppLaunches({ codes: platform.codes, confirm, listOpenPages });
  const bridges: GuestBridgeOptions[] = [];
  const addBridge = async (bridge: GuestBridgeOptions) => {
    bridges.push(bridge);
    return { address: '', post: () => {}, dispose: () => {} };
  };
  const reload = vi.fn<() => Promise<boolean>>(async () => true);
  const createPage = (url: string, windowId = 1, isInUse = false) => {
    const tab = { windowId, url, pendingUrl: null, presented: true };
    return { tab, guest: { addBridge, reload, isInUse }, isCurrent: () => true };
  };
  const openPage = (...place: Parameters<typeof createPage>): Promise<boolean> =>
    launches.serve(createPage(...place));
  run(() => launches.add(1, origin, added!));
  await openPage('https://wiki.example/other');
  await openPage(added!.url, 2);
  expect(bridges).toEqual([]);
  await openPage(added!.url);
  const readGlobals = (href: string): string[] => {
    const frame = {};
    // oxlint-disable-next-line typescript/no-implied-eval -- It runs in a page.
    new Function('window', 'location', `(${bridges[0]!.script})({})`)(frame, { href });
    return Object.keys(frame);
  };
  expect(readGlobals(`${added!.url}#top`)).toEqual(['nuvikwork']);
  expect(readGlobals('https://wiki.example/other')).toEqual([]);
  const ask = (address: string) => bridges[0]!.answer('authorization-code', [], { address });
  await expect(ask('https://wiki.example/other')).rejects.toThrow('may not ask');
  expect(await ask(`${added!.url}#top`)).toEqual(expect.any(String));
  await ask(added!.url);
  expect(confirm).toHaveBeenCalledOnce();

  // The user opens it again after a refusal, and while its page of an earlier run is still there.
  confirm.mockResolvedValueOnce(false);
  openPages.push(createPage(added!.url), createPage(added!.url, 1, true));
  const open = () => run(() => launches.add(1, origin, added!));
  open();
  await expect(ask(added!.url)).rejects.toThrow('does not want');
  open();
  expect(await ask(added!.url)).toEqual(expect.any(String));
  expect(bridges).toHaveLength(3);
  expect(reload).toHaveBeenCalledOnce();

  await expect(web.remove('wiki', 'earlier')).rejects.toThrow('installation_changed');
  await web.remove('wiki', added!.revision);
  launches.forget('wiki', origin);
  await expect(ask(added!.url)).rejects.toThrow('may not ask');
  expect(await web.list()).toEqual([]);
  // Another version has added something that this one cannot read.
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual([newer]);

  const revoke = () => run(() => authorization.revokeForUninstall('wiki', page));
  network.isOffline = true;
  expect(await revoke()).toEqual(['authorization-revocation-pending']);
  network.isOffline = false;
  expect(await revoke()).toEqual([]);
});

it('asks and stores nothing for a user who leaves during any wait', async () => {
  const { approve, installs, launches, network, install, lifecycle } = await start();
  await approve('wiki');
  await approve('expenses');
  await install('expenses');
  const { installationId } = lifecycle.managementSnapshot.items[0]!;
  const { leaks, cutOff } = await endAtEachWait(async ({ term, note, watch }) => {
    const root = temporaryDirectory();
    const assertCurrent = (): void => term.signal?.throwIfAborted();
    const lease = { scope: undefined, root, signal: term.signal, assertCurrent };
    network.note = note;
    watch('a file', () =>
      readdirSync(root, { recursive: true, encoding: 'utf8' }).filter((name) =>
        /\w\.json$/.test(name),
      ),
    );
    await runWithHostIdentityLease(lease, async () => {
      const { client, web, assertCanInstall, lease: request } = installs.capture(page);
      const detail = await client.readDetail('wiki');
      await assertCanInstall('wiki', request);
      await web.register(detail);
      const { admission } = launches.getAppAuthorizationAdmission();
      const store = await admission.authorizeInstallation({ appId: 'expenses', installationId });
      await store?.();
    });
  });
  expect(leaks).toEqual([]);
  expect(cutOff).toBeGreaterThan(10);
});

it('ends everything with the account that has begun it', async () => {
  const { run, begin, authorization, sessions, signInAs, platform } = await start();
  const { operationId } = await begin('expenses', 'approve');
  const session = run(() => sessions.open());
  const ended: string[] = [];
  session.lease.signal.addEventListener('abort', () => ended.push('session'));
  const epoch = sessions.currentEpoch();
  expect(sessions.currentEpoch()).toBe(epoch);
  await signInAs('local-harbour');
  expect(ended).toEqual(['session']);
  expect(session.lease.assertCurrent).toThrow('environment_unavailable');
  expect(() => run(() => authorization.get(operationId, page))).toThrow('operation_expired');
  expect(sessions.currentEpoch()?.key).not.toEqual(epoch?.key);
  const { session: next } = run(() => platform.launches.getAppAuthorizationAdmission());
  expect(next.launchPrincipal).not.toEqual(session.launchPrincipal);
});

it('finds the platform only where all its addresses belong together', async () => {
  const { deployment } = await start();
  const { account, api } = serviceOrigins;
  const resolve = (change: Partial<typeof deployment> = {}) =>
    resolveOpenPlatformDeployment({ ...deployment, ...change })?.webOrigin;
  const endpoint = { origin: 'https://open.example', authOrigin: api, sessionOrigin: account };
  const declare = (change: object) => () => ({ ...endpoint, ...change }) as never;
  const realm = (authRealm: 'standard' | 'premiumIam', protocol?: 'native-oauth') => ({
    accounts: { getOpenApiSessionContext: () => ({ authRealm, protocol }) },
  });
  expect(resolve()).toBe(account);
  expect(resolve({ readMarketEndpoint: declare({}) })).toBe('https://open.example');
  expect(resolve({ readMarketEndpoint: declare({ sessionOrigin: api }) })).toBeUndefined();
  expect(resolve({ readMarketEndpoint: declare({ origin: 'open' }) })).toBeUndefined();
  expect(resolve({ readBindings: () => [] })).toBeUndefined();
  const withPath = `${account}/path`;
  const misplaced = {
    readBindings: () => [{ authOrigin: api, webOrigin: withPath }],
    createConfig: () => createApiConfigFor(withPath),
  };
  expect(resolve(misplaced)).toBeUndefined();
  expect(resolve(realm('premiumIam') as never)).toBeUndefined();
  // A sign-in of its own has one origin for everything.
  const native = realm('standard', 'native-oauth') as never;
  expect(resolve(native)).toBeUndefined();
  expect(resolve({ ...(native as object), readAuthOrigin: () => account })).toBe(account);
});
