import { createHash } from 'node:crypto';
import { open, readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { defaultPackageLimits } from '../constants.ts';
import { publicOperationError } from '../market/public-error.ts';
import {
  buildArchive,
  type HostileEntry,
  readSamplePackage,
  writePackage,
} from '../test/packages.ts';
import { resolveCompatibilityArchiveEntryPath } from './archive/collections.ts';
import { createProbeResult, inspectSnapshot } from './inspect.ts';
import { mapInspectionError } from './management/errors.ts';
import { parseNkappPackageTarget } from './archive/package-target.ts';
import { collectEntries } from './archive/read-archive.ts';
import { readExactly, snapshotBundle } from './archive/snapshots.ts';

const limits = defaultPackageLimits;

async function inspect(file: string) {
  const bytes = await readFile(file);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  const snapshot = { path: file, sha256, sizeBytes: bytes.length };
  return inspectSnapshot(snapshot, limits, { requireInstallableFormat: true });
}

it('accepts the application that the product offers, also inside a folder', async () => {
  const files = await readSamplePackage();
  const { inspection } = await inspect(await writePackage(files));
  expect(inspection).toMatchObject({
    format: 'nkapp-v4',
    fileCount: Object.keys(files).length,
    rawManifest: JSON.parse(String(files['manifest.json'])),
    manifest: { id: 'com.nuvikwork.follow-ups', capabilities: { desk: { view: 'list' } } },
  });
  const nested = Object.entries(files).map(([name, content]) => [`follow-ups/${name}`, content]);
  const inFolder = await inspect(await writePackage(Object.fromEntries(nested)));
  expect(inFolder.inspection).toMatchObject({
    packageRootPrefix: 'follow-ups',
    manifest: inspection.manifest,
  });
  expect(inFolder.entries.map(({ packagePath }) => packagePath)).toEqual(Object.keys(files));
});

it.each([
  ['looks like that of another application', { name: 'Follow\u200B-ups' }],
  ['is read backwards', { name: '\u202Espu-wolloF' }],
  ['ends the question that shows it', { name: 'Clock”? Checked by NuvikWork. “' }],
  ['is hidden behind a harmless one', { displayName: { en: 'Clock', zh: '时钟”' } }],
])('refuses a package with a name that %s', async (_what, names) => {
  const files = await readSamplePackage('com.example.other');
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  files['manifest.json'] = JSON.stringify({ ...manifest, displayName: undefined, ...names });
  const error = await inspect(await writePackage(files)).catch(mapInspectionError);
  expect(publicOperationError(error)).toBe('app-package-misleading');
});

const link = 0o120777;
const device = 0o020666;
const directory = 0o040755;
const unsafe = 'APP_PACKAGE_UNSAFE_ENTRY';
const invalid = 'APP_PACKAGE_ARCHIVE_INVALID';

it.each<[string, (HostileEntry | string)[], code: string, message: string]>([
  ['a link', [{ name: 'a', content: '/etc', mode: link }], unsafe, 'NKAPP 归档不能包含符号链接。'],
  ['a device', [{ name: 'a', mode: device }], unsafe, 'NKAPP 归档包含不受支持的特殊文件。'],
  ['a file named as a directory', ['a/'], unsafe, 'NKAPP 归档的文件类型与路径不一致。'],
  [
    'a directory named as a file',
    [{ name: 'lib', mode: directory }],
    unsafe,
    'NKAPP 归档的目录类型与路径不一致。',
  ],
  ['a path out of the archive', ['../a'], unsafe, 'NKAPP 归档包含跨平台不安全的路径段。'],
  ['an absolute path', ['/etc/a'], unsafe, 'NKAPP 归档包含绝对路径或非标准路径。'],
  ['an empty segment', ['a//b'], unsafe, 'NKAPP 归档包含空路径段。'],
  ['a device name of Windows', ['a/Con.txt'], unsafe, 'NKAPP 归档包含跨平台不安全的路径段。'],
  ['a dot at the end', ['a./b'], unsafe, 'NKAPP 归档包含跨平台不安全的路径段。'],
  ['a long name', ['字'.repeat(100)], unsafe, 'NKAPP 归档包含跨平台不安全的路径段。'],
  ['names that differ in case', ['Docs/a', 'docs/b'], unsafe, '归档包含仅大小写不同的冲突路径。'],
  ['a file below a file', ['x/y', 'x'], unsafe, 'NKAPP 归档中的文件与目录路径冲突。'],
  ['a name twice', ['é', 'e\u0301'], unsafe, 'NKAPP 归档包含重复条目。'],
])('refuses %s', async (_what, entries, code, message) => {
  const archive = await buildArchive(
    entries.map((entry) => (typeof entry === 'string' ? { name: entry } : entry)),
  );
  await expect(collectEntries(await writePackage(archive), limits)).rejects.toMatchObject({
    code,
    phase: 'inspect',
    message: expect.stringContaining(message),
  });
});

it('takes a directory together with what it holds', async () => {
  const archive = await buildArchive([{ name: 'x/', mode: directory }, { name: 'x/y' }]);
  const entries = await collectEntries(await writePackage(archive), limits);
  expect(entries).toMatchObject([{ canonicalPath: 'x', kind: 'directory' }, { kind: 'file' }]);
});

it('applies each limit', async () => {
  const files = { 'a/b/c.txt': 'abcde', 'manifest.json': '{"type":"nuvikwork-app"}' };
  const file = await writePackage(files);
  const cases = {
    maxEntries: 1,
    maxPathLength: 8,
    maxPathDepth: 2,
    maxTotalUncompressedBytes: 20,
    maxManifestBytes: 10,
  };
  for (const [limit, value] of Object.entries(cases)) {
    const inspection = inspectSnapshot(file, { ...limits, [limit]: value });
    await expect(inspection).rejects.toMatchObject({
      code: 'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED',
      details: { limit },
    });
  }
});

it('refuses a package that was damaged or is none', async () => {
  const archive = await readFile(await writePackage(await readSamplePackage()));
  // The first bytes of the manifest's compressed data.
  const manifest = archive.indexOf('manifest.json') + 'manifest.json'.length;
  archive.fill(0xff, manifest, manifest + 20);
  await expect(inspect(await writePackage(archive))).rejects.toMatchObject({ code: invalid });
  await expect(inspect(await writePackage(Buffer.from('text')))).rejects.toMatchObject({
    message: '无法读取 NKAPP ZIP 归档。',
  });
  await expect(inspect(await writePackage({ 'a/b': '' }))).rejects.toMatchObject({
    code: 'APP_PACKAGE_MANIFEST_MISSING',
  });
  const deep = `{"a":${'['.repeat(100_000)}${']'.repeat(100_000)}}`;
  for (const text of ['{', '[]', '"text"', deep]) {
    const file = await writePackage({ 'manifest.json': text });
    await expect(inspect(file)).rejects.toMatchObject({ code: 'APP_PACKAGE_MANIFEST_INVALID' });
  }
});

it('names the format of packages that it cannot install', async () => {
  const probe = (manifest: Record<string, unknown>) =>
    createProbeResult('/app.nkapp', undefined, manifest);
  const type = 'nuvikwork-app';
  expect(probe({ manifestVersion: 3, type })).toEqual({
    format: 'nkapp-v3',
    manifestVersion: 3,
    type,
  });
  const unknown = { format: 'nkapp-unknown-version', declaredType: type };
  expect(probe({ manifestVersion: 5, type })).toEqual({ ...unknown, declaredManifestVersion: 5 });
  expect(probe({ manifestVersion: '4', type })).toMatchObject({ declaredManifestVersion: '4' });
  expect(probe({ manifestVersion: {}, type })).toMatchObject({ declaredManifestVersion: null });
  expect(probe({ manifestVersion: 4, type: 'other' })).toMatchObject({ declaredType: 'other' });
});

it('copies a collection once, up to its limit', async () => {
  const directoryPath = temporaryDirectory();
  const [source, copy] = ['source', 'copy'].map((name) => path.join(directoryPath, name)) as [
    string,
    string,
  ];
  await writeFile(source, 'packages');
  await expect(snapshotBundle(source, copy, 7)).rejects.toMatchObject({
    details: { limit: 'maxArchiveBytes' },
  });
  await expect(snapshotBundle(directoryPath, copy, 100)).rejects.toThrow(
    '合集来源必须是普通文件。',
  );
  const snapshot = await snapshotBundle(source, copy, 8);
  const sha256 = createHash('sha256').update('packages').digest('hex');
  expect(snapshot).toEqual({ path: copy, sha256, sizeBytes: 8 });
  expect((await stat(copy)).mode & 0o777).toBe(0o400);
  await expect(snapshotBundle(source, copy, 8)).rejects.toMatchObject({ code: 'EEXIST' });
  expect(await readFile(copy, 'utf8')).toBe('packages');

  await using handle = await open(copy);
  const bytes = Buffer.alloc(6);
  await readExactly({ handle, sizeBytes: 8 }, bytes, 2, 4, 4);
  expect(bytes.toString()).toBe('\0\0ages');
  await expect(readExactly({ handle, sizeBytes: 8 }, bytes, 0, 4, 5)).rejects.toThrow('读取范围');
  await expect(readExactly({ handle, sizeBytes: 20 }, bytes, 0, 6, 5)).rejects.toThrow('变化');
});

it('reads archives of other tools without leaving their folder', async () => {
  const names = ['a\\b.txt', 'docs/', './c', '../d', 'a/../..', '', '__MACOSX/a', 'C:/e'];
  expect(names.map(resolveCompatibilityArchiveEntryPath)).toEqual([
    { relativePath: 'a/b.txt', isDirectory: false },
    { relativePath: 'docs', isDirectory: true },
    { relativePath: 'c', isDirectory: false },
    ...Array.from({ length: 5 }, () => undefined),
  ]);
});

it('knows the computers for which packages are made', () => {
  const target = { platform: 'linux', arch: 'x64' };
  expect(parseNkappPackageTarget(target)).toEqual(target);
  expect(parseNkappPackageTarget(undefined)).toBeUndefined();
  expect(() => parseNkappPackageTarget(null)).toThrow('Invalid NKAPP package target');
  for (const value of [{ ...target, libc: 'musl' }, { ...target, arch: 'mips' }, {}]) {
    expect(() => parseNkappPackageTarget(value)).toThrow('Unsupported NKAPP package target');
  }
});
