import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildZip, serveFiles } from '#main/lib/system/test/archives.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { KpwReleaseFiles, resolveKpwSkillLayout } from './release.ts';

const file = (name: string, content: string) => ({ file: name, sha256: sha256Hex(content) });
const windows = file('windows_amd64/kpw.exe', 'for Windows');
const linux = file('linux_amd64/kpw', 'for Linux');
const skills = file('kpw-skills.zip', 'skills');

async function openRelease() {
  const { origin, files, requests } = await serveFiles();
  const root = temporaryDirectory();
  const resources = path.join(root, 'resources');
  const releaseFiles = new KpwReleaseFiles({
    release: {
      releasesPath: 'release/kpw',
      manifest: { schemaVersion: 1, version: '1.2.3', artifacts: {}, skills },
    },
    resources,
    cache: path.join(root, 'cache'),
    downloads: { product: `${origin}/product`, service: `${origin}/service` },
  });
  const fetchProgram = async (artifact: typeof linux) =>
    readFileSync(await releaseFiles.fetchProgram(artifact, temporaryDirectory()), 'utf8');
  return { releaseFiles, fetchProgram, files, requests, root, resources };
}

test('a program is taken from the packaged files, or downloaded', async () => {
  const { fetchProgram, files, requests, resources } = await openRelease();
  files.set('/product/release/kpw/1.2.3/windows_amd64/kpw.exe', Buffer.from('for Windows'));
  expect(await fetchProgram(windows)).toBe('for Windows');

  const directory = path.join(resources, 'release/kpw/windows_amd64');
  mkdirSync(directory, { recursive: true });
  writeFileSync(path.join(directory, 'kpw.exe'), 'damaged');
  expect(await fetchProgram(windows)).toBe('for Windows');
  expect(requests).toHaveLength(2);
  writeFileSync(path.join(directory, 'kpw.exe'), 'for Windows');
  expect(await fetchProgram(windows)).toBe('for Windows');
  expect(requests).toHaveLength(2);
});

test('a program for Linux comes in an archive of the service, and must be the pinned one', async () => {
  const { fetchProgram, files } = await openRelease();
  const archive =
    '/service/nuvikwork-desktop/nuvikwork/release/linux/ext/kpw/1.2.3/kpw-1.2.3-nuvikwork-cloud-linux-amd64.zip';
  await expect(fetchProgram(linux)).rejects.toThrow('could not be downloaded');
  files.set(archive, await buildZip({ kpw: 'another program' }));
  await expect(fetchProgram(linux)).rejects.toThrow('not the expected one');
  files.set(archive, await buildZip({ kpw: 'for Linux' }));
  expect(await fetchProgram(linux)).toBe('for Linux');
});

test('the skills are downloaded once, and again if they are damaged', async () => {
  const { releaseFiles, files, requests, root } = await openRelease();
  files.set('/product/release/kpw/1.2.3/kpw-skills.zip', Buffer.from('other skills'));
  await expect(releaseFiles.fetchSkills()).rejects.toThrow('could not be downloaded');
  expect(readdirSync(path.join(root, 'cache'))).toEqual([]);
  files.set('/product/release/kpw/1.2.3/kpw-skills.zip', Buffer.from('skills'));
  const archive = await releaseFiles.fetchSkills();
  expect(await releaseFiles.fetchSkills()).toBe(archive);
  expect(requests).toHaveLength(2);
  writeFileSync(archive, 'damaged');
  await releaseFiles.fetchSkills();
  expect(readFileSync(archive, 'utf8')).toBe('skills');
  expect(existsSync(path.join(root, 'resources'))).toBe(false);
});

test.each([
  ['default', undefined, true, 'multi'],
  [' NuvikWork ', undefined, true, 'multi'],
  ['acme', 'official', true, 'multi'],
  ['acme', undefined, true, 'mono'],
  ['default', undefined, false, 'mono'],
] as const)(
  'the profile %s (%s, Chinese product: %s) has the skills "%s"',
  (id, distribution, isNuvikCn, layout) => {
    expect(resolveKpwSkillLayout({ id, distribution }, isNuvikCn)).toBe(layout);
  },
);
