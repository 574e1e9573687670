import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { bundleProgram } from '#test/bundle-program.ts';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { packageStoreLayout } from '../../constants.ts';
import { type PackageFiles, readSamplePackage, writePackage } from '../../test/packages.ts';
import { followRevocations } from '../signatures/follow-revocations.ts';
import { restoreManagedSkills } from '../skills/managed-skills.ts';
import { AppPackageManager } from './package-manager.ts';
import { AppPackageStore } from './package-store.ts';

const appId = 'com.nuvikwork.follow-ups';
const doomedWriter = bundleProgram(path.join(import.meta.dirname, 'test/doomed-writer.ts'));

async function packSample(version = '1.0.0', changes: PackageFiles = {}): Promise<string> {
  const files = await readSamplePackage();
  const manifest = JSON.parse(String(files['manifest.json']));
  const content = JSON.stringify({ ...manifest, version });
  return writePackage({ ...files, 'manifest.json': content, ...changes });
}

function createManager(root = temporaryDirectory(), injectFault = (_point: string) => {}) {
  const rootDir = path.join(root, 'store');
  const dataRoot = path.join(root, 'app-data');
  const manager = new AppPackageManager({ rootDir, dataRoot, logger: silentLogger, injectFault });
  const registryFile = path.join(rootDir, packageStoreLayout.registry);
  const transactions = path.join(rootDir, packageStoreLayout.transactions);
  return { root, rootDir, dataRoot, manager, registryFile, transactions };
}

