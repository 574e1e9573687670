import { mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { SkillSubmissionPackageFacade } from './skill-package.ts';

test('submitting a linked skill leaves the original as it is', async () => {
  const home = temporaryDirectory();
  const original = path.join(home, 'repository');
  const link = path.join(home, 'tips');
  const written = '---\nname: tips\ndescription: Tips\ndisabled: true\n---\nHello';
  mkdirSync(original);
  writeFileSync(path.join(original, 'SKILL.md'), written);
  symlinkSync(original, link);
  const packages = new SkillSubmissionPackageFacade({
    listSkills: async () => [{ folderName: 'tips', path: link, source: 'user' }] as never,
  });
  expect(await packages.preparePackage('tips')).toMatchObject({ name: 'tips', readme: 'Hello' });
  expect(readFileSync(path.join(original, 'SKILL.md'), 'utf8')).toBe(written);
});
