import {
  existsSync,
  linkSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  writeFileSync,
} from 'node:fs';
import { readdir, symlink } from 'node:fs/promises';
import path from 'node:path';
import * as tar from 'tar';
import { expect, test } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  extractArtifactArchive,
  materializeArchiveLinks,
  mergeDirectories,
  resolveZipEntryPath,
} from './extraction.ts';

test.each([
  ['', 'ZIP entry has an invalid path'],
  ['/absolute', 'ZIP entry has an invalid path'],
  ['C:evil', 'ZIP entry has an invalid path'],
  [String.raw`\evil`, 'ZIP entry has an invalid path'],
  ['a\nb', 'ZIP entry has an invalid path'],
  ['a/../b', 'ZIP entry has an unsafe Windows path: a/../b'],
  ['a//b', 'ZIP entry has an unsafe Windows path: a//b'],
  ['bin/con.txt', 'ZIP entry has an unsafe Windows path: bin/con.txt'],
  ['LPT²', 'ZIP entry has an unsafe Windows path: LPT²'],
  ['a./b', 'ZIP entry has an unsafe Windows path: a./b'],
  ['a ', 'ZIP entry has an unsafe Windows path: a '],
  ['ab:stream', 'ZIP entry has an unsafe Windows path: ab:stream'],
])('refuses the ZIP entry %j', (name, message) => {
  expect(() => resolveZipEntryPath('/root', name)).toThrow(message);
});

test('unpacks a ZIP archive, and nothing beside the destination', async () => {
  const root = temporaryDirectory();
  const archive = path.join(root, 'archive.zip');
  const content = await buildZip({ 'bin/server.exe': 'program', 'aa/b.txt': 'text' });
  writeFileSync(archive, content);
  await extractArtifactArchive(archive, path.join(root, 'good'), 'zip');
  expect(readFileSync(path.join(root, 'good/bin/server.exe'), 'utf8')).toBe('program');
  expect(resolveZipEntryPath(root, 'folder/')).toBe(path.join(root, 'folder'));

  writeFileSync(archive, content.toString('latin1').replaceAll('aa/b.txt', '../b.txt'), 'latin1');
  await expect(extractArtifactArchive(archive, path.join(root, 'bad'), 'zip')).rejects.toThrow(
    'ZIP entry has an unsafe Windows path: ../b.txt',
  );
  expect(existsSync(path.join(root, 'b.txt'))).toBe(false);
  await expect(
    extractArtifactArchive(archive, path.join(root, 'none'), 'zip', AbortSignal.abort()),
  ).rejects.toMatchObject({ name: 'AbortError', message: 'Artifact extraction was aborted' });
});

test('unpacks a tar archive with links that stay inside', async () => {
  const root = temporaryDirectory();
  const source = path.join(root, 'source');
  mkdirSync(path.join(source, 'lib'), { recursive: true });
  mkdirSync(path.join(source, 'bin'));
  writeFileSync(path.join(source, 'bin/server'), 'program');
  linkSync(path.join(source, 'bin/server'), path.join(source, 'bin/twin'));
  await symlink('../bin/server', path.join(source, 'lib/server'));
  const archive = path.join(root, 'archive.tar.gz');
  const pack = () => tar.create({ file: archive, cwd: source, gzip: true, sync: true }, ['.']);
  pack();
  const target = path.join(root, 'target');
  await extractArtifactArchive(archive, target, 'tar.gz');
  expect(readlinkSync(path.join(target, 'lib/server'))).toBe('../bin/server');
  expect(readFileSync(path.join(target, 'lib/server'), 'utf8')).toBe('program');
  expect(readFileSync(path.join(target, 'bin/twin'), 'utf8')).toBe('program');

  writeFileSync(path.join(root, 'secret'), 'secret');
  await symlink('../../secret', path.join(source, 'lib/secret'));
  pack();
  await expect(extractArtifactArchive(archive, path.join(root, 'bad'), 'tar')).rejects.toThrow(
    'Archive symbolic link ./lib/secret leads out of the extraction directory',
  );
  writeFileSync(archive, 'no archive at all'.repeat(100));
  await expect(extractArtifactArchive(archive, path.join(root, 'bad'), 'tar')).rejects.toThrow(
    'ARCHIVE_REFUSED',
  );
});

test('refuses links that lead out of the archive or replace something', async () => {
  const root = temporaryDirectory();
  writeFileSync(path.join(root, 'outside'), '');
  const inside = path.join(root, 'inside');
  mkdirSync(path.join(inside, 'folder'), { recursive: true });
  writeFileSync(path.join(inside, 'file'), '');
  const link = (type: 'Link' | 'SymbolicLink', entryPath: string, linkPath: string) =>
    materializeArchiveLinks(inside, [{ type, entryPath, linkPath }]);
  await expect(link('SymbolicLink', 'a', '/outside')).rejects.toThrow(
    'Archive symbolic link target must be relative: /outside',
  );
  await expect(link('Link', 'a', '../outside')).rejects.toThrow('Path leads out of its folder');
  await expect(link('Link', 'file', 'file')).rejects.toThrow('replaces another entry');
  await expect(link('Link', 'file/a', 'file')).rejects.toThrow('lies below a link or a file');
  await symlink(root, path.join(inside, 'way-out'));
  await expect(link('Link', 'a', 'way-out/outside')).rejects.toThrow(
    'Archive hard link a leads out of the extraction directory',
  );
  await expect(link('SymbolicLink', 'way-out/a', 'file')).rejects.toThrow(
    'lies below a link or a file',
  );
});

test('merges directories without replacing a file', async () => {
  const root = temporaryDirectory();
  const write = (name: string): void => {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), name);
  };
  for (const name of ['target/bin/a', 'source/bin/b', 'source/c', 'other/BIN/d']) write(name);
  const merge = (source: string) =>
    mergeDirectories(path.join(root, source), path.join(root, 'target'), async () => {});
  await merge('source');
  expect((await readdir(path.join(root, 'target'), { recursive: true })).toSorted()).toEqual([
    'bin',
    'bin/a',
    'bin/b',
    'c',
  ]);
  await expect(merge('other')).rejects.toThrow('Runtime archive path collision: BIN');
});
