import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { untilAborted } from '#shared/async/abort.ts';
import { CodedError } from '#shared/errors.ts';
import { silentLogger } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DELETION_MARK_FILE } from '../../constants.ts';
import { type PackageFiles, readSamplePackage, writePackage } from '../../test/packages.ts';
import { AppPackageManager } from '../store/package-manager.ts';
import { AppCatalog } from '../../views/app-catalogs.ts';
import type { InstalledAppHost } from './app-host-port.ts';
import type { InstalledCatalogEntry } from './catalogs.ts';
import { assertRuntimeCompatibility, describeLaunchFailure } from './compatibility.ts';
import { AppPackageLifecycle } from './package-lifecycle.ts';

const appId = 'com.nuvikwork.follow-ups';

async function packSample(changes: Record<string, unknown> = {}, files: PackageFiles = {}) {
  const sample = await readSamplePackage();
  const manifest = JSON.parse(String(sample['manifest.json']));
  const content = JSON.stringify({ ...manifest, ...changes });
  return writePackage({ ...sample, 'manifest.json': content, ...files });
}

type Options = ConstructorParameters<typeof AppPackageLifecycle>[0];

/** Starts the lifecycle on a directory, as the application does. The host only notes what it is told. */
function start(root = temporaryDirectory(), options: Partial<Options> = {}, crashPoint = '') {
  const calls: string[] = [];
  /** Fails a call once it is named here. */
  const failures = new Map<string, Error>();
  const note = async (call: string): Promise<void> => {
    calls.push(call);
    const failure = failures.get(call);
    if (failure) throw failure;
  };
  const runtime: InstalledAppHost = {
    discoverInstalled: ({ version }) => note(`discover ${version}`),
    initializeInstalled: ({ version }) => note(`initialize ${version}`),
    ensureInstalled: ({ version }) => note(`ensure ${version}`),
    quiesceInstalled: async () => {},
    stopInstalled: (_appId, reason) => note(`stop ${reason}`),
    forgetInstalled: () => note('forget'),
    recordStartupUpdate: (baseline, record) =>
      void calls.push(`updated ${baseline.version} to ${record.version}`),
  };
  const packageStore = new AppPackageManager({
    rootDir: path.join(root, 'store'),
    dataRoot: path.join(root, 'app-data'),
    logger: silentLogger,
    injectFault: (point) => {
      if (point === crashPoint) throw new Error('crash');
    },
  });
  const stateDirectory = path.join(root, 'state');
  const lifecycle = new AppPackageLifecycle({
    packageStore,
    runtime,
    logger: silentLogger,
    stateDirectory,
    ...options,
  });
  onTestFinished(() => lifecycle.stop('test'));
  const takeCalls = (): string[] => calls.splice(0);
  const launch = () => lifecycle.managementSnapshot.items.map((item) => item.launch);
  return { root, lifecycle, runtime, packageStore, failures, takeCalls, launch };
}

