import { mkdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { prepareNativeSkillScope, readCompletedScope } from './native-skill-scope.ts';

function createHome() {
  const home = realpathSync(temporaryDirectory());
  const add = (folder: string, name: string, more = ''): void => {
    mkdirSync(path.join(home, folder), { recursive: true });
    writeFileSync(path.join(home, folder, 'SKILL.md'), `---\nname: ${name}\n${more}---\n`);
  };
  return { home, add };
}

test('a damaged skill scope is rebuilt', async () => {
  const { home, add } = createHome();
  add('skills/a', 'a');
  add('elsewhere/b', 'b');
  const manifest = {
    schemaVersion: 1,
    scopeId: 'scope',
    baseSkillsDir: path.join(home, 'skills'),
    sourceDirectories: { b: path.join(home, 'elsewhere/b') },
    allowedSkillFolderNames: ['b', 'a'],
  };
  const directory = path.join(home, 'scope');
  const scope = await prepareNativeSkillScope(directory, manifest);
  const accessRoots = ['elsewhere/b', 'skills/a'].map((name) => path.join(home, name));
  expect(scope).toEqual({
    scopeId: 'scope',
    skillsDir: path.join(directory, 'skills'),
    accessRoots,
  });
  const read = (changes = {}) =>
    readCompletedScope(directory, { ...manifest, ...changes }, accessRoots);
  expect(await read()).toEqual(scope);
  expect(await read({ scopeId: 'other' })).toBeUndefined();
  writeFileSync(path.join(directory, 'stray'), '');
  expect(await read()).toBeUndefined();
  await prepareNativeSkillScope(directory, manifest);
  rmSync(path.join(directory, 'skills/a'));
  mkdirSync(path.join(directory, 'skills/a'));
  expect(await read()).toBeUndefined();
  await prepareNativeSkillScope(directory, manifest);
  expect(await read()).toEqual(scope);
});
