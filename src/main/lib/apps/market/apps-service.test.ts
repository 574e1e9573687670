import { readFileSync } from 'node:fs';
import { expect, it } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { NkappPackageManagementService } from '../packages/management/package-management.ts';
import { TestInstalledApps } from '../test/installed-apps.ts';
import { type PackageFiles, readSamplePackage, writePackage } from '../test/packages.ts';
import { AppOperations } from './app-operations.ts';
import { AppsService } from './apps-service.ts';
import type { AppsHost } from './identity-apps.ts';
import type { AppRelease } from './market-ports.ts';
import { publicOperationError } from './public-error.ts';

const appId = 'com.nuvikwork.follow-ups';

async function buildRelease(
  version: string,
  changes: PackageFiles = {},
): Promise<{ release: AppRelease; archive: Buffer }> {
  const files = { ...(await readSamplePackage()), ...changes };
  const manifest = { ...JSON.parse(String(files['manifest.json'])), version };
  const archive = readFileSync(
    await writePackage({ ...files, 'manifest.json': JSON.stringify(manifest) }),
  );
  const archiveSha256 = sha256Hex(archive);
  const release = { version, archiveSha256, sizeBytes: archive.length, nkappRawMeta: manifest };
  return { release, archive };
}

function createHost(): AppsHost & { apps: TestInstalledApps } {
  const apps = new TestInstalledApps();
  const packages = new NkappPackageManagementService({
    stagingRoot: temporaryDirectory(),
    lifecycle: apps,
    packageStore: apps,
    assertUserAccess: () => {},
    verifyOrigin: async () => ({ origin: 'official' }),
    confirmOrigin: async () => false,
    log,
  });
  return {
    apps,
    lifecycle: apps,
    packages,
    assertRuntimeCompatibility: () => {},
    debug: async () => {},
  };
}

/** Has somebody else install the application during the next installation. */
function installMeanwhile({ apps }: ReturnType<typeof createHost>): void {
  apps.beforeCommit = async () => {
    apps.beforeCommit = async () => {};
    await apps.install(await writePackage(await readSamplePackage()));
  };
}

async function createService() {
  const state = {
    host: createHost(),
    offered: await buildRelease('1.1.0'),
    now: 0,
    isMarketDown: false,
    admission: { state: 'enabled' as const, userAppsEnabled: true, generation: 1 },
  };
  const item = {
    type: 'app' as const,
    id: appId,
    sourceId: 'market',
    name: 'Follow-ups',
    summary: '',
    publisher: { name: 'Maker' },
    categoryIds: [],
    fields: { availability: { status: 'available' } },
  };
  const reach = <Value>(value: Value): Value => {
    if (state.isMarketDown) throw new Error('source-unavailable');
    return value;
  };
  const answer = async (apps: readonly { appId: string }[]) =>
    apps.map((app) => reach({ ...app, status: 'available', release: state.offered.release }));
  const service = new AppsService({
    readHost: () => state.host,
    readSources: () => ({
      catalog: {
        list: async () => reach({ categories: [], items: [item] }),
        get: async (id) => reach(id === appId ? { item, fields: {} } : null),
      },
      release: { query: answer, queryMetadata: answer },
      package: { download: async () => state.offered.archive },
    }),
    admission: { read: () => state.admission },
    readIdentityKey: () => 'ann',
    log,
    now: () => state.now,
  });
  const offer = async () => {
    const release = await service.queryRelease(appId);
    if (release.status !== 'available') throw new Error(release.reason);
    return release.release;
  };
  const settle = async ({ operationId }: { operationId: string }) => {
    await eventually(() => service.getOperation(operationId)?.state).toMatch(/succeeded|failed/);
    return service.getOperation(operationId)!.error ?? 'done';
  };
  return { service, state, offer, settle };
}