it('starts an installed application again, unless the user has disabled it', async () => {
  const { root, lifecycle, takeCalls, launch } = start();
  expect(await lifecycle.initialize()).toMatchObject({ installedApps: [], failures: [] });
  expect(existsSync(path.join(root, 'state'))).toBe(false);
  const { record, warnings } = await lifecycle.install(await packSample());
  expect(warnings).toEqual([]);
  expect(takeCalls()).toEqual(['initialize 1.0.0', 'discover 1.0.0']);
  expect(lifecycle.installedCatalog.read()).toMatchObject({
    status: 'ready',
    entries: [{ appId, available: true, workbench: { viewId: 'list' } }],
  });
  expect(lifecycle.sidebarCatalog.read().entries).toMatchObject([{ appId, viewId: 'list' }]);
  expect(launch()).toEqual([{ status: 'ready' }]);
  expect(lifecycle.managementSnapshot.items[0]?.iconUrl).toMatch(/^data:image\/svg/);

  const second = start(root);
  expect(await second.lifecycle.initialize()).toMatchObject({ installedApps: [record] });
  expect(second.takeCalls()).toEqual(['discover 1.0.0']);
  await second.lifecycle.disable(appId);
  await second.lifecycle.disable(appId);
  expect(second.takeCalls()).toEqual(['stop nkapp-disabled', 'forget']);
  expect(second.launch()).toEqual([{ status: 'unavailable', reason: 'disabled' }]);
  expect(second.lifecycle.sidebarCatalog.read().entries).toEqual([]);

  const third = start(root);
  await third.lifecycle.initialize();
  // An update does not switch it on either.
  await third.lifecycle.install(await packSample({ version: '1.1.0' }));
  expect(third.takeCalls()).toEqual([]);
  await third.lifecycle.enable(appId);
  expect(third.takeCalls()).toEqual(['discover 1.1.0']);
  expect(third.launch()).toEqual([{ status: 'ready' }]);
  await third.lifecycle.uninstall(appId);
  expect(third.lifecycle.managementSnapshot.items).toEqual([]);
  await eventually(() => existsSync(record.packageRoot)).toBe(false);
});

it('says where applications cannot run', async () => {
  const installedCatalog = new AppCatalog<InstalledCatalogEntry>();
  installedCatalog.markUnsupported();
  const { lifecycle } = start(undefined, { installedCatalog });
  await lifecycle.initialize();
  expect(lifecycle.managementSnapshot.status).toBe('unsupported');
});

it('puts the previous version back if an update does not start', async () => {
  const { root, lifecycle, packageStore, failures, takeCalls, launch } = start();
  await lifecycle.install(await packSample());
  takeCalls();
  failures.set('discover 1.1.0', new Error('no tools'));
  const update = await packSample({ version: '1.1.0' });
  await expect(lifecycle.install(update)).rejects.toThrow('no tools');
  expect(takeCalls()).toEqual([
    'stop nkapp-update',
    'forget',
    'discover 1.1.0',
    'stop nkapp-install-activation-failed',
    'forget',
    'discover 1.0.0',
  ]);
  expect(launch()).toEqual([{ status: 'ready' }]);
  expect(await packageStore.get(appId)).toMatchObject({ version: '1.0.0' });

  const installStartupUpdates = async () => [await second.packageStore.install(update)];
  const second = start(root, { installStartupUpdates });
  second.failures.set('discover 1.1.0', new Error('no tools'));
  const report = await second.lifecycle.initialize();
  expect(report.failures).toEqual([{ appId, error: 'no tools' }]);
  expect(second.takeCalls().at(-1)).toBe('discover 1.0.0');
  expect(second.launch()).toEqual([{ status: 'ready' }]);

  const third = start(root, {
    installStartupUpdates: async () => [await third.packageStore.install(update)],
  });
  await third.lifecycle.initialize();
  expect(third.takeCalls()).toEqual(['updated 1.0.0 to 1.1.0', 'discover 1.1.0']);
});

it('keeps an application whose first start fails, and starts it when the user tries again', async () => {
  const { root, lifecycle, failures, launch } = start();
  failures.set('initialize 1.0.0', new Error('RUNTIME_VERSION_UNSUPPORTED: update first'));
  const { record, warnings } = await lifecycle.install(await packSample());
  expect(warnings).toEqual(['activation-failed']);
  expect(launch()).toEqual([{ status: 'unavailable', reason: 'incompatible' }]);
  expect(lifecycle.getActivationFailure(appId, record.operationId)).toBe('incompatible');
  await expect(lifecycle.enable(appId)).rejects.toThrow('update first');

  const second = start(root);
  const { failures: problems } = await second.lifecycle.initialize();
  expect(problems[0]?.error).toContain('explicitly enable to retry');
  second.takeCalls();
  await second.lifecycle.enable(appId);
  expect(second.takeCalls()).toEqual(['initialize 1.0.0', 'discover 1.0.0']);
});

