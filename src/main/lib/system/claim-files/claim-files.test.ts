import {
  appendFileSync,
  chmodSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { runProgram } from '#main/lib/system/run-program.ts';
import { delay } from '#shared/async/abort.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readBoundedFile, readBoundedFileSync } from './bounded-read.ts';
import { isClaimPathWithin } from './path-key.ts';
import { publishClaimFileSync } from './publish-file.ts';
import { withClaimReadTimeout } from './read-timeout.ts';
import {
  assertClaimPhysicalDirectoryAsync,
  claimFilesystemFailure,
  readClaimPhysicalStat,
  readClaimRegularFileStat,
  readClaimRegularFileStatAsync,
  readDirectoryBounded,
} from './regular-file.ts';
import {
  assertClaimPhysicalDirectory,
  bindClaimSourceRoot,
  matchesClaimSourceRootLocation,
  resolveClaimSourcePath,
} from './source-root.ts';
import {
  removeClaimPhysicalDirectory,
  restoreClaimDirectoryRemovalPermissions,
} from './remove-directory.ts';
import { writeClaimFileSync } from './write-file.ts';

const always = () => {};

describe('a root behind a link', () => {
  /** Creates `link/root`, which resolves to `real/root`. */
  function linkedRoot() {
    const directory = temporaryDirectory();
    const [real, link] = [path.join(directory, 'real'), path.join(directory, 'link')];
    mkdirSync(path.join(real, 'root/data'), { recursive: true });
    symlinkSync(real, link);
    return { directory, physical: path.join(real, 'root'), logical: path.join(link, 'root') };
  }

  it('is accepted once it is bound', async () => {
    const { logical, physical } = linkedRoot();
    const data = path.join(logical, 'data');
    expect(() => assertClaimPhysicalDirectory(data)).toThrow('contains a symlink');
    await expect(assertClaimPhysicalDirectoryAsync(data, always)).rejects.toThrow('symlink');

    expect(bindClaimSourceRoot(logical)).toMatchObject({ logical, physical });
    assertClaimPhysicalDirectory(data);
    await assertClaimPhysicalDirectoryAsync(path.join(data, 'new/deeper'), always);
    expect(resolveClaimSourcePath(path.join(data, 'x'))).toBe(path.join(physical, 'data/x'));
    expect(resolveClaimSourcePath(logical)).toBe(physical);
    expect(resolveClaimSourcePath(`${logical}2/x`)).toBe(`${logical}2/x`);
    writeClaimFileSync(path.join(data, 'file'), 'text', { assertCurrent: always });
    expect(readClaimRegularFileStat(path.join(data, 'file'))?.size).toBe(4);
    expect(await readDirectoryBounded(data, always)).toMatchObject([{ name: 'file' }]);

    symlinkSync(physical, path.join(data, 'inner'));
    expect(() => assertClaimPhysicalDirectory(path.join(data, 'inner'))).toThrow('symlink');
  });

  it('is refused when it resolves to another directory', async () => {
    const { directory, logical, physical } = linkedRoot();
    bindClaimSourceRoot(logical);
    renameSync(physical, path.join(directory, 'old'));
    mkdirSync(physical);
    expect(() => resolveClaimSourcePath(logical)).toThrow('CLAIM_SOURCE_ROOT_CHANGED');
    expect(() => bindClaimSourceRoot(logical)).toThrow('CLAIM_SOURCE_ROOT_CHANGED');
    await expect(readClaimPhysicalStat(logical, always)).rejects.toThrow(
      'CLAIM_SOURCE_ROOT_CHANGED',
    );
  });

  it('is bound only where there is a directory', () => {
    const { directory, physical } = linkedRoot();
    expect(bindClaimSourceRoot(physical)).toBeNull();
    expect(bindClaimSourceRoot(path.join(directory, 'missing'))).toBeNull();
    expect(() => bindClaimSourceRoot('relative')).toThrow('CLAIM_SOURCE_ROOT_INVALID');
    expect(() => bindClaimSourceRoot('/')).toThrow('CLAIM_SOURCE_ROOT_INVALID');
    writeFileSync(path.join(directory, 'file'), '');
    expect(() => bindClaimSourceRoot(path.join(directory, 'file'))).toThrow(
      'CLAIM_SOURCE_ROOT_INVALID',
    );
  });
});

it('refuses links and files with a second hard link', async () => {
  const directory = temporaryDirectory();
  const file = (name: string) => path.join(directory, name);
  writeFileSync(file('plain'), 'x');
  writeFileSync(file('shared'), 'x');
  linkSync(file('shared'), file('other-name'));
  symlinkSync(file('plain'), file('link'));
  const cases = [
    ['shared', { code: 'CLAIM_UNSAFE_FILE', entryType: 'file', linkCount: 2 }],
    ['link', { code: 'CLAIM_UNSAFE_FILE', entryType: 'symlink', path: file('link') }],
    ['missing', { code: 'ENOENT' }],
  ] as const;
  for (const [name, failure] of cases) {
    expect(() => readClaimRegularFileStat(file(name))).toThrow(expect.objectContaining(failure));
    await expect(readClaimRegularFileStatAsync(file(name), always)).rejects.toMatchObject(failure);
  }
  expect(readClaimRegularFileStat(file('missing'), true)).toBeNull();
  expect(await readClaimRegularFileStatAsync(file('missing'), always, true)).toBeNull();
  expect((await readClaimRegularFileStatAsync(file('plain'), always))?.size).toBe(1);
});

describe('bounded reads', () => {
  it('accept only regular files up to the limit', async () => {
    const directory = temporaryDirectory();
    const file = path.join(directory, 'file');
    writeFileSync(file, 'x'.repeat(100_000));
    expect((await readBoundedFile(file, 100_000)).length).toBe(100_000);
    expect(readBoundedFileSync(file, null).length).toBe(100_000);
    const pipe = path.join(directory, 'pipe');
    expect(await runProgram('mkfifo', [pipe])).toMatchObject({ exitCode: 0 });
    for (const [what, cap] of [
      [file, 99_999],
      [directory, null],
      [pipe, null],
    ] as const) {
      await expect(readBoundedFile(what, cap)).rejects.toThrow('BATCH_ITEM_TOO_LARGE');
      expect(() => readBoundedFileSync(what, cap)).toThrow('BATCH_ITEM_TOO_LARGE');
    }
  });

  it.each([
    ['grows', (file: string) => appendFileSync(file, 'more')],
    ['is truncated', (file: string) => writeFileSync(file, '')],
  ])('fail if the file %s during the read', async (_what, change) => {
    const file = path.join(temporaryDirectory(), 'file');
    writeFileSync(file, 'x'.repeat(200_000));
    let checks = 0;
    const read = readBoundedFile(file, null, () => {
      checks += 1;
      if (checks === 3) change(file);
    });
    await expect(read).rejects.toThrow('BATCH_SOURCE_CHANGED');
  });
});

it('publishes a file only while the writer is current, and never over a link', () => {
  const directory = path.join(temporaryDirectory(), 'new');
  const file = path.join(directory, 'file');
  const published = vi.fn<() => void>();
  writeClaimFileSync(file, 'one', { assertCurrent: always, onPublished: published });
  expect(published).toHaveBeenCalledOnce();
  expect([directory, file].map((item) => statSync(item).mode & 0o777)).toEqual([0o700, 0o600]);

  let checks = 0;
  const assertCurrent = () => {
    checks += 1;
    if (checks === 2) throw new Error('lock lost');
  };
  expect(() => writeClaimFileSync(file, 'two', { assertCurrent })).toThrow('lock lost');
  expect(readFileSync(file, 'utf8')).toBe('one');

  rmSync(file);
  symlinkSync('/etc/hostname', file);
  expect(() => writeClaimFileSync(file, 'three', { assertCurrent: always })).toThrow(
    'CLAIM_UNSAFE_FILE',
  );
  expect(readdirSync(directory)).toEqual(['file']);
});

describe('a read that may hang', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  const never = () => new Promise<never>(() => {});

  it('fails after a minute without progress', async () => {
    const read = withClaimReadTimeout(never, '/x', 'lstat');
    const [failure] = await Promise.all([
      read.catch((error: unknown) => error),
      vi.advanceTimersByTimeAsync(60_000),
    ]);
    expect(failure).toMatchObject({
      message: 'CLAIM_FILE_STAT_TIMEOUT',
      code: 'ETIMEDOUT',
      path: '/x',
      syscall: 'lstat',
    });
  });

  it('continues while it reports progress, and refuses late reports', async () => {
    let report = always;
    const read = withClaimReadTimeout(
      async (reportProgress) => {
        report = reportProgress;
        for (let step = 0; step < 10; step += 1) {
          await delay(50_000);
          reportProgress();
        }
        return 'done';
      },
      '/x',
      'scandir',
    );
    await vi.advanceTimersByTimeAsync(500_000);
    expect(await read).toBe('done');
    expect(report).toThrow('CLAIM_INTERRUPTED');
  });

  it('waits until it is cancelled, if asked to', async () => {
    const cancelled = new AbortController();
    const read = withClaimReadTimeout(never(), '/x', 'read', cancelled.signal, 'until-cancelled');
    await vi.advanceTimersByTimeAsync(120_000);
    cancelled.abort('enough');
    await expect(read).rejects.toThrow('CLAIM_INTERRUPTED');
    const later = vi.fn<() => Promise<never>>(never);
    await expect(withClaimReadTimeout(later, '/x', 'read', cancelled.signal)).rejects.toThrow(
      'CLAIM_INTERRUPTED',
    );
    expect(later).not.toHaveBeenCalled();
  });
});

