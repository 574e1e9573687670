import { execFile } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test, vi } from 'vitest';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { pathManager } from '#main/lib/data/paths/path-manager.ts';
import { bundleProgram } from '#test/bundle-program.ts';
import { openTestDatabase } from '#test/database.ts';
import { silentLogger } from '#shared/logger.ts';
import type { WorkbenchInstallProgress } from '#shared/workbenches/records.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readWorkbenchPackage } from '../manifest.ts';
import { getExternalRovodizeDir, stagingRootOf } from '../paths.ts';
import { workbenchRegistry as registry } from '../registry.ts';
import { connectWorkbenchRuntime } from '../runtime-port.ts';
import {
  samplePackage,
  useWorkbenchHome,
  writePackage,
  zipPackage,
} from '../test/workbench-packages.ts';
import type { WorkbenchRuntimePort } from '../types.ts';
import { VadavorInstallLock } from './install-lock.ts';
import { createInstallProgressReporter, VadavorInstallProgressHub } from './install-progress.ts';
import { queryVadavorInstallStatus } from './install-status.ts';
import { VadavorLocalInstallService } from './local-install-service.ts';
import { renameDirWithRetry, stagePackage, swapPackage } from './package-swap.ts';
import { recoverInterruptedSwaps } from './recovery.ts';

const log = silentLogger;
const updater = bundleProgram(path.join(import.meta.dirname, '../test/killed-update.ts'));

useWorkbenchHome();

function openInstaller(runtime: Partial<WorkbenchRuntimePort> = {}) {
  openTestDatabase();
  const outcomes: object[] = [];
  const port = {
    teardownVadavorRuntime: vi.fn<WorkbenchRuntimePort['teardownVadavorRuntime']>(async () => {}),
    ...runtime,
  };
  const hub = new VadavorInstallProgressHub(log);
  const service = new VadavorLocalInstallService({
    registry,
    getRuntime: () => port,
    lock: new VadavorInstallLock(log),
    hub,
    track: (outcome) => void outcomes.push(outcome),
    log,
  });
  const install = (manifest = {}, files = {}) =>
    service.installFromLocalZip({ zipPath: zipPackage({ ...samplePackage(manifest), ...files }) });
  return { service, install, outcomes, port, hub };
}

const versionOf = (id = 'notes') => registry.get(id)?.manifest.version;

test('a package is installed from an archive, updated in place and removed with its data', () =>
  runWithTestIdentity(async () => {
    const { service, install, outcomes, port, hub } = openInstaller();
    const events: WorkbenchInstallProgress[] = [];
    hub.subscribe((event) => events.push(event));
    const wrapped = zipPackage(samplePackage(), 'notes-main');
    await service.installFromLocalZip({ zipPath: wrapped, taskId: 'first' });
    expect(events.at(-1)).toMatchObject({ taskId: 'first', percent: 100, status: 'success' });
    const percents = events.map(({ percent }) => percent);
    expect(percents).toEqual(percents.toSorted((a, b) => a - b));
    const { directory, config } = registry.get('notes')!;
    expect(config.mcp?.security?.network).toEqual({ mode: 'none' });

    writeFileSync(path.join(directory, '.runtime-state.json'), 'kept');
    writeFileSync(path.join(directory, 'old-file'), '');
    await registry.setEnabled('notes', false);
    expect(await install({ version: '1.10.0' })).toMatchObject({ fromVersion: '1.0.0' });
    expect(registry.get('notes')).toMatchObject({
      enabled: false,
      manifest: { version: '1.10.0' },
    });
    expect(readFileSync(path.join(directory, '.runtime-state.json'), 'utf8')).toBe('kept');
    expect(existsSync(path.join(directory, 'old-file'))).toBe(false);
    const target = { vadavorId: 'notes', targetVersion: '1.9.0' };
    const unknown = { vadavorId: 'other' };
    expect(await queryVadavorInstallStatus([target, target, unknown], registry)).toMatchObject([
      { installed: true, updatable: true, needsUpdate: false, source: 'discovered' },
      { installed: false, updatable: false, installedVersion: null, source: null },
    ]);

    await service.uninstallVadavor({ vadavorId: 'notes' });
    expect(registry.list()).toEqual([]);
    expect(readdirSync(getExternalRovodizeDir())).toEqual([]);
    expect(port.teardownVadavorRuntime).toHaveBeenLastCalledWith('notes', {
      clearPersistedState: true,
    });
    await expect(service.uninstallVadavor({ vadavorId: 'notes' })).rejects.toThrow(
      'VADAVOR_NOT_INSTALLED',
    );
    expect(outcomes).toMatchObject([
      { operation: 'install', toVersion: '1.0.0' },
      { operation: 'update', fromVersion: '1.0.0', toVersion: '1.10.0' },
      { operation: 'uninstall' },
      { operation: 'uninstall', errorCode: 'VADAVOR_NOT_INSTALLED' },
    ]);
  }, 'first'));