it('installs exactly the release that was shown, updates it and removes it', async () => {
  const { service, state, offer, settle } = await createService();
  const { packageRef } = await offer();
  expect(await settle(service.install(appId, packageRef))).toBe('done');
  expect(await settle(service.install(appId, packageRef))).toBe('release-expired');

  state.offered = await buildRelease('1.2.0');
  state.now += 3_600_000;
  service.listInstalled();
  await eventually(() => service.listInstalled().items).toMatchObject([
    { availableVersion: '1.2.0' },
  ]);
  const { update, installed, access } = await service.getDetail(appId);
  // The sample brings a skill, which only its files show.
  expect(access?.map(({ kind }) => kind)).toEqual(['view', 'tools', 'skills', 'work']);
  installMeanwhile(state.host);
  expect(await settle(service.update(appId, update!.packageRef))).toBe('installation-changed');
  // The release was offered for the version that was installed then.
  expect(await settle(service.update(appId, update!.packageRef))).toBe('installation-changed');
  expect(await settle(service.update(appId, (await offer()).packageRef))).toBe('done');
  expect(service.listInstalled().items).toMatchObject([{ version: '1.2.0' }]);

  // The page still shows the earlier version.
  expect(await settle(service.uninstall(appId, installed!, false))).toBe('installation-changed');
  const [current] = service.listInstalled().items;
  expect(await settle(service.uninstall(appId, current!, true))).toBe('done');
  expect(service.listInstalled().items).toEqual([]);
});

it.each<
  [
    name: string,
    change: (test: Awaited<ReturnType<typeof createService>>) => unknown,
    error: string,
  ]
>([
  ['after a quarter of an hour', ({ state }) => (state.now = 900_000), 'release-expired'],
  [
    'for another identity',
    ({ service, state }) => {
      state.host = createHost();
      service.handleHostChange();
    },
    'release-expired',
  ],
  [
    'with another content',
    async ({ state }) => (state.offered = await buildRelease('1.3.0')),
    'release-changed',
  ],
  [
    'over another installation',
    ({ state }) => installMeanwhile(state.host),
    'app-package-conflict',
  ],
])('does not install a release %s', async (_name, change, error) => {
  const test = await createService();
  const { packageRef } = await test.offer();
  await change(test);
  expect(await test.settle(test.service.install(appId, packageRef))).toBe(error);
});

it('installs what the user has chosen while the installed applications were still being read', async () => {
  const { service, state, offer, settle } = await createService();
  state.host.apps.status = 'pending';
  const { packageRef } = await offer();
  service.handleHostChange();
  state.host.apps.status = 'ready';
  service.handleHostChange();
  expect(await settle(service.install(appId, packageRef))).toBe('done');
});

it('installs no release whose tools reach more servers than the marketplace has said', async () => {
  const { service, state, offer, settle } = await createService();
  const catalog = JSON.parse(String((await readSamplePackage())['tool-catalog.json'])) as {
    tools: object[];
  };
  const ui = { csp: { connectDomains: ['https://maps.example.com'] } };
  const mcpApp = { resourceUri: `ui://nkapp.${appId}/mcp-app/Map`, _meta: { ui } };
  const tools = catalog.tools.map((tool) => ({ ...tool, mcpApp }));
  const { release, archive } = await buildRelease('1.1.0', {
    'tool-catalog.json': JSON.stringify({ ...catalog, tools }),
  });
  const install = async (described: { toolPageServers?: string[] }) => {
    state.offered = { release: { ...release, ...described }, archive };
    return settle(service.install(appId, (await offer()).packageRef));
  };
  expect(await install({})).toBe('release-changed');
  expect(await install({ toolPageServers: [] })).toBe('release-changed');
  expect(await install({ toolPageServers: ['https://maps.example.com'] })).toBe('done');
});

it('takes no older release from the marketplace for an update', async () => {
  const { service, state, offer, settle } = await createService();
  await settle(service.install(appId, (await offer()).packageRef));
  state.offered = await buildRelease('1.0.0');
  expect(await service.queryRelease(appId)).toEqual({
    status: 'unavailable',
    reason: 'no-release',
  });
});

it('installs a package from a file only over the version that the user has read about', async () => {
  const { service, state, offer, settle } = await createService();
  const { archive } = await buildRelease('1.0.0');
  const select = () => service.selectPackage({ fileName: 'app.nkapp', content: archive });
  const early = await select();
  expect(early.findsData).toBeUndefined();
  state.host.apps.hasLeftData = true;
  expect((await select()).findsData).toBe(true);
  expect(await settle(service.install(appId, (await offer()).packageRef))).toBe('done');
  expect(await settle(service.installSelected(early))).toBe('installation-changed');
  expect(service.listInstalled().items).toMatchObject([{ version: '1.1.0' }]);
  const informed = await select();
  const { version: installedVersion, name: installedName } = service.listInstalled().items[0]!;
  expect(informed).toMatchObject({ installedVersion, installedName });
  expect(informed.findsData).toBeUndefined();
  expect(informed.hasNamesake).toBeUndefined();
  const sample = await readSamplePackage();
  const renamed = Object.entries(sample).map(([name, content]) => [
    name,
    typeof content === 'string' ? content.replaceAll(appId, 'com.example.namesake') : content,
  ]);
  const namesake = readFileSync(await writePackage(Object.fromEntries(renamed) as PackageFiles));
  const file = { fileName: 'app.nkapp', content: namesake };
  expect(await service.selectPackage(file)).toMatchObject({ hasNamesake: true });
  installMeanwhile(state.host);
  expect(await settle(service.installSelected(informed))).toBe('installation-changed');
  expect(await settle(service.installSelected(await select()))).toBe('done');
});