/** Lets another process change the store, and kills it at the given point of the change. */
async function crashAt(point: string, rootDir: string, dataRoot: string): Promise<void> {
  const args = [doomedWriter, rootDir, dataRoot, point, await packSample('1.1.0'), appId];
  const writer = spawn(process.execPath, args, {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  expect(await once(writer, 'close')).toEqual([null, 'SIGKILL']);
}

describe('the package manager', () => {
  it('installs, updates and removes an application', async () => {
    const { root, rootDir, manager, dataRoot, transactions } = createManager();
    const { record } = await manager.install(await packSample());
    expect(record).toMatchObject({ appId, version: '1.0.0', managedSkills: { skills: [{}] } });
    const { skills } = await restoreManagedSkills(record.packageRoot, record.managedSkills!);
    expect(String(skills[0]?.files[0]?.content)).toContain('name: follow-ups');

    const update = await manager.install(await packSample('1.1.0'), {
      expectedInstallation: record,
    });
    expect(update).toMatchObject({
      previous: record,
      record: { version: '1.1.0', installationId: record.installationId },
    });
    const old = { expectedInstallation: record };
    await expect(manager.install(await packSample(), old)).rejects.toThrow('installation-changed');
    await expect(manager.uninstall(appId, old)).rejects.toThrow('installation-changed');

    await manager.restorePrevious(record, update.record);
    expect(await createManager(root).manager.list()).toEqual([record]);
    expect(await manager.markForDeletion()).toMatchObject({
      candidates: [update.record.packageRoot],
      remaining: true,
    });
    expect(await manager.collectGarbage()).toMatchObject({ issues: [], remaining: false });
    expect(existsSync(update.record.packageRoot)).toBe(false);

    mkdirSync(path.join(dataRoot, appId), { recursive: true });
    await manager.uninstall(appId);
    expect(readdirSync(dataRoot)).toEqual([appId]);
    const { record: again } = await manager.install(await packSample());
    // Anybody can give a file this id, and the user has allowed things only to the present application.
    const fromFile = await manager.install(await packSample('1.1.0'), { isFromFile: true });
    expect(fromFile.record.installationId).not.toBe(again.installationId);
    await manager.uninstall(appId, { removeData: true });
    expect(readdirSync(dataRoot)).toEqual([]);
    expect(await manager.list()).toEqual([]);
    expect(readdirSync(transactions)).toEqual([]);
    expect(readdirSync(rootDir)).not.toContain(packageStoreLayout.setAside);
  });

  it('keeps the installed version if the new one is refused', async () => {
    const { manager, rootDir, transactions } = createManager();
    const { record } = await manager.install(await packSample());
    const badSkill = await packSample('1.1.0', { 'resources/skills/other/SKILL.md': 'No header' });
    const refuse = () => {
      throw new Error('signed out');
    };
    await expect(manager.install(badSkill)).rejects.toThrow('requires YAML frontmatter');
    const update = await packSample('1.1.0');
    await expect(manager.install(update, { beforeCommit: refuse })).rejects.toThrow('signed out');
    await expect(manager.install(update, { assertCurrent: refuse })).rejects.toThrow('signed out');
    await expect(manager.install(update, { conflictStrategy: 'abort' })).rejects.toMatchObject({
      code: 'APP_PACKAGE_ALREADY_INSTALLED',
    });
    await expect(
      manager.install(update, { expectedArchiveSha256: '0'.repeat(64) }),
    ).rejects.toMatchObject({ code: 'APP_PACKAGE_CONFLICT' });
    expect(await manager.list()).toEqual([record]);
    expect(readdirSync(transactions)).toEqual([]);
    expect(readdirSync(path.join(rootDir, packageStoreLayout.packages))).toHaveLength(1);
  });

  it.each([
    ['install:after-package-stored', undefined],
    ['install:after-registry', '1.1.0'],
  ])('recovers from a crash of a first installation at %s', async (point, version) => {
    const { root, rootDir, dataRoot } = createManager();
    await crashAt(point, rootDir, dataRoot);
    const { manager, transactions } = createManager(root);
    const installed = await manager.list();
    expect(installed.map((record) => record.version)).toEqual(version ? [version] : []);
    expect(readdirSync(transactions)).toEqual([]);
  });

  it.each([
    ['install:after-prepared', '1.0.0'],
    ['install:after-package-stored', '1.0.0'],
    ['install:after-registry', '1.1.0'],
    ['install:after-state-committed', '1.1.0'],
    ['uninstall:after-prepared', '1.0.0'],
    ['uninstall:after-registry', undefined],
    ['uninstall:after-state-committed', undefined],
  ])('recovers from a crash at %s', async (point, version) => {
    const { root, rootDir, dataRoot, manager, transactions } = createManager();
    await manager.install(await packSample());
    const data = path.join(dataRoot, appId);
    mkdirSync(data, { recursive: true });
    await crashAt(point, rootDir, dataRoot);
    expect(readdirSync(transactions)).toHaveLength(1);

    const restarted = createManager(root).manager;
    expect(await restarted.initialize()).toEqual({ issues: [] });
    const installed = await restarted.list();
    expect(installed.map((record) => record.version)).toEqual(version ? [version] : []);
    expect(existsSync(data)).toBe(version !== undefined);
    expect(readdirSync(transactions)).toEqual([]);
    const { record } = await restarted.install(await packSample('1.2.0'));
    expect(await restarted.list()).toEqual([record]);
  });

  it('sets a journal aside that nobody can read, and goes on', async () => {
    const { root, manager, rootDir, transactions } = createManager();
    const { record } = await manager.install(await packSample());
    mkdirSync(path.join(transactions, '0123456789ab'));
    writeFileSync(path.join(transactions, '0123456789ab', 'journal.json'), '{');
    const restarted = createManager(root).manager;
    expect(await restarted.initialize()).toEqual({
      issues: [{ kind: 'set-aside', message: '无法读取安装事务日志。' }],
    });
    expect(readdirSync(path.join(rootDir, packageStoreLayout.setAside))).toHaveLength(1);
    expect(await restarted.collectGarbage()).not.toHaveProperty('skipped');
    await restarted.uninstall(record.appId);
    expect(await restarted.list()).toEqual([]);
  });

  it('keeps the data of a damaged application whose removal was interrupted', async () => {
    const { root, rootDir, dataRoot, manager, registryFile } = createManager();
    await manager.install(await packSample());
    mkdirSync(path.join(dataRoot, appId), { recursive: true });
    await crashAt('uninstall:after-prepared', rootDir, dataRoot);
    const registry = await readFile(registryFile, 'utf8');
    await writeFile(registryFile, registry.replace('"version": "1.0.0"', '"version": "2.0.0"'));
    const { issues } = await createManager(root).manager.initialize();
    expect(issues).toMatchObject([{ kind: 'set-aside', appId }, { appId }]);
    expect(readdirSync(dataRoot)).toEqual([appId]);
  });

  it('lists damaged applications apart, which can be removed or repaired', async () => {
    const { manager, registryFile } = createManager();
    const { record } = await manager.install(await packSample());
    const registry = JSON.parse(await readFile(registryFile, 'utf8'));
    const other = { ...record, manifest: { ...record.manifest, id: 'com.example.other' } };
    const outside = { ...record, packageRoot: `${record.packageRoot}/` };
    registry.apps = { [appId]: other, 'com.example.outside': outside, 'com.example.text': 'text' };
    await writeFile(registryFile, JSON.stringify(registry));
    expect(await manager.list()).toEqual([]);
    const damaged = await manager.listDamaged();
    expect(damaged.map((item) => item.appId)).toEqual(Object.keys(registry.apps));

    const [, outsideItem] = damaged;
    const stale = { ...outsideItem!, revision: 'old' };
    await expect(manager.removeDamaged(stale)).rejects.toThrow('installation-changed');
    await manager.removeDamaged(outsideItem!, undefined, { suppressBuiltinInstall: true });
    const changed = JSON.parse(await readFile(registryFile, 'utf8'));
    expect(changed).toMatchObject({
      apps: { [appId]: other, 'com.example.text': 'text' },
      builtinInstallSuppressions: ['com.example.outside'],
    });
    const repaired = await manager.install(await packSample());
    expect(await manager.list()).toEqual([repaired.record]);

    await rm(repaired.record.packageRoot, { recursive: true });
    expect(await manager.list()).toEqual([]);
    expect(await manager.listDamaged()).toMatchObject([{ appId: 'com.example.text' }, { appId }]);
  });

  it('keeps the files of damaged records until these are removed', async () => {
    const { manager, registryFile } = createManager();
    const { record } = await manager.install(await packSample());
    const intact = await readFile(registryFile, 'utf8');
    // The folder of the identity was moved for a while.
    const moved = intact.replace(record.packageRoot, `/elsewhere${record.packageRoot}`);
    await writeFile(registryFile, moved);
    expect(await manager.markForDeletion()).toMatchObject({ candidates: [] });
    await manager.collectGarbage();
    await writeFile(registryFile, intact);
    expect(await manager.list()).toEqual([record]);
  });

  it('leaves no part of an old version behind if its deletion is interrupted', async () => {
    const { root, rootDir, dataRoot, manager, transactions } = createManager();
    await manager.install(await packSample());
    const { record } = await manager.install(await packSample('1.1.0'));
    await manager.markForDeletion();
    await crashAt('collect:after-moved', rootDir, dataRoot);
    expect(await createManager(root).manager.initialize()).toEqual({ issues: [] });
    expect(readdirSync(transactions)).toEqual([]);
    const packages = path.join(rootDir, packageStoreLayout.packages);
    expect(readdirSync(packages)).toEqual([path.basename(record.packageRoot)]);
  });

  it('deletes the data of a removed application only once', async () => {
    let isFaulty = true;
    const { root, manager, dataRoot } = createManager(undefined, (point) => {
      // The files of the removal stay, as they do while another program reads them.
      if (point === 'uninstall:after-state-committed' && isFaulty) throw new Error('busy');
    });
    const data = path.join(dataRoot, appId);
    await manager.install(await packSample());
    mkdirSync(data, { recursive: true });
    await manager.uninstall(appId, { removeData: true });
    isFaulty = false;
    await manager.install(await packSample());
    mkdirSync(data);
    await manager.uninstall(appId);
    await createManager(root).manager.initialize();
    expect(existsSync(data)).toBe(true);
  });

  it('deletes data later that another program still uses', async () => {
    const { root, manager, dataRoot, transactions } = createManager(undefined, (point) => {
      if (point !== 'uninstall:after-registry') return;
      const [operation = ''] = readdirSync(transactions);
      mkdirSync(path.join(transactions, operation, 'data/in-the-way'), { recursive: true });
    });
    const data = path.join(dataRoot, appId);
    await manager.install(await packSample());
    mkdirSync(data, { recursive: true });
    writeFileSync(path.join(data, 'records.db'), 'old');
    expect(await manager.uninstall(appId, { removeData: true })).toMatchObject({ removed: true });
    const [operation = ''] = readdirSync(transactions);
    await rm(path.join(transactions, operation, 'data'), { recursive: true });

    // The next installation begins without it, and keeps its own.
    await manager.install(await packSample());
    expect(existsSync(data)).toBe(false);
    mkdirSync(data);
    await manager.uninstall(appId);
    await createManager(root).manager.initialize();
    expect(existsSync(data)).toBe(true);
  });

  it('withdraws the official origin when a key is revoked', async () => {
    const { manager } = createManager();
    const origin = { origin: 'official', kid: 'one', sourceUrl: 'https://keys.test/' } as const;
    await manager.install(await packSample(), { originVerification: origin });
    const revoke = (kid: string, sourceUrl?: string) =>
      manager.reconcileRevokedSigningKeys(new Set([kid]), sourceUrl);
    expect(await revoke('one')).toEqual([]);
    expect(await revoke('two', origin.sourceUrl)).toEqual([]);
    expect(await revoke('one', origin.sourceUrl)).toEqual([appId]);
    expect((await manager.get(appId))?.originVerification).toEqual({
      ...origin,
      origin: 'unofficial',
      reason: 'revoked-key',
    });
  });

  it('learns of keys that were revoked before and after its start', async () => {
    const { manager } = createManager();
    const sourceUrl = 'https://keys.test/';
    const revokedKids = new Set<string>();
    let announce = (_kids: readonly string[]): void => {};
    const withdrawn: (readonly string[])[] = [];
    const start = () =>
      followRevocations({
        keys: {
          getTrust: async () => ({ sourceUrl, keys: [], revokedKids }),
          onRevoked: (listener) => {
            announce = listener;
            return () => (announce = () => {});
          },
        },
        packageStore: manager,
        onWithdrawn: (appIds) => withdrawn.push(appIds),
        log: silentLogger,
      });
    const install = async (kid: string) => {
      const originVerification = { origin: 'official', kid, sourceUrl } as const;
      await manager.install(await packSample(), { originVerification });
    };
    await install('one');
    onTestFinished(start());
    revokedKids.add('one');
    announce(['one']);
    await eventually(() => withdrawn).toEqual([[appId]]);
    revokedKids.add('two');
    await install('two');
    onTestFinished(start());
    await eventually(() => withdrawn).toEqual([[appId], [appId]]);
    expect((await manager.get(appId))?.originVerification).toMatchObject({
      reason: 'revoked-key',
      kid: 'two',
    });
  });

  it('admits one writer among all processes', async () => {
    const { root, manager } = createManager();
    const { manager: other } = createManager(root);
    await other.initialize();
    const update = await packSample('1.1.0');
    let skipped: unknown[] = [];
    const installing = manager.install(await packSample(), {
      async beforeCommit() {
        skipped = [await manager.collectGarbage(), await other.collectGarbage()];
      },
    });
    const updating = installing.then(() => other.install(update));
    await Promise.all([installing, updating]);
    expect(skipped).toMatchObject([{ skipped: 'busy' }, { skipped: 'other-session' }]);
    expect(await manager.list()).toMatchObject([{ version: '1.1.0' }]);
  });
});

it('accepts packages in the layout of older stores', async () => {
  const { manager, rootDir, registryFile } = createManager();
  const { record } = await manager.install(await packSample());
  const store = new AppPackageStore(rootDir);
  const packageRoot = store.resolvePackageLocation({ layout: 'legacy-version', ...record });
  mkdirSync(path.dirname(packageRoot), { recursive: true });
  renameSync(record.packageRoot, packageRoot);
  const registry = await readFile(registryFile, 'utf8');
  await writeFile(registryFile, registry.replace(record.packageRoot, packageRoot));
  expect(await manager.list()).toEqual([{ ...record, packageRoot }]);
  await manager.install(await packSample('1.1.0'));
  expect(await manager.markForDeletion()).toMatchObject({ candidates: [packageRoot], issues: [] });
});

it('never takes over a directory that is not a package store', async () => {
  const { manager, rootDir } = createManager();
  mkdirSync(rootDir);
  writeFileSync(path.join(rootDir, 'letter.txt'), '');
  await expect(manager.initialize()).rejects.toMatchObject({
    code: 'APP_PACKAGE_ROOT_NOT_MANAGED',
  });
  expect(readdirSync(rootDir)).toEqual(['letter.txt']);
  expect(() => new AppPackageStore(' ')).toThrow('包管理器根目录不能为空。');
});

it('keeps old versions that it cannot identify, and links that look like changes', async () => {
  const { manager, rootDir, transactions, root } = createManager();
  await manager.initialize();
  const version = path.join(rootDir, packageStoreLayout.packages, '0123456789ab');
  mkdirSync(version);
  symlinkSync('/etc/hostname', path.join(version, 'manifest.json'));
  expect(await manager.markForDeletion()).toMatchObject({
    candidates: [],
    issues: [{ message: '0123456789ab: 包清单必须是普通文件，已保留。' }],
  });
  const victim = path.join(root, 'victim');
  mkdirSync(victim);
  const link = path.join(transactions, '0123456789ab');
  symlinkSync(victim, link);
  const store = new AppPackageStore(rootDir);
  await expect(store.removeTransaction(link)).rejects.toThrow('拒绝清理符号链接事务目录。');
});
