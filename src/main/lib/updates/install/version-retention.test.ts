import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { resolveStagedVersion } from './staged-version.ts';
import {
  cleanupBrokenDirs,
  cleanupStaleInstalling,
  cleanUpVersions,
  retryPendingCleanup,
} from './version-retention.ts';

/** Creates an install root. A broken version lacks one of its files. */
function createRoot(
  versions: Record<string, 'ready' | 'broken' | 'unrecorded'>,
  cfg: object,
): string {
  const root = temporaryDirectory();
  for (const [version, state] of Object.entries(versions)) {
    mkdirSync(path.join(root, version));
    const files = [{ path: 'node', size: 0, sha256: '0'.repeat(44) }];
    const manifest = { version, releaseLine: 'x', platform: 'x', arch: 'x', files };
    const record = { payload: JSON.stringify(manifest), signature: '' };
    if (state !== 'unrecorded')
      writeFileSync(path.join(root, version, 'manifest.json'), JSON.stringify(record));
    if (state !== 'broken') writeFileSync(path.join(root, version, 'node'), '');
  }
  writeFileSync(path.join(root, 'updater.cfg'), JSON.stringify(cfg));
  return root;
}

const versionsIn = (root: string): string[] => readdirSync(root).filter((name) => /^\d/.test(name));
const readCfg = (root: string): unknown =>
  JSON.parse(readFileSync(path.join(root, 'updater.cfg'), 'utf8'));

it('deletes what is pending, except versions that are in use', async () => {
  const root = createRoot(
    { '1.0.0': 'ready', '1.0.1': 'ready' },
    { pendingCleanup: ['../x', '1.0.0', '1.0.1'], other: 1 },
  );
  await retryPendingCleanup(root, ['1.0.1', '']);
  expect(versionsIn(root)).toEqual(['1.0.1']);
  expect(readCfg(root)).toMatchObject({ pendingCleanup: [], other: 1 });
});

it('deletes abandoned installations, except the one that may still run', async () => {
  const root = createRoot(
    { '1.0.0': 'unrecorded', '1.0.1': 'unrecorded' },
    { installingVersions: ['1.0.0', '1.0.1'] },
  );
  await cleanupStaleInstalling(root, ['1.0.1']);
  expect(versionsIn(root)).toEqual(['1.0.1']);
  expect(readCfg(root)).toMatchObject({ installingVersions: ['1.0.1'] });
});

it('deletes broken versions, but none that is being installed', async () => {
  const root = createRoot(
    { '1.0.0': 'broken', '1.0.1': 'unrecorded', '1.0.2': 'ready', '1.0.3': 'unrecorded' },
    { installingVersions: ['1.0.3'] },
  );
  await cleanupBrokenDirs(root, []);
  expect(versionsIn(root)).toEqual(['1.0.2', '1.0.3']);
});

it('keeps only the running, the next and the expected version, and one that still runs a task', async () => {
  const versions = {
    '0.9.8': 'ready',
    '0.9.9': 'ready',
    '1.0.0': 'ready',
    '1.0.1': 'ready',
    '1.0.2': 'ready',
    '1.0.3': 'broken',
  } as const;
  const root = createRoot(versions, { currentVersion: '1.0.2' });
  const program = path.join(root, '0.9.9', 'services.js');
  writeFileSync(program, 'setTimeout(() => {}, 60_000)');
  const services = spawn(process.execPath, [program]);
  onTestFinished(() => void services.kill());
  await once(services, 'spawn');
  await cleanUpVersions(root, ['1.0.1', '1.0.3']);
  expect(versionsIn(root)).toEqual(['0.9.9', '1.0.1', '1.0.2', '1.0.3']);
  const unknown = createRoot(versions, {});
  await cleanUpVersions(unknown, []);
  expect(versionsIn(unknown)).toHaveLength(6);
  expect(existsSync(path.join(root, '.removed-1.0.0'))).toBe(false);
});

it('makes room on a full disk, also where an update was interrupted', async () => {
  const root = createRoot({ '1.0.0': 'ready', '1.0.1': 'ready' }, { currentVersion: '1.0.1' });
  for (const name of ['.staging', '.removed-0.9.9']) {
    mkdirSync(path.join(root, name));
    writeFileSync(path.join(root, name, 'node'), '');
  }
  // Writing to this device fails as on a full disk, and SQLite cannot write a journal there either.
  symlinkSync('/dev/full', path.join(root, 'updater.cfg.tmp'));
  for (const lock of ['.updater.lock', '.updater.cfg.lock'])
    mkdirSync(path.join(root, `${lock}-journal`));
  await cleanUpVersions(root, []);
  expect(readdirSync(root).filter((name) => !name.includes('lock'))).toEqual([
    '1.0.1',
    'updater.cfg',
  ]);
});

it.each([
  ['win32', { currentVersion: '1.0.1' }, '1.0.1'],
  ['win32', { currentVersion: '1.0.0' }, null],
  ['win32', { currentVersion: '1.0.2' }, null],
  ['win32', { currentVersion: '1.0.1', installingVersions: ['1.0.1'] }, null],
  ['darwin', { currentVersion: '1.0.0', stagedVersion: '1.0.1' }, '1.0.1'],
  ['darwin', { currentVersion: '1.0.0' }, '1.0.9'],
  ['linux', { currentVersion: '1.0.1' }, '1.0.1'],
  ['linux', {}, '1.0.9'],
])('on %s, %o stages %s', (platform, cfg, staged) => {
  const installRoot = createRoot({ '1.0.0': 'ready', '1.0.1': 'ready', '1.0.2': 'broken' }, cfg);
  const options = { installRoot, runningVersion: '1.0.0', readyVersion: '1.0.9', platform };
  expect(resolveStagedVersion(options)).toBe(staged);
});
