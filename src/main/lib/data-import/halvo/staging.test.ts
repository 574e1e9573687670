import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { parseFrontmatter } from '#main/lib/extensions/skills/skill-document.ts';
import { useMemoryHome } from '#main/lib/memory/test/memory-home.ts';
import { getAwarenessDir } from '#main/lib/memory/store/awareness-paths.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createHalvoDataRootRewriter } from './rewrite-paths.ts';
import { createHalvoMemoryRewriter, stageSkillDirectory } from './staging.ts';

useMemoryHome();

const location = { home: '/home/li', dataDirectoryName: '.halvo', dataRoot: '/data/halvo' };

test('rewrites the data folder wherever texts name it', () => {
  const rewrite = createHalvoDataRootRewriter(location, '/home/li/.own/memory');
  const texts: Record<string, string> = {
    '~/.halvo/a.md and $HOME/.halvo': '~/.own/memory/a.md and $HOME/.own/memory',
    '/home/li/.halvo, /data/halvo/x': '/home/li/.own/memory, /home/li/.own/memory/x',
    [String.raw`%USERPROFILE%\.halvo\a`]: String.raw`%USERPROFILE%\.own\memory\a`,
    '~/.halvo-ai/a /home/li/.halvo2 /home/li/.halvo资料':
      '~/.halvo-ai/a /home/li/.halvo2 /home/li/.halvo资料',
  };
  for (const [text, expected] of Object.entries(texts)) expect(rewrite(text)).toBe(expected);
  expect(createHalvoDataRootRewriter(location, '/elsewhere')('~/.halvo')).toBe('~/.halvo');
});

test('leads references to memory files to where they are after an import', () =>
  runWithTestIdentity(() => {
    const rewrite = createHalvoMemoryRewriter(location);
    const memory = getAwarenessDir();
    const text = (root: string) => `${root}/memory/2026-01-05.md, ${root}/MEMORY.md.`;
    expect(rewrite(text('/data/halvo'))).toBe(text(memory));
    const others = '/data/halvo/keys.json /data/halvo/memory/.x.md /data/halvo/memory/a/b.md';
    expect(rewrite(others)).toBe(others);
  }));

test('stages a skill that other applications accept so that it is valid here', async () => {
  const sourceDirectory = temporaryDirectory();
  const stagedDirectory = path.join(temporaryDirectory(), 'report');
  const write = (file: string, content: string | Buffer) =>
    writeFileSync(path.join(sourceDirectory, file), content);
  const broken = Buffer.from([0x7e, 0x2f, 0xff]);
  write(
    'SKILL.md',
    '---\nname: report\ndescription: Writes reports: one\n  a week\n---\nRead OLD.\n',
  );
  write('latin.txt', broken);
  write('.DS_Store', '');
  mkdirSync(path.join(sourceDirectory, 'node_modules'));
  write('node_modules/index.js', '');
  symlinkSync('/etc/passwd', path.join(sourceDirectory, 'link'));
  const rewrite = (text: string) => text.replace('OLD', 'NEW');
  await stageSkillDirectory({ sourceDirectory, stagedDirectory, rewrite });
  expect(readdirSync(stagedDirectory).toSorted()).toEqual(['SKILL.md', 'latin.txt']);
  expect(readFileSync(path.join(stagedDirectory, 'latin.txt'))).toEqual(broken);
  const document = readFileSync(path.join(stagedDirectory, 'SKILL.md'), 'utf8');
  expect(parseFrontmatter(document, { throwOnError: true })).toEqual({
    data: { name: 'report', description: 'Writes reports: one a week' },
    content: 'Read NEW.\n',
  });
});
