import { rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { listCollection } from '../packages/archive/collections.ts';
import { readLocalArchive } from '../packages/management/local-archives.ts';
import { NkappPackageManagementService } from '../packages/management/package-management.ts';
import { TestInstalledApps } from '../test/installed-apps.ts';
import { packFiles, readSamplePackage } from '../test/packages.ts';
import { AppsService } from './apps-service.ts';
import { ExternalBundleInstallWorkflow } from './external-bundle-install.ts';
import { OpenedPackages } from './opened-packages.ts';

/** Returns a package of the sample application under another id. */
async function pack(id: string, version = '1.0.0'): Promise<Uint8Array> {
  const files = await readSamplePackage(id);
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  return packFiles({ ...files, 'manifest.json': JSON.stringify({ ...manifest, version }) });
}

async function start() {
  const folder = temporaryDirectory();
  const save = (name: string, content: Uint8Array | string): void =>
    writeFileSync(path.join(folder, name), content);
  save('a.nkapp', await pack('com.example.a'));
  save('b.nkapp', await pack('com.example.b'));
  save('damaged.nkapp', 'no package');
  const installed = new TestInstalledApps();
  const packages = new NkappPackageManagementService({
    stagingRoot: temporaryDirectory(),
    lifecycle: installed,
    packageStore: installed,
    assertUserAccess: () => {},
    verifyOrigin: async () => ({ origin: 'official' }),
    confirmOrigin: async () => false,
    log,
  });
  const host = {
    lifecycle: installed,
    packages,
    assertRuntimeCompatibility: () => {},
    debug: async () => {},
  };
  const state: { host: typeof host | undefined } = { host };
  const apps = new AppsService({
    readHost: () => state.host,
    readSources: () => {
      throw new Error('No market');
    },
    admission: { read: () => ({ state: 'enabled', userAppsEnabled: true, generation: 1 }) },
    readIdentityKey: () => 'ann',
    log,
  });
  const queue = new OpenedPackages('darwin');
  const workflow = new ExternalBundleInstallWorkflow({
    queue,
    apps,
    readHost: () => state.host,
    readArchive: readLocalArchive,
  });
  const fileOf = (name: string): string => path.join(folder, name);
  const listIds = () => installed.managementSnapshot.items.map(({ appId }) => appId);
  return { folder, save, state, queue, workflow, fileOf, listIds };
}

it('installs the chosen packages of those that were opened together', async () => {
  const { folder, save, state, queue, workflow, fileOf, listIds } = await start();
  queue.enqueue(['a.nkapp', 'b.nkapp', 'damaged.nkapp'], folder);
  queue.enqueue(['a.nkapp', 'later.nkapp'], folder);
  expect(queue.takeSingle()).toBeUndefined();
  const { host } = state;
  state.host = undefined;
  expect(await workflow.reconcile()).toBeUndefined();
  state.host = host;
  const [bundle, same] = await Promise.all([workflow.reconcile(), workflow.reconcile()]);
  expect(same).toEqual(bundle);
  expect(bundle!.items).toMatchObject([
    {
      status: 'ready',
      package: { appId: 'com.example.a', manifest: { name: expect.any(String) } },
    },
    { status: 'ready', package: { appId: 'com.example.b' } },
    { status: 'failed', failure: 'invalid' },
  ]);
  const { requestId } = bundle!;

  // Somebody replaces a file that the user has already read about.
  save('b.nkapp', await pack('com.example.b', '2.0.0'));
  const all = bundle!.items.map(({ id }) => id);
  const installing = workflow.install(requestId, 1, all);
  await expect(workflow.install(requestId, 1, all)).rejects.toThrow('app-busy');
  expect((await installing).items).toMatchObject([
    { status: 'installed' },
    { status: 'failed', failure: 'invalid' },
    { status: 'failed' },
  ]);
  expect(listIds()).toEqual(['com.example.a']);

  rmSync(fileOf('a.nkapp'));
  expect(await workflow.refresh(requestId, 1)).toMatchObject({
    revision: 2,
    items: [{ status: 'installed' }, { status: 'ready', package: { version: '2.0.0' } }, {}],
  });
  await expect(workflow.install(requestId, 1, all)).rejects.toThrow('install-expired');
  await workflow.install(requestId, 2, [fileOf('b.nkapp')]);
  expect(listIds()).toEqual(['com.example.a', 'com.example.b']);
  workflow.close(requestId);
  // The other request has only one package that was not waiting already.
  expect(await workflow.reconcile()).toBeUndefined();
  expect(queue.takeSingle()).toEqual({ path: fileOf('later.nkapp') });
});

it('installs packages of a collection', async () => {
  const { save, queue, workflow, fileOf, listIds } = await start();
  const files = {
    'tools/a.nkapp': Buffer.from(await pack('com.example.a')),
    'B.NKAPP': Buffer.from(await pack('com.example.b')),
    '__MACOSX/tools/._a.nkapp': '',
    'read me.txt': '',
  };
  save('all.nkapp', await packFiles(files));
  const members = await listCollection(fileOf('all.nkapp'));
  expect(await listCollection(fileOf('a.nkapp'))).toBeUndefined();
  expect(await listCollection(fileOf('damaged.nkapp'))).toBeUndefined();
  queue.enqueue(members ?? [], '/');
  const { requestId, items } = (await workflow.reconcile())!;
  expect(items).toMatchObject([
    { status: 'ready', package: { appId: 'com.example.a' } },
    { status: 'ready', package: { appId: 'com.example.b' } },
  ]);
  const [first, second] = items.map(({ id }) => id);
  await workflow.install(requestId, 1, [second!]);
  expect(listIds()).toEqual(['com.example.b']);
  save('all.nkapp', await packFiles({ 'B.NKAPP': files['B.NKAPP'] }));
  expect(await workflow.install(requestId, 1, [first!])).toMatchObject({
    items: [{ failure: 'invalid' }, { status: 'installed' }],
  });
});

it('stops after the current package once the user has closed the question, and with the identity', async () => {
  const { folder, state, queue, workflow, listIds } = await start();
  queue.enqueue(['a.nkapp', 'b.nkapp'], folder);
  const { requestId, items } = (await workflow.reconcile())!;
  const ids = items.map(({ id }) => id);
  const installing = workflow.install(requestId, 1, ids);
  workflow.close(requestId);
  await installing;
  expect(listIds()).toEqual(['com.example.a']);
  expect(queue.getSnapshot()).toBeUndefined();

  queue.enqueue(['b.nkapp', 'damaged.nkapp'], folder);
  const next = (await workflow.reconcile())!;
  state.host = { ...state.host! };
  await expect(workflow.install(next.requestId, 1, ids)).rejects.toThrow('install-expired');
  expect(listIds()).toEqual(['com.example.a']);
});
