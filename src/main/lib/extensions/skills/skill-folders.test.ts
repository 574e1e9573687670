import { mkdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { matchesBuiltinSkillEntry, matchesBuiltinSkillFiles } from './builtin-copy.ts';
import { scanSkillsRoot } from './scan-skills-root.ts';
import { parseSkillMd } from './skill-document.ts';

const skill = (frontmatter = 'name: a'): string => `---\n${frontmatter}\n---\nDo it.\n`;

function createFolder(files: Record<string, string>): string {
  const root = temporaryDirectory();
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(root, name)), { recursive: true });
    writeFileSync(path.join(root, name), text);
  }
  return root;
}

test('the lenient parse accepts an incomplete or malformed document', () => {
  expect(parseSkillMd(skill('skill_id: "7"')).header).toMatchObject({ name: '', skillId: '7' });
  expect(parseSkillMd(skill('name: [')).header).toMatchObject({ name: '', disabled: false });
});

test.each([
  ['disabled: true\ninstall_source: builtin\nname: a', true],
  ['name: a\ninstall_source: official', false],
  ['name: a\nversion: "2"', false],
])('a copy with the frontmatter %j matches the builtin: %s', async (frontmatter, expected) => {
  const copy = createFolder({ 'SKILL.md': skill(frontmatter) });
  const builtin = createFolder({ 'SKILL.md': skill() });
  expect(await matchesBuiltinSkillEntry(copy, builtin)).toBe(expected);
});

test('the file comparison ignores only the top-level document and files that the copy lacks', async () => {
  const builtin = createFolder({ 'SKILL.md': 'old', 'sub/SKILL.md': 'old', 'extra.txt': 'x' });
  const matches = (files: Record<string, string>, exemptsDocument?: boolean) =>
    matchesBuiltinSkillFiles(createFolder(files), builtin, exemptsDocument);
  expect(await matches({ 'SKILL.md': 'new', 'sub/SKILL.md': 'old' })).toBe(true);
  expect(await matches({ 'SKILL.md': 'new' }, false)).toBe(false);
  expect(await matches({ 'sub/SKILL.md': 'new' })).toBe(false);
  expect(await matches({ 'mine.txt': 'x' })).toBe(false);
  const linked = createFolder({});
  symlinkSync(path.join(builtin, 'extra.txt'), path.join(linked, 'extra.txt'));
  expect(await matchesBuiltinSkillFiles(linked, builtin)).toBe(false);
});

test('scans that share a read context see the same skills', async () => {
  const root = createFolder({ 'a/SKILL.md': skill() });
  const shared = { log: silentLogger, resourceReadContext: new Map() };
  await scanSkillsRoot(root, shared);
  rmSync(path.join(root, 'a'), { recursive: true });
  expect(await scanSkillsRoot(root, shared)).toHaveLength(1);
  expect(await scanSkillsRoot(root, { log: silentLogger })).toEqual([]);
});