it('removes read-only directories without following links', async () => {
  const directory = temporaryDirectory();
  const [tree, outside] = [path.join(directory, 'tree'), path.join(directory, 'outside')];
  for (const folder of [path.join(tree, 'a/b'), outside]) {
    mkdirSync(folder, { recursive: true });
    writeFileSync(path.join(folder, 'file'), '');
  }
  symlinkSync(outside, path.join(tree, 'a/link'));
  chmodSync(outside, 0o500);
  chmodSync(path.join(tree, 'a/b'), 0o500);
  // The root user can remove anything, so the test checks the repair directly.
  await restoreClaimDirectoryRemovalPermissions(tree);
  expect(statSync(path.join(tree, 'a/b')).mode & 0o777).toBe(0o700);
  expect(statSync(outside).mode & 0o777).toBe(0o500);
  await expect(removeClaimPhysicalDirectory(path.join(tree, 'a/link'))).rejects.toThrow('symlink');
  await removeClaimPhysicalDirectory(tree, true);
  expect(readdirSync(directory)).toEqual(['outside']);
  expect(readdirSync(outside)).toEqual(['file']);
  chmodSync(outside, 0o700);
});

it.each([
  ['win32', 'EBUSY', 4, 5, true],
  ['win32', 'EPERM', 5, 5, false],
  ['win32', 'ENOSPC', 1, 1, false],
  ['linux', 'EBUSY', 1, 1, false],
])('publishes a file on %s after %s %i times', (platform, code, failures, attempts, succeeds) => {
  const directory = temporaryDirectory();
  const [temporary, target] = [path.join(directory, 'new'), path.join(directory, 'target')];
  writeFileSync(temporary, '');
  const rename = vi.fn<typeof renameSync>((from, to) => {
    if (rename.mock.calls.length <= failures) throw Object.assign(new Error(code), { code });
    renameSync(from, to);
  });
  const published = vi.fn<() => void>();
  let failure: unknown;
  try {
    publishClaimFileSync(temporary, target, published, { platform, rename });
  } catch (error) {
    failure = (error as NodeJS.ErrnoException).code;
  }
  expect(failure).toBe(succeeds ? undefined : code);
  expect(rename).toHaveBeenCalledTimes(attempts);
  expect(published).toHaveBeenCalledTimes(succeeds ? 1 : 0);
  expect(readdirSync(directory)).toEqual([succeeds ? 'target' : 'new']);
});

