import {
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { zipSync } from 'fflate';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { injectMetadataToSkillMd } from '../../skills/skill-document.ts';
import { document, openSkillMarket } from '../test/skill-market.ts';
import { SkillUploads } from './skill-uploads.ts';

let backend: TestBackend;

beforeEach(async () => {
  backend = await startTestBackend({ folder: temporaryDirectory() });
  onTestFinished(() => backend.close());
});

const text = (content: string): Uint8Array => Buffer.from(content);

const createUploads = ({
  installer,
  userRoot,
}: Pick<ReturnType<typeof openSkillMarket>, 'installer' | 'userRoot'>) =>
  new SkillUploads({
    choose: async () => undefined,
    installer,
    skills: {
      getInstalledSkillDirectory: (folderName) => path.join(userRoot, folderName),
      injectMetadataToSkillMd,
    },
    captureScope: () => undefined,
  });

test('an archive does not replace another skill that came in one of the same name', async () => {
  const market = openSkillMarket(backend);
  const uploads = createUploads(market);
  const archive = path.join(market.home, 'main.zip');
  for (const [name, folderName] of [
    ['notes', 'main'],
    ['report', 'report'],
  ] as const) {
    writeFileSync(archive, zipSync({ 'SKILL.md': text(document(name)) }));
    expect(await uploads.uploadFrom(archive)).toMatchObject({ success: true, folderName });
  }
});

test('a skill from disk cannot claim that a market has installed it', async () => {
  const market = openSkillMarket(backend);
  const uploads = createUploads(market);
  const file = path.join(market.home, 'reader.md');
  const claims = 'skill_id: "7"\ninstall_source: official\n';
  writeFileSync(file, document('reader').replace('---\n', `---\n${claims}`));
  expect(await uploads.uploadFrom(file)).toMatchObject({ success: true, folderName: 'reader' });
  const installed = readFileSync(path.join(market.userRoot, 'reader/SKILL.md'), 'utf8');
  expect(installed).not.toMatch(/skill_id|install_source/);
  expect(installed).toContain('name: reader');
});

test('a skill from disk is installed once it has a name and nothing is in its way', async () => {
  const market = openSkillMarket(backend);
  const { userRoot, builtinRoot, home } = market;
  const uploads = createUploads(market);
  expect(await uploads.upload('file')).toBeNull();
  const file = path.join(home, 'notes.md');
  writeFileSync(file, '\uFEFFWrite it down.', 'utf16le');
  const incomplete = await uploads.uploadFrom(file);
  expect(incomplete).toMatchObject({ requireConfig: true, configReason: 'missing-name' });
  const { tempDir } = incomplete as { tempDir: string };
  const metadata = { name: 'Take notes', description: 'Takes notes' };
  expect(await uploads.complete({ tempDir, ...metadata })).toMatchObject({
    success: true,
    folderName: 'Take-notes',
  });
  const installed = readFileSync(path.join(userRoot, 'Take-notes/SKILL.md'), 'utf8');
  expect(installed).toContain('Write it down.');

  const archive = path.join(home, 'kit.zip');
  const zip = { 'Take-notes/SKILL.md': text(document('Take notes', '2.0.0')) };
  writeFileSync(archive, zipSync(zip));
  const conflict = await uploads.uploadFrom(archive);
  expect(conflict).toMatchObject({ requireOverwrite: true, skillName: 'Take notes' });
  const decision = { tempDir: (conflict as { tempDir: string }).tempDir, overwrite: true };
  expect(await uploads.complete(decision)).toMatchObject({ success: true, version: '2.0.0' });
  await expect(uploads.complete(decision)).rejects.toThrow('SKILL_PREVIEW_REQUIRED');

  const copy = path.join(home, 'docx.zip');
  writeFileSync(copy, zipSync({ 'docx/SKILL.md': text(document('docx')) }));
  mkdirSync(path.join(builtinRoot, 'docx'), { recursive: true });
  await expect(uploads.uploadFrom(copy)).rejects.toThrow('SKILL_TARGET_EXISTS');

  // What is in its way may be no skill at all.
  rmSync(path.join(userRoot, 'Take-notes/SKILL.md'));
  const { tempDir: repaired } = (await uploads.uploadFrom(archive)) as { tempDir: string };
  expect(await uploads.complete({ tempDir: repaired, overwrite: true })).toMatchObject({
    success: true,
  });

  const repository = path.join(home, 'repository');
  mkdirSync(path.join(repository, '.git'), { recursive: true });
  const invalidYaml = '---\nname: Other\ndescription: Files. Use when: asked\n---\nDo it.';
  writeFileSync(path.join(repository, 'SKILL.md'), invalidYaml);
  expect(await uploads.uploadFrom(repository)).toMatchObject({ folderName: 'repository' });
  expect(readdirSync(path.join(userRoot, 'repository'))).toEqual(['SKILL.md']);
  const video = path.join(repository, 'video.mp4');
  writeFileSync(video, '');
  truncateSync(video, 200 * 1024 * 1024);
  await expect(uploads.uploadFrom(repository)).rejects.toThrow('BODY_TOO_LARGE');
  rmSync(video);
  symlinkSync('/etc/passwd', path.join(repository, 'accounts'));
  await expect(uploads.uploadFrom(repository)).rejects.toThrow('symbolic link');
  expect(readdirSync(userRoot)).toEqual(['Take-notes', 'repository']);

  // Its frontmatter is not valid YAML, and names neither the skill nor its description.
  writeFileSync(file, '---\nhint: [a] [b]\n---\nCount it.');
  const unnamed = await uploads.uploadFrom(file);
  expect(unnamed).toMatchObject({ configReason: 'missing-name' });
  const named = { name: 'Count', description: 'Counts' };
  const { tempDir: unnamedId } = unnamed as { tempDir: string };
  const taken = { ...named, name: 'docx' };
  await expect(uploads.complete({ tempDir: unnamedId, ...taken })).rejects.toThrow(
    'SKILL_TARGET_EXISTS',
  );
  expect(await uploads.complete({ tempDir: unnamedId, ...named })).toMatchObject(named);
});