it('says that an application does not run if an update did not help', async () => {
  const { lifecycle, packageStore, failures, launch } = start();
  const unavailable = [{ status: 'unavailable', reason: 'activation-failed' }];
  for (const version of ['1.0.0', '1.1.0', '1.2.0']) {
    failures.set(`discover ${version}`, new Error('no tools'));
  }
  const { record } = await lifecycle.install(await packSample());
  const update = await packSample({ version: '1.1.0' });
  await expect(lifecycle.install(update)).rejects.toThrow('no tools');
  expect(launch()).toEqual(unavailable);

  // The files of the installed version are gone, so it cannot come back.
  await rm(record.packageRoot, { recursive: true });
  const repaired = await lifecycle.install(await packSample({ version: '1.2.0' }));
  expect(repaired.warnings).toEqual(['activation-failed']);
  expect(launch()).toEqual(unavailable);
  expect(await packageStore.list()).toEqual([repaired.record]);
});

it('still initialises an application whose installation was interrupted', async () => {
  const { root, lifecycle } = start(undefined, {}, 'install:after-registry');
  await expect(lifecycle.install(await packSample())).rejects.toThrow('crash');
  const second = start(root);
  await second.lifecycle.initialize();
  expect(second.launch()).toEqual([{ status: 'unavailable', reason: 'activation-failed' }]);
  await second.lifecycle.enable(appId);
  expect(second.takeCalls()).toContain('initialize 1.0.0');
});

it('waits with applications while connectors are suspended or access is missing', async () => {
  const access = { isGranted: true };
  const { lifecycle, failures, takeCalls, launch } = start(undefined, {
    assertInstalledAccess: () => {
      if (!access.isGranted) throw new Error('not yours');
    },
  });
  failures.set('discover 1.0.0', new CodedError('APP_PROJECTION_DEFERRED'));
  const runtime = { main: { scope: 'installation', activation: 'startup' }, minVersion: '1.0.0' };
  await lifecycle.install(await packSample({ runtime }));
  expect(launch()).toEqual([{ status: 'pending', reason: 'pending' }]);
  await lifecycle.disable(appId);
  await lifecycle.enable(appId);
  expect(launch()).toEqual([{ status: 'pending', reason: 'pending' }]);
  failures.clear();
  await lifecycle.reconcile();
  expect(takeCalls().slice(-2)).toEqual(['discover 1.0.0', 'ensure 1.0.0']);
  access.isGranted = false;
  await lifecycle.reconcile();
  expect(takeCalls()).toEqual(['stop nkapp-access-withdrawn', 'forget']);
  access.isGranted = true;
  await lifecycle.reconcile();
  expect(launch()).toEqual([{ status: 'ready' }]);
  failures.set('stop nkapp-disabled', new Error('still busy'));
  await expect(lifecycle.disable(appId)).rejects.toThrow('still busy');
  expect(launch()).toEqual([{ status: 'ready' }]);
});

it('takes the rights of a revoked key from an application that runs', async () => {
  const { lifecycle, runtime, packageStore, takeCalls } = start();
  const origins: unknown[] = [];
  runtime.discoverInstalled = async ({ originVerification }) =>
    void origins.push(originVerification);
  const source = { kid: 'one', sourceUrl: 'https://keys.example' };
  const originVerification = { origin: 'official', ...source } as const;
  await lifecycle.install(await packSample(), { originVerification });
  await lifecycle.reconcile();
  takeCalls();
  await packageStore.reconcileRevokedSigningKeys(new Set(['one']), source.sourceUrl);
  await lifecycle.reconcile();
  await lifecycle.reconcile();
  expect(takeCalls()).toEqual(['stop nkapp-origin-changed', 'forget']);
  expect(origins).toEqual([
    originVerification,
    { origin: 'unofficial', reason: 'revoked-key', ...source },
  ]);
});

