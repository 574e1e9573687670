import { existsSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { scanSkillsRoot } from '../skills/scan-skills-root.ts';
import { prepareNativeSkills } from './native-skills.ts';
import { skillText, writeFiles } from './test/plugin-fixture.ts';

test('an engine that reads skills itself finds exactly the given ones, and learns of edits', async () => {
  const home = temporaryDirectory();
  writeFiles(home, {
    'own/minutes/SKILL.md': skillText('minutes', 'Writes minutes'),
    'own/hidden/SKILL.md': skillText('hidden', 'Is switched off'),
    'managed/minutes/SKILL.md': skillText('other-minutes', 'Has the same folder name'),
    'managed/docx/SKILL.md': skillText('docx', 'Writes documents'),
  });
  const baseSkillsDir = path.join(home, 'own');
  const scopesDirectory = path.join(home, 'scopes');
  const scan = async (root: string) => {
    const found = await scanSkillsRoot(path.join(home, root), { log: silentLogger });
    return found.map((skill) => ({ ...skill, source: 'user' as const }));
  };
  const skills = [...(await scan('own')), ...(await scan('managed'))];
  const prepare = (names: string[]) =>
    prepareNativeSkills({
      skills: skills.filter(({ name }) => names.includes(name)),
      baseSkillsDir,
      scopesDirectory,
      assertCurrent: () => {},
      log: silentLogger,
    });
  const names = ['minutes', 'other-minutes', 'docx'];
  const first = await prepare(names);
  const directory = first.nativeSkillSourceDir!;
  expect(readdirSync(directory).toSorted()).toEqual(['docx', 'minutes']);
  const document = path.join(directory, 'minutes/SKILL.md');
  expect(readFileSync(document, 'utf8')).toContain('Writes minutes');

  writeFileSync(document, skillText('minutes', 'Writes minutes', 'Be brief.'));
  const edited = await prepare(names);
  expect(edited.nativeSkillScopeId).toBe(first.nativeSkillScopeId);
  expect(edited.ordinarySkillCatalogId).not.toBe(first.ordinarySkillCatalogId);

  utimesSync(path.dirname(directory), 0, 0);
  expect((await prepare(['docx'])).nativeSkillScopeId).not.toBe(first.nativeSkillScopeId);
  expect(existsSync(directory)).toBe(false);
  expect(existsSync(path.join(baseSkillsDir, 'minutes/SKILL.md'))).toBe(true);
});