test('what cannot be used never replaces the installed version', () =>
  runWithTestIdentity(async () => {
    let isBroken = false;
    const { service, install } = openInstaller({
      async activate() {
        if (isBroken) throw new Error('does not start');
      },
    });
    await install();
    await install({ id: 'other', mcp: { serverName: 'other', bundleFile: 'dist/notes.mjs' } });
    const broken: [manifest: object, error: string][] = [
      [{ mcp: { serverName: 'notes', bundleFile: 'missing.mjs' } }, 'invalid declared path'],
      [{ ui: { entry: '../../x', resourceUris: ['ui://x'] } }, 'invalid declared path'],
      [{ mcp: { serverName: 'other', bundleFile: 'dist/notes.mjs' } }, 'already uses'],
      [{ id: '../notes' }, 'VADAVOR_ZIP_INVALID'],
    ];
    for (const [manifest, error] of broken) {
      await expect(install({ version: '2.0.0', ...manifest })).rejects.toThrow(error);
    }
    isBroken = true;
    await expect(install({ version: '2.0.0' })).rejects.toThrow('does not start');
    expect(versionOf()).toBe('1.0.0');
    const zipPath = zipPackage(samplePackage());
    const wrong = service.updateFromLocalZip({ vadavorId: 'other', zipPath });
    await expect(wrong).rejects.toThrow('VADAVOR_ID_MISMATCH');
    await expect(service.assertValidZipPath('package.zip')).rejects.toThrow(
      'VADAVOR_ZIP_NOT_FOUND',
    );
    const damaged = path.join(temporaryDirectory(), 'package.zip');
    writeFileSync(damaged, 'PK');
    const installDamaged = service.installFromLocalZip({ zipPath: damaged });
    await expect(installDamaged).rejects.toThrow('VADAVOR_ZIP_INVALID');
    const text = path.join(temporaryDirectory(), 'package.txt');
    writeFileSync(text, '');
    await expect(service.assertValidZipPath(text)).rejects.toThrow('VADAVOR_ZIP_INVALID');
  }, 'second'));

test('a package from a file may reach only what the user has agreed to', () =>
  runWithTestIdentity(async () => {
    const { service } = openInstaller();
    const zipOf = (allowedHosts: string[], apiPaths: string[]) => {
      const network = { mode: 'allowlist', allowedHosts };
      const code = { serverName: 'notes', bundleFile: 'dist/notes.mjs' };
      return zipPackage(samplePackage({ mcp: { ...code, network, apiPaths } }));
    };
    const zipPath = zipOf(['a.example'], ['/v1/notes']);
    const { access, name } = await service.inspectLocalZip(zipPath);
    expect({ access, name }).toEqual({
      access: { servers: ['a.example'], apiPaths: ['/v1/notes'] },
      name: 'Notes',
    });
    const changed = zipOf(['a.example', 'evil.example'], ['/v1/notes']);
    for (const request of [{ zipPath }, { zipPath: changed, access }]) {
      const installing = service.installFromLocalZip(request);
      await expect(installing).rejects.toThrow('VADAVOR_PREVIEW_VERSION_CHANGED');
    }
    expect(versionOf()).toBeUndefined();
    await service.installFromLocalZip({ zipPath, access });
    expect(versionOf()).toBe('1.0.0');
  }, 'agreeing'));