it('does not wait for the code of an application when the identity leaves', async () => {
  const { lifecycle, runtime } = start();
  let leaving: Promise<void> | undefined;
  runtime.initializeInstalled = async (_record, _request, signal) => {
    leaving = lifecycle.stop('identity-left');
    await untilAborted(new Promise(() => {}), signal);
  };
  expect(await lifecycle.install(await packSample())).toMatchObject({
    warnings: ['activation-failed'],
  });
  await leaving;
});

it('keeps applications usable, but switched off, if nobody can tell which of them the user has disabled', async () => {
  const { root, lifecycle } = start();
  await lifecycle.install(await packSample());
  await lifecycle.stop('quit');
  for (const name of readdirSync(path.join(root, 'state'))) {
    writeFileSync(path.join(root, 'state', name), '{');
  }
  const second = start(root);
  await second.lifecycle.initialize();
  expect(second.takeCalls()).toEqual([]);
  expect(second.launch()).toEqual([{ status: 'unavailable', reason: 'disabled' }]);
  await second.lifecycle.enable(appId);
  expect(second.launch()).toEqual([{ status: 'ready' }]);
});

it('refuses what must not happen, before anything is stopped', async () => {
  const other = start();
  await other.lifecycle.install(await packSample());
  other.takeCalls();
  const stale = { expectedInstallation: { installationId: 'old', operationId: 'old' } };
  const protectedAppIds = new Set([appId]);
  const { lifecycle, takeCalls } = start(undefined, { protectedAppIds });
  await lifecycle.install(await packSample());
  takeCalls();
  for (const change of [lifecycle.disable(appId), lifecycle.uninstall(appId)]) {
    await expect(change).rejects.toMatchObject({ code: 'APP_PACKAGE_PROTECTED' });
  }
  await expect(other.lifecycle.uninstall(appId, stale)).rejects.toThrow('installation-changed');
  expect(other.takeCalls()).toEqual([]);
  const damaged = { appId: 'com.example.other', revision: 'old' };
  await expect(lifecycle.removeDamaged(damaged)).rejects.toThrow('installation-changed');
  await expect(lifecycle.enable('com.example.other')).rejects.toThrow('NKAPP is not installed');
  const newer = await packSample({
    version: '2.0.0',
    runtime: { main: { scope: 'installation' }, minVersion: '99.0.0' },
  });
  await expect(lifecycle.install(newer)).rejects.toThrow('needs runtime 99.0.0');
  await expect(lifecycle.install(newer, { verifyOrigin: true })).rejects.toThrow(
    'origin-confirmation-unavailable',
  );
  expect(takeCalls()).toEqual([]);
  await lifecycle.stop('quit');
  expect(takeCalls()).toEqual(['stop quit', 'forget']);
  await expect(lifecycle.enable(appId)).rejects.toThrow('lifecycle has already stopped');
});

it.each([true, false])('marks old versions only where applications are on: %s', async (isOn) => {
  const { lifecycle } = start(undefined, { isPlatformEnabled: () => isOn });
  const { record } = await lifecycle.install(await packSample());
  await lifecycle.uninstall(appId);
  await lifecycle.stop('quit');
  expect(existsSync(path.join(record.packageRoot, DELETION_MARK_FILE))).toBe(isOn);
});

it('tells whether a failure means that the application does not fit', () => {
  const describe = (message: string) => describeLaunchFailure('one', new Error(message));
  expect(describe('The App Runtime has timed out')).toMatchObject({ reason: 'activation-failed' });
  expect(describe('RUNTIME_ODD: no')).toMatchObject({ reason: 'incompatible' });
  expect(describe('RUNTIME_ODD: no')).not.toHaveProperty('compatibilityReason');
  expect(describe(`RUNTIME_MANIFEST_UNSUPPORTED: ${'x'.repeat(5000)}`)).toMatchObject({
    compatibilityReason: 'RUNTIME_MANIFEST_UNSUPPORTED',
    message: expect.stringMatching(/^.{2048}$/),
  });
  expect(() => assertRuntimeCompatibility({ type: 'other' })).toThrow(
    'RUNTIME_MANIFEST_UNSUPPORTED',
  );
});
