import { rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type ManagedSkillsRelease,
  resolveManagedSkillSources,
  restoreManagedSkills,
  writeManagedSkills,
} from './managed-skills.ts';
import { parseSkillMarkdown } from './skill-markdown.ts';

const text = (content: string) => Buffer.from(content);

it('writes skills, shares equal bundles, and reads everything back', async () => {
  const packageRoot = temporaryDirectory();
  const files = [
    { path: 'a/SKILL.md', content: text('a') },
    { path: 'b/SKILL.md', content: text('b'), mode: 0o755 },
  ];
  const release: ManagedSkillsRelease = {
    releaseVersion: '1.0.0',
    resources: { source: 'market' },
    skills: [
      { id: 'a', directory: 'a', files },
      { id: 'b', directory: 'b', files },
      { id: 'own', files: [{ path: 'SKILL.md', content: text('own') }] },
    ],
  };
  const record = await writeManagedSkills(packageRoot, release);
  expect(record.bundles).toHaveLength(1);
  const [bundle] = record.bundles!;
  expect(record.skills).toMatchObject([
    { id: 'a', files: [], bundle: bundle!.id, directory: 'a' },
    { id: 'b', files: [], bundle: bundle!.id, directory: 'b' },
    { id: 'own', files: [{ path: 'SKILL.md', size: 3, mode: 0o644 }] },
  ]);
  const restored = await restoreManagedSkills(packageRoot, record);
  expect(restored.skills.map(({ id }) => id)).toEqual(['a', 'b', 'own']);
  expect(restored.skills[1]?.files).toMatchObject([{ mode: 0o644 }, { mode: 0o755 }]);
  expect(String(restored.skills[2]?.files[0]?.content)).toBe('own');
  await expect(writeManagedSkills(packageRoot, release)).rejects.toThrow('EEXIST');

  const [, , own] = resolveManagedSkillSources(packageRoot, record);
  const file = path.join(own!.sourceDir, 'SKILL.md');
  const copy = path.join(packageRoot, 'copy');
  writeFileSync(copy, 'own');
  const damages = [
    () => symlinkSync(copy, file),
    () => writeFileSync(file, 'OWN'),
    () => writeFileSync(file, 'longer'),
    () => {},
  ];
  for (const damage of damages) {
    rmSync(file);
    damage();
    const reading = restoreManagedSkills(packageRoot, record);
    await expect(reading).rejects.toThrow('managed-skill-integrity-failed');
  }
  const incomplete = { ...record, bundles: [] };
  await expect(restoreManagedSkills(packageRoot, incomplete)).rejects.toThrow('integrity-failed');
});

it('refuses files outside the directory of their skill', async () => {
  for (const file of ['../a', '/a', 'a/../../b', 'C:/a', 'a\\b', '']) {
    const skills = [{ id: 'one', files: [{ path: file, content: text('') }] }];
    const writing = writeManagedSkills(temporaryDirectory(), { releaseVersion: '1', skills });
    await expect(writing).rejects.toThrow('path');
  }
});

it.each([
  [
    '\uFEFF---\r\nname: one\r\ndescription: d\r\n---\r\n\r\nDo it.\r\n',
    { title: 'one', version: '1' },
  ],
  ['---\nname: one\ndescription: d\ntitle: One\nname_zh: 一\n---\nDo it.', { title: '一' }],
  [
    '---\nname: one\ndescription: d\ntitle: One\nversion: "2"\n---\nDo it.',
    { title: 'One', version: '2' },
  ],
])('parses the skill %j', (markdown, content) => {
  const skill = parseSkillMarkdown(markdown, 'one');
  expect(skill).toMatchObject({
    skillId: 'one',
    content: { ...content, description: 'd', instructions: 'Do it.' },
  });
});

it.each([
  ['name: one', 'SKILL.md requires YAML frontmatter'],
  ['---\nname: two\ndescription: d\n---\nDo it.', 'Skill name must match its managed directory'],
  ['---\nname: one\n---\nDo it.', 'Invalid SKILL.md'],
  ['---\nname: [\n---\nDo it.', 'Invalid SKILL.md'],
])('refuses the skill %j', (markdown, message) => {
  expect(() => parseSkillMarkdown(markdown, 'one')).toThrow(
    expect.objectContaining({ code: 'INVALID_INPUT', message }),
  );
});