it('describes a link cycle with 64-bit file ids', async () => {
  const stat = await readClaimPhysicalStat(temporaryDirectory(), always, 'bigint');
  const cycle = Object.assign(new Error('CLAIM_SOURCE_UNSAFE'), {
    code: 'CLAIM_SOURCE_LINK_CYCLE',
  });
  expect(typeof stat.ino).toBe('bigint');
  expect(claimFilesystemFailure(cycle, '/x', stat)).toMatchObject({
    linkCount: expect.any(Number),
    directoryIdIsZero: false,
  });
  expect(claimFilesystemFailure(new Error('Other'), '/x', stat)).not.toHaveProperty(
    'directoryIdIsZero',
  );
});

it('ignores letter case in paths on Windows and macOS only', () => {
  const isWithin = (platform: string) => isClaimPathWithin('/Data', '/data/a', platform);
  expect(['win32', 'darwin', 'linux'].map(isWithin)).toEqual([true, true, false]);
});

it.each([
  [{ logical: '/a', physical: '/b', device: '8', inode: '9' }, true],
  [{ logical: '/a', physical: '/c', device: '1', inode: '2' }, false],
  [{ logical: '/a', physical: '/b', device: 1, inode: '2' }, false],
  [{ physical: '/b', logical: '/a', device: '1', inode: '2' }, false],
  [null, false],
])('compares the stored root %j by its paths only', (stored, matches) => {
  const binding = { logical: '/a', physical: '/b', device: '1', inode: '2' };
  expect(matchesClaimSourceRootLocation(stored, binding)).toBe(matches);
});