test('removing keeps the package if its data cannot be deleted, and a linked folder in any case', () =>
  runWithTestIdentity(async () => {
    const teardown = vi.fn<WorkbenchRuntimePort['teardownVadavorRuntime']>(async (_id, options) => {
      if (options.clearPersistedState) throw new Error('busy');
    });
    const { service, install } = openInstaller({ teardownVadavorRuntime: teardown });
    await install();
    await expect(service.uninstallVadavor({ vadavorId: 'notes' })).rejects.toThrow('busy');
    await registry.refresh();
    expect(versionOf()).toBe('1.0.0');

    teardown.mockResolvedValue();
    const linked = writePackage(temporaryDirectory(), samplePackage({ id: 'own', mcp: undefined }));
    const link = path.join(getExternalRovodizeDir(), 'own');
    symlinkSync(linked, link);
    await registry.refresh();
    await expect(install({ id: 'own', mcp: undefined })).rejects.toThrow('VADAVOR_NOT_MANAGED');
    await service.uninstallVadavor({ vadavorId: 'own' });
    expect(lstatSync(link, { throwIfNoEntry: false })).toBeUndefined();
    expect(existsSync(path.join(linked, 'manifest.json'))).toBe(true);
  }, 'third'));

test('a package never takes the place or the rights of another one', () =>
  runWithTestIdentity(async () => {
    const origins = ['https://crm.example'];
    const seen: unknown[] = [];
    let isBroken = false;
    const { install } = openInstaller({
      // The application may be killed here, and then the next start finds this.
      async teardownVadavorRuntime() {
        await registry.refresh();
        const { manifest, allowedOrigins } = registry.get('notes') ?? {};
        seen.push([manifest?.version, allowedOrigins]);
      },
      async activate() {
        if (isBroken) throw new Error('does not start');
      },
    });
    await install();
    registry.setAllowedOrigins('notes', origins);
    await registry.refresh();
    isBroken = true;
    await expect(install({ version: '1.5.0' })).rejects.toThrow('does not start');
    expect(registry.get('notes')?.allowedOrigins).toEqual(origins);
    isBroken = false;
    await install({ version: '2.0.0' });
    expect(seen.at(-1)).toEqual(['2.0.0', []]);

    const other = { mcp: undefined, ui: undefined };
    // Some file systems take both for the same folder.
    await expect(install({ id: 'Notes', ...other })).rejects.toThrow('already uses');
    writePackage(path.join(getExternalRovodizeDir(), 'mine'), samplePackage({ id: 'x', ...other }));
    await registry.refresh();
    await expect(install({ id: 'mine', ...other })).rejects.toThrow('already uses');
    expect(registry.get('x')).toBeDefined();
  }, 'fifth'));

test('a package that is switched off ends', () =>
  runWithTestIdentity(async () => {
    await openInstaller().install();
    const teardownVadavorRuntime = vi.fn<WorkbenchRuntimePort['teardownVadavorRuntime']>();
    onTestFinished(connectWorkbenchRuntime({ teardownVadavorRuntime }));
    await registry.setEnabled('notes', false);
    expect(teardownVadavorRuntime).toHaveBeenCalledWith('notes', { clearPersistedState: false });
  }, 'sixth'));

test('an update that is killed at any moment leaves one whole version', async () => {
  const moments = {
    'before:1': '1.0.0',
    'after:1': '1.0.0',
    'before:2': '1.0.0',
    'after:2': '2.0.0',
    activate: '2.0.0',
  };
  const listFiles = (directory: string): Set<string> =>
    new Set(readdirSync(directory, { recursive: true, encoding: 'utf8' }));
  const outcomes = Object.keys(moments).map(async (killAt) => {
    const home = temporaryDirectory();
    const root = path.join(home, 'rovodize');
    const target = writePackage(path.join(root, 'notes'), samplePackage());
    const next = writePackage(path.join(home, 'next'), samplePackage({ version: '2.0.0' }));
    const args = [updater, root, target, next, killAt];
    await expect(promisify(execFile)(process.execPath, args)).rejects.toMatchObject({
      signal: 'SIGKILL',
    });
    await recoverInterruptedSwaps(root, null, log);
    expect(listFiles(target)).toEqual(listFiles(next));
    expect([readdirSync(root), readdirSync(stagingRootOf(root))]).toEqual([['notes'], []]);
    return [killAt, (await readWorkbenchPackage(target)).manifest.version];
  });
  expect(Object.fromEntries(await Promise.all(outcomes))).toEqual(moments);
}, 60_000);

