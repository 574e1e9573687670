import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { parseSkillMd, updateSkillMd } from '#main/lib/extensions/skills/skill-document.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ToolSkills } from '../service-tools/tool-skills.ts';
import type { KpwSkillLayout } from './release.ts';
import { createKpwSkills } from './skills.ts';

const document = (name: string) => `---\nname: ${name}\ndescription: Does it.\n---\nText\n`;

function openSkills() {
  const root = temporaryDirectory();
  let switchedOff: string[] = [];
  const archive = path.join(temporaryDirectory(), 'skills.zip');
  const skills = new ToolSkills({
    getRoot: () => root,
    withRootWrite: (_root, write) => write(),
    announceChange() {},
    switchedOff: { read: () => switchedOff, write: (names) => void (switchedOff = names) },
  });
  const open = (skillLayout: KpwSkillLayout, version = '1.0') =>
    createKpwSkills({
      version,
      skillLayout,
      fetchSkills: async () => archive,
      skills,
    });
  return {
    root,
    open,
    list: () => readdirSync(root).toSorted(),
    pack: async (files: Record<string, string>) => writeFileSync(archive, await buildZip(files)),
    addOwn: (name: string): void => {
      mkdirSync(path.join(root, name));
      writeFileSync(path.join(root, name, 'SKILL.md'), document(name));
    },
  };
}

test('the skills come and go with the tool, and those of the user stay', async () => {
  const { root, open, list, pack, addOwn } = openSkills();
  const skills = open('multi');
  addOwn('tamblo-mail');
  addOwn('notes');
  await pack({
    'multi/tamblo-shared/SKILL.md': document('tamblo-shared'),
    'multi/tamblo-shared/docs/urls.md': 'URLs',
    'multi/tamblo-calendar/SKILL.md': document('tamblo-calendar'),
    'multi/tamblo-mail/SKILL.md': document('tamblo-mail').replace('Text', 'New text'),
    'multi/other/SKILL.md': document('other'),
  });
  await skills.install();
  expect(list()).toEqual(['notes', 'tamblo-calendar', 'tamblo-mail', 'tamblo-shared']);
  const read = (file: string) => readFileSync(path.join(root, file), 'utf8');
  expect(read('tamblo-shared/SKILL.md')).toContain(
    'install_source: connector\nconnector_id: kpw\nversion: "1.0"\n',
  );
  expect(read('tamblo-mail/SKILL.md')).toBe(document('tamblo-mail'));

  await updateSkillMd(path.join(root, 'tamblo-shared'), { disabled: true });
  await skills.update();
  expect(read('tamblo-shared/SKILL.md')).toContain('version: "1.0"');
  await open('multi', '1.1').update();
  const { header } = parseSkillMd(read('tamblo-shared/SKILL.md'));
  expect(header).toMatchObject({ version: '1.1', disabled: true });
  await open('multi', '1.1').remove();
  expect(list()).toEqual(['notes', 'tamblo-mail']);
  await open('multi', '1.1').install();
  expect(parseSkillMd(read('tamblo-shared/SKILL.md')).header.disabled).toBe(true);
  expect(parseSkillMd(read('tamblo-calendar/SKILL.md')).header.disabled).toBeFalsy();

  await pack({ 'mono/SKILL.md': document('kpw'), 'multi/tamblo-shared/SKILL.md': 'x' });
  await open('mono', '2.0').install();
  expect(list()).toEqual(['kpw', 'notes', 'tamblo-mail']);
  await pack({ 'SKILL.md': document('kpw'), 'multi/a/SKILL.md': 'x', '__MACOSX/._a': 'x' });
  await open('mono', '3.0').install();
  expect(readdirSync(path.join(root, 'kpw'))).toEqual(['SKILL.md']);
  await skills.remove();
  await skills.update();
  expect(list()).toEqual(['notes', 'tamblo-mail']);
});

test.each([
  [{ 'mono/SKILL.md': document('kpw') }, 'tamblo-shared is required'],
  [
    {
      'multi/tamblo-shared/SKILL.md': document('tamblo-shared'),
      'multi/tamblo-a/SKILL.md': document('tamblo-b'),
    },
    'expected tamblo-a',
  ],
  [
    {
      'multi/tamblo-shared/SKILL.md': document('tamblo-shared'),
      'multi/tamblo-a./SKILL.md': document('tamblo-a.'),
    },
    'Invalid KPW multi-Skill directory: tamblo-a.',
  ],
])('a broken package changes nothing: %j', async (files, message) => {
  const { open, list, pack } = openSkills();
  await pack(files);
  await expect(open('multi').install()).rejects.toThrow(message);
  expect(list()).toEqual([]);
});
