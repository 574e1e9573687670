import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { zipSync } from 'fflate';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { extractKnowledgeBaseZipArchive } from './zip-archive.ts';

const bytes = (length: number) => new Uint8Array(length).fill(65);
const inner = zipSync({ 'c.pdf': bytes(3), 'deep.zip': zipSync({ 'd.txt': bytes(1) }) });
const archive = zipSync({
  'plans/a.txt': bytes(10),
  'plans/.DS_Store': bytes(1),
  '__MACOSX/a.txt': bytes(1),
  'more.zip': inner,
});

it('reads the files of an archive and of those inside it', async () => {
  const zipPath = path.join(temporaryDirectory(), 'all.zip');
  writeFileSync(zipPath, archive);
  const { files } = await extractKnowledgeBaseZipArchive({ zipPath, maxNestedDepth: 1 });
  expect(files.map(({ data, ...file }) => ({ ...file, length: data.length }))).toMatchObject([
    { name: 'a.txt', relativePath: 'plans/a.txt', mimeType: 'text/plain', size: 10, length: 10 },
    { name: 'c.pdf', relativePath: 'more.zip/c.pdf', mimeType: 'application/pdf' },
    { name: 'deep.zip', relativePath: 'more.zip/deep.zip', mimeType: 'application/zip' },
  ]);
});

it.each([
  [{ maxFileCount: 2 }, 'too many files: max 2'],
  [{ maxFileBytes: 9 }, 'entry exceeded size limit: plans/a.txt'],
  [{ maxTotalBytes: 13 }, 'entry exceeded size limit: more.zip/deep.zip/d.txt'],
])('refuses an archive beyond %j', async (limits, message) => {
  const extract = (changed: object) =>
    extractKnowledgeBaseZipArchive({ zipPath: archive, ...changed });
  await expect(extract(limits)).rejects.toThrow(message);
  const [[name, limit]] = Object.entries(limits) as [[string, number]];
  // The archives inside it are larger than the files.
  const enough = name === 'maxFileBytes' ? inner.length : limit + 1;
  expect((await extract({ [name]: enough })).files).toHaveLength(3);
});

it('does not unpack any number of archives that hold nothing', async () => {
  const empty = zipSync({ '.hidden': bytes(1) });
  const zipPath = zipSync({ 'a.zip': empty, 'b.zip': empty });
  const extract = (limits: object) => extractKnowledgeBaseZipArchive({ zipPath, ...limits });
  await expect(extract({ maxFileCount: 1 })).rejects.toThrow('too many files');
  const maxArchiveBytes = empty.length * 2;
  expect((await extract({ maxArchiveBytes })).files).toEqual([]);
  await expect(extract({ maxArchiveBytes: maxArchiveBytes - 1 })).rejects.toThrow('b.zip');
});

it('refuses a damaged archive', async () => {
  await expect(extractKnowledgeBaseZipArchive({ zipPath: bytes(30) })).rejects.toThrow(
    'ARCHIVE_REFUSED',
  );
});
