import { readFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  NkappPackageManagementService,
  type PackageCaller,
} from '../packages/management/package-management.ts';
import { TestInstalledApps } from '../test/installed-apps.ts';
import { readSamplePackage, writePackage } from '../test/packages.ts';
import {
  type AppPackageManagement,
  AppPackageManagementBinding,
  createPackageCapability,
  toAppPackageManagement,
} from './package-management.ts';
import { sampleAppId, startTestHost, unpackSample } from './test/installed-sample.ts';

const caller = { identityKey: 'ann', appId: sampleAppId };

test('one service at a time manages packages, and learns who asks', async () => {
  const asked: unknown[] = [];
  const service: AppPackageManagement = {
    listInstalled: async () => ['notes'],
    stageArchive: async (...call) => asked.push(call),
    installStaged: async () => null,
    discardStaged: async () => null,
    uninstall: async () => null,
  };
  const binding = new AppPackageManagementBinding();
  const call = () => binding.provider.listInstalled(undefined, { caller });
  await expect(call()).rejects.toThrow('is not ready');
  binding.bind(service);
  binding.bind(service);
  expect(() => binding.bind({ ...service })).toThrow('already bound');
  expect(await call()).toEqual({ apps: ['notes'] });
  const { signal } = new AbortController();
  await binding.forSdk('2.0.0').stageArchive('archive', { caller, signal });
  expect(asked).toMatchObject([['archive', { caller, signal, sdkVersion: '2.0.0' }]]);
  binding.unbind({ ...service });
  expect(await call()).toEqual({ apps: ['notes'] });
  binding.unbind(service);
  await expect(call()).rejects.toThrow('is not ready');
});

test.runIf((await findConfinementObstacle()) === undefined)(
  'the code of a verified application manages others, if the user agrees each time',
  async () => {
    const asked: unknown[] = [];
    const user = { agrees: false };
    const ask = async (question: string, by: PackageCaller): Promise<boolean> => {
      asked.push([question, by.appId]);
      return user.agrees;
    };
    const apps = new TestInstalledApps();
    const service = new NkappPackageManagementService({
      stagingRoot: temporaryDirectory(),
      lifecycle: apps,
      packageStore: apps,
      assertUserAccess: () => {},
      verifyOrigin: async () => ({ origin: 'official' }),
      confirmOrigin: ({ manifest }, _origin, by) => ask(`install ${manifest.id}`, by),
      confirmRemoval: (appId, by) => ask(`remove ${appId}`, by),
      log,
    });
    const binding = new AppPackageManagementBinding();
    binding.bind(toAppPackageManagement(service));
    const packages = createPackageCapability({
      binding,
      identityKey: 'ann',
      isCurrent: () => true,
    });
    const { host } = await startTestHost({ capabilities: { packages } });
    const sample = await unpackSample('operation-1', {
      'dist/main.mjs':
        'export const commands = { run: ([name, request]) => nuvikwork.packages[name](request) };',
    });
    const manifest = { ...sample.manifest, permissions: ['packages.manage'] };
    const run = (name: string, request?: object) => {
      const payload = { name: 'run', input: [name, request] };
      return host.invokeInstalled(sampleAppId, { kind: 'main' }, 'runtime.command.invoke', payload);
    };
    await host.discoverInstalled({ ...sample, manifest });
    await expect(run('listInstalled')).rejects.toThrow('PERMISSION_DENIED');

    await host.forgetInstalled(sampleAppId);
    const originVerification = { origin: 'official' } as const;
    await host.discoverInstalled({ ...sample, manifest, originVerification });
    expect(await run('listInstalled')).toEqual({ apps: [] });
    const appId = 'com.example.other';
    const archive = await readFile(await writePackage(await readSamplePackage(appId)));
    const file = { fileName: 'other.nkapp', contentBase64: archive.toString('base64') };
    const staged = (await run('stageArchive', file)) as { token: string };
    expect(staged).toEqual({
      token: expect.any(String),
      package: { appId, version: expect.any(String) },
      archiveSha256: expect.any(String),
    });
    const request = { token: staged.token, conflictStrategy: 'abort' };
    await expect(run('installStaged', request)).rejects.toThrow('origin-install-cancelled');
    user.agrees = true;
    await run('installStaged', request);
    expect(await run('listInstalled')).toMatchObject({ apps: [{ appId }] });
    user.agrees = false;
    await expect(run('uninstall', { appId })).rejects.toThrow('wants to keep');
    user.agrees = true;
    await run('uninstall', { appId });
    expect(await apps.list()).toEqual([]);
    const questions = [
      `install ${appId}`,
      `install ${appId}`,
      `remove ${appId}`,
      `remove ${appId}`,
    ];
    expect(asked).toEqual(questions.map((question) => [question, sampleAppId]));
  },
);
