import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { Archive } from '#platform/reader-process/archive.ts';
import { defaultPackageLimits } from '../apps/constants.ts';
import { inspectSnapshot } from '../apps/packages/inspect.ts';
import { listEntries } from '../extensions/enterprise/submissions/zip-archive.ts';
import { unpackSkill } from '../extensions/skill-market/install/staged-skill.ts';
import { copyPresentation } from '#main/lib/slides-templates/presentation-file.ts';
import { TaskPackageArchive } from '#main/lib/demo-tasks/package-archive.ts';
import { extractKnowledgeBaseZipArchive } from '../knowledge-bases/zip-archive.ts';
import { hostileArchives, hostileTarArchives } from '#test/hostile-files.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildZip } from './test/archives.ts';
import { unpackTar, unpackZip } from './unpack.ts';

const limits = { maxEntries: 100, maxBytes: 10 * 1024 * 1024 };

test.each([
  ...hostileArchives.map((file) => ({ ...file, unpack: unpackZip })),
  ...hostileTarArchives.map((file) => ({ ...file, unpack: unpackTar })),
])('refuses $name, and writes nothing beside the directory', async ({ name, content, unpack }) => {
  const root = temporaryDirectory();
  const archive = path.join(root, name);
  await writeFile(archive, content());
  const directory = path.join(root, 'a/b');
  await expect(unpack(archive, directory, limits)).rejects.toThrow('ARCHIVE_REFUSED');
  expect(readdirSync(root).filter((entry) => entry !== 'a')).toEqual([name]);
  expect(existsSync('/tmp/outside.txt')).toBe(false);
});

const damaged = hostileArchives.filter(({ name }) => /^(?:cut|no-)/.test(name));

test.each([
  ['knowledge base', (zipPath: string) => extractKnowledgeBaseZipArchive({ zipPath })],
  ['application', (file: string) => inspectSnapshot(file, defaultPackageLimits)],
  ['skill', (file: string) => unpackSkill(file, temporaryDirectory())],
  ['plugin', (file: string) => listEntries(readFileSync(file))],
  ['template', (file: string) => copyPresentation(file, `${file}.pptx`)],
  ['task', (file: string) => TaskPackageArchive.open(file)],
])('a damaged archive is refused as a %s', async (_kind, open) => {
  for (const { name, content } of damaged) {
    const file = path.join(temporaryDirectory(), name);
    await writeFile(file, content());
    await expect(open(file)).rejects.toThrow(/ARCHIVE_REFUSED|INVALID|Invalid|NKAPP|damaged/);
  }
});

test('knows the encoding of names that older programs have written', async () => {
  const archive = await buildZip({ 'abcd.txt': 'report' });
  const renamed = Buffer.from(
    archive.toString('latin1').replaceAll('abcd', '\xb1\xa8\xb8\xe6'),
    'latin1',
  );
  for (const signature of ['PK\x01\x02', 'PK\x03\x04']) {
    const flags = renamed.indexOf(signature, 0, 'latin1') + (signature === 'PK\x01\x02' ? 8 : 6);
    renamed.writeUInt16LE(renamed.readUInt16LE(flags) & ~0x800, flags);
  }
  const directory = temporaryDirectory();
  expect(await unpackZip(renamed, directory, limits)).toEqual(['报告.txt']);
  expect(readFileSync(path.join(directory, '报告.txt'), 'utf8')).toBe('report');
});

test('refuses an archive that was replaced after it had been judged', async () => {
  const file = path.join(temporaryDirectory(), 'archive.zip');
  await writeFile(file, await buildZip({ a: 'small' }));
  const archive = await Archive.open(file);
  await writeFile(file, await buildZip({ a: 'much larger' }));
  const unpacking = archive.unpack(temporaryDirectory(), [[archive.entries[0]!, 'a']]);
  await expect(unpacking).rejects.toThrow('ARCHIVE_REFUSED');
});