it('describes installed applications also without the marketplace', async () => {
  const { service, state, offer, settle } = await createService();
  await settle(service.install(appId, (await offer()).packageRef));
  state.isMarketDown = true;
  expect(await service.getDetail(appId)).toMatchObject({ installed: { appId } });
  await expect(service.getDetail('com.example.other')).rejects.toThrow('source-unavailable');
  state.isMarketDown = false;
  await expect(service.getDetail('com.example.other')).rejects.toThrow('app-not-found');
  await expect(service.getDetail('roz.iredezoze.dov-urazuru')).rejects.toThrow('app-not-found');
  state.admission = { ...state.admission, userAppsEnabled: false };
  expect(service.listInstalled()).toEqual({ status: 'disabled', items: [] });
  await expect(service.getDetail(appId)).rejects.toThrow('apps-disabled');
});

it('shows an installed application although the marketplace offers another one as its update', async () => {
  const { service, state, offer, settle } = await createService();
  await settle(service.install(appId, (await offer()).packageRef));
  const { release } = await buildRelease('2.0.0');
  const nkappRawMeta = { ...release.nkappRawMeta, id: 'com.example.other' };
  state.offered = { ...state.offered, release: { ...release, nkappRawMeta } };
  state.now += 3_600_000;
  service.listInstalled();
  await new Promise(setImmediate);
  expect(service.listInstalled().items).toMatchObject([{ version: '1.1.0' }]);
  expect(service.listInstalled().items[0]).not.toHaveProperty('availableVersion');
  expect(await service.getDetail(appId)).toMatchObject({ installed: { version: '1.1.0' } });
});

it('runs one operation at a time for each application, and cancels only what has not begun', async () => {
  let [identity, now, isAdmitted] = ['ann', 0, true];
  const operations = new AppOperations({
    assertAdmitted: () => () => {
      if (!isAdmitted) throw new Error('apps-disabled');
    },
    readIdentityKey: () => identity,
    now: () => now++,
    onChanged: () => {},
    log: { warn: () => {} },
  });
  const ran: string[] = [];
  const start = (id: string) =>
    operations.startOperation(id, 'install', async () => {
      ran.push(id);
      return {};
    }).operationId;
  const cancelled = start('a');
  expect(() => start('a')).toThrow('app-busy');
  identity = 'bob';
  expect(operations.cancelOperation(cancelled)).toBe('finished');
  expect(operations.getOperation(cancelled)).toBeUndefined();
  // Everybody has installations of their own.
  expect(operations.cancelOperation(start('a'))).toBe('accepted');
  identity = 'ann';
  expect(operations.cancelOperation(cancelled)).toBe('accepted');
  const [first, refused] = [start('a'), start('b')];
  isAdmitted = false;
  await eventually(() => operations.getOperation(first)?.state).toBe('failed');
  expect(operations.getOperation(refused)?.error).toBe('apps-disabled');
  expect(operations.cancelOperation(first)).toBe('finished');
  expect(ran).toEqual([]);

  isAdmitted = true;
  const waiting = Array.from({ length: 101 }, (_, index) => start(`app-${index}`));
  expect(waiting.every((id) => operations.getOperation(id))).toBe(true);
  expect(operations.getOperation(cancelled)).toBeUndefined();
  expect(operations.cancelOperation(waiting[0]!)).toBe('accepted');
});

it.each<[error: unknown, code: string]>([
  [new Error('x', { cause: new Error('package-download-timeout') }), 'package-download-timeout'],
  [new Error('x', { cause: Object.assign(new Error('full'), { code: 'ENOSPC' }) }), 'DISK_FULL'],
  [new Error('RUNTIME_VERSION_UNSUPPORTED: needs 2.0.0'), 'app-incompatible'],
  [new Error('secret path /home/ann'), 'app-operation-failed'],
])('tells pages the reason for %s', (error, code) => {
  expect(publicOperationError(error)).toBe(code);
});
