import { readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { TestInstalledApps } from '../../test/installed-apps.ts';
import { readSamplePackage, writePackage } from '../../test/packages.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import { parseExternalAppPaths, readLocalArchive } from './local-archives.ts';
import { decodeArchive, NkappPackageManagementService } from './package-management.ts';

const appId = 'com.nuvikwork.follow-ups';
const ann = { identityKey: 'ann' };

async function createService(options: object = {}) {
  const apps = new TestInstalledApps();
  const stagingRoot = temporaryDirectory();
  writeFileSync(path.join(stagingRoot, 'left-over.nkapp'), 'x');
  const service = new NkappPackageManagementService({
    stagingRoot,
    lifecycle: apps,
    packageStore: apps,
    assertUserAccess: () => {},
    verifyOrigin: async () => ({ origin: 'unofficial', reason: 'unsigned' }),
    confirmOrigin: async () => true,
    log,
    ...options,
  });
  const content = readFileSync(await writePackage(await readSamplePackage()));
  const stage = () => service.stageContent(ann, { fileName: 'a.nkapp', content });
  const listStaged = () => readdirSync(stagingRoot);
  return { apps, service, content, stage, listStaged };
}

it('installs a staged package for its owner only, and leaves no file behind', async () => {
  const { service, content, listStaged } = await createService();
  const file = { fileName: 'A.NKAPP', contentBase64: content.toString('base64') };
  const { token } = await service.stageArchive(ann, file);
  expect(listStaged()).toHaveLength(1);
  const request = { token, channel: 'local', conflictStrategy: 'abort' } as const;
  await expect(service.installStaged({ identityKey: 'bob' }, request)).rejects.toThrow(
    'The staged NKAPP package does not belong to this caller',
  );
  await service.installStaged(ann, request);
  expect(listStaged()).toEqual([]);
  expect(await service.listInstalled(ann)).toMatchObject([{ appId, format: 'nkapp-v4' }]);

  const again = await service.stageArchive(ann, file);
  await expect(
    service.installStaged(ann, { ...request, token: again.token }),
  ).rejects.toMatchObject({ code: 'APP_PACKAGE_CONFLICT' });
  // The user may decide to replace the installed version.
  await service.installStaged(ann, {
    ...request,
    token: again.token,
    conflictStrategy: 'replace',
  });
});

it('deletes a package that nobody has installed in time', async () => {
  let now = 0;
  const { service, stage, listStaged } = await createService({ now: () => now, stageTtlMs: 1000 });
  const { token } = await stage();
  now = 1000;
  await expect(service.discardStaged(ann, token)).rejects.toMatchObject({
    code: 'APP_PACKAGE_STAGE_EXPIRED',
  });
  await eventually(listStaged).toEqual([]);
});

it('asks before it installs an unsigned package of the marketplace, but not one that the user has read about', async () => {
  const { service, stage } = await createService({ confirmOrigin: async () => false });
  const { token } = await stage();
  const request = { token, conflictStrategy: 'abort' } as const;
  await expect(service.installStaged(ann, { ...request, channel: 'market' })).rejects.toMatchObject(
    { code: 'APP_PACKAGE_CANCELLED' },
  );
  await service.installStaged(ann, { ...request, channel: 'local' });
});

it('asks again if the key of a package was revoked after the user has read about it', async () => {
  const origins: OriginVerification[] = [
    { origin: 'official', kid: 'one' },
    { origin: 'unofficial', reason: 'revoked-key', kid: 'one' },
  ];
  const { service, stage } = await createService({
    verifyOrigin: async () => origins.shift(),
    confirmOrigin: async () => false,
  });
  const { token } = await stage();
  const request = { token, channel: 'local', conflictStrategy: 'abort' } as const;
  await expect(service.installStaged(ann, request)).rejects.toMatchObject({
    code: 'APP_PACKAGE_CANCELLED',
  });
});

it('stages packages again after a fault of the disk', async () => {
  const stagingRoot = path.join(temporaryDirectory(), 'staging');
  writeFileSync(stagingRoot, '');
  const { stage } = await createService({ stagingRoot });
  await expect(stage()).rejects.toThrow('EEXIST');
  rmSync(stagingRoot);
  expect(await stage()).toMatchObject({ package: { appId } });
});

it('keeps the parts of the product, and refuses what is no package', async () => {
  const { service, stage, listStaged } = await createService({ protectedAppIds: new Set([appId]) });
  const { token } = await stage();
  const refusal = { code: 'APP_PACKAGE_PROTECTED' };
  const request = { token, channel: 'local', conflictStrategy: 'replace' } as const;
  await expect(service.installStaged(ann, request)).rejects.toMatchObject(refusal);
  await expect(service.uninstall(ann, appId)).rejects.toMatchObject(refusal);
  await service.discardStaged(ann, token);
  const file = { fileName: 'a.nkapp', content: Buffer.from('no archive') };
  await expect(service.stageContent(ann, file)).rejects.toMatchObject({
    code: 'APP_PACKAGE_INVALID',
  });
  expect(listStaged()).toEqual([]);
});

it('draws another token if one is in use', async () => {
  const tokens = ['A'.repeat(32), 'a'.repeat(32), 'b'.repeat(32), 'short'];
  const { stage } = await createService({ tokenFactory: () => tokens.shift() });
  expect([(await stage()).token, (await stage()).token]).toEqual(['a'.repeat(32), 'b'.repeat(32)]);
  await expect(stage()).rejects.toThrow('tokenFactory must return a hexadecimal token');
});

it('accepts only canonical Base64', () => {
  expect(decodeArchive('eA==')).toEqual(Buffer.from('x'));
  for (const text of ['', 'eA', 'eA= =', 'eA==\n', 'eB==']) {
    expect(() => decodeArchive(text)).toThrow('The NKAPP archive payload is not valid Base64');
  }
});

it('reads a chosen package, but no link and no other file', async () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'App.NKAPP');
  writeFileSync(file, 'content');
  expect(await readLocalArchive(file)).toEqual({
    fileName: 'App.NKAPP',
    content: Buffer.from('content'),
  });
  const link = path.join(directory, 'link.nkapp');
  symlinkSync(file, link);
  const empty = path.join(directory, 'empty.nkapp');
  writeFileSync(empty, '');
  for (const other of [link, empty, directory, 'App.NKAPP', path.join(directory, 'a.zip')]) {
    await expect(readLocalArchive(other)).rejects.toMatchObject({ code: 'APP_PACKAGE_INVALID' });
  }
});

it.each<[platform: NodeJS.Platform, args: string[], found: string[]]>([
  [
    'win32',
    [
      '"C:\\a\\One.NKAPP"',
      'c:\\A\\one.nkapp',
      'D:two.nkapp',
      '\\\\pc\\share\\three.nkapp',
      'x.nkapp',
    ],
    ['c:\\A\\one.nkapp', '\\\\pc\\share\\three.nkapp', 'C:\\work\\x.nkapp'],
  ],
  [
    'darwin',
    ['--open=/a.nkapp', 'nuvikwork://x/a.nkapp', '/b/../a.nkapp', '/a.nkapp', '/a.txt', ''],
    ['/a.nkapp'],
  ],
])('finds the packages in a command line on %s', (platform, args, found) => {
  const cwd = platform === 'win32' ? 'C:\\work' : '/work';
  expect(parseExternalAppPaths(args, cwd, platform)).toEqual(found);
});