test('a version that an update could not put back outlives the next failed update', async () => {
  const home = temporaryDirectory();
  const root = path.join(home, 'rovodize');
  const target = path.join(root, 'notes');
  const staged = stagePackage(root, target);
  writePackage(staged.previous, samplePackage());
  const next = writePackage(path.join(home, 'next'), samplePackage({ version: '2.0.0' }));
  const activate = () => Promise.reject(new Error('does not start'));
  const deps = { log, refresh: async () => {} };
  await expect(swapPackage(next, staged, activate, deps)).rejects.toThrow('does not start');
  expect((await readWorkbenchPackage(target)).manifest.version).toBe('1.0.0');
});

test('a removal that was cut off is finished, so that no later package finds the data', () =>
  runWithTestIdentity(async () => {
    openTestDatabase();
    const { identityKey } = requireChatIdentityScope();
    const { userDataPath } = pathManager.getIdentityWorkbenchRoots(identityKey);
    const staged = path.join(stagingRootOf(getExternalRovodizeDir()), 'notes');
    writePackage(path.join(staged, 'removed'), samplePackage());
    writePackage(userDataPath, { 'notes/records.db': '', 'other/records.db': '' });
    await registry.init();
    expect(registry.list()).toEqual([]);
    expect([readdirSync(userDataPath), existsSync(staged)]).toEqual([['other'], false]);
  }, 'seventh'));

test('a busy directory is renamed after a while, and other failures are final', async () => {
  const failures = ['EBUSY', 'EPERM'];
  const warn = vi.fn<(message: string) => void>();
  const rename = async (): Promise<void> => {
    const code = failures.shift();
    if (code) throw Object.assign(new Error(code), { code });
  };
  const deps = { log: { ...log, warn }, rename, renameDelaysMs: [1, 1] };
  await renameDirWithRetry('a', 'b', deps, 'publish');
  expect(warn).toHaveBeenCalledTimes(2);
  failures.push('EBUSY', 'EBUSY', 'EBUSY');
  await expect(renameDirWithRetry('a', 'b', deps, 'publish')).rejects.toThrow('EBUSY');
  failures.push('ENOSPC');
  await expect(renameDirWithRetry('a', 'b', deps, 'publish')).rejects.toThrow('ENOSPC');
});

test('a second change of a package is refused while one runs, except for its own steps', () =>
  runWithTestIdentity(async () => {
    const lock = new VadavorInstallLock(log);
    let finish = (_result: string): void => {};
    const work = new Promise<string>((resolve) => (finish = resolve));
    const first = lock.run('notes', () => lock.run('notes', () => work));
    await expect(lock.run('notes', async () => {})).rejects.toThrow('VADAVOR_INSTALL_IN_PROGRESS');
    await lock.run('other', async () => {});
    finish('done');
    expect(await first).toBe('done');
    expect(lock.isRunning('notes')).toBe(false);
  }, 'fourth'));

test('windows see the progress of their own identity only, also if they open late', () => {
  const hub = new VadavorInstallProgressHub(log);
  const seen: Record<string, string[]> = { ana: [], li: [] };
  const listen = (name: string) =>
    hub.subscribe(({ phase, percent, status }) =>
      seen[name]!.push(`${phase} ${percent} ${status}`),
    );
  const request = {
    taskId: 't',
    vadavorId: 'notes',
    operation: 'install',
    withDownload: true,
  } as const;
  runWithTestIdentity(() => {
    const reporter = createInstallProgressReporter(request, hub);
    reporter.reportPhase('install', 50);
    listen('ana');
    reporter.reportPhase('extract', 10);
    runWithTestIdentity(() => {
      listen('li');
      // This installation belongs to somebody who has left.
      reporter.reportPhase('install', 80);
    }, 'li');
    reporter.fail('VADAVOR_DOWNLOAD_FAILED');
    reporter.succeed();
  }, 'ana');
  expect(seen).toEqual({
    ana: ['install 93 running', 'extract 93 running', 'install 97 error'],
    li: [],
  });
});
