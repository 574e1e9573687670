import { mkdirSync, readdirSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { ActiveSkillDirectoryStore } from './active-skill-directories.ts';
import {
  collectEngineVzxSkills,
  linkSkillsIntoCodexHome,
  registerEngineVzxSkillAliases,
} from './engine-skills.ts';
import { prepareNativeSkillScope, readCompletedScope } from './native-skill-scope.ts';

function createHome() {
  const home = realpathSync(temporaryDirectory());
  const add = (folder: string, name: string, more = ''): void => {
    mkdirSync(path.join(home, folder), { recursive: true });
    writeFileSync(path.join(home, folder, 'SKILL.md'), `---\nname: ${name}\n${more}---\n`);
  };
  return { home, add };
}

test('a sandboxed engine gets the skills with unique names', async () => {
  const { home, add } = createHome();
  add('a/one', 'first');
  add('a/one/inner', 'hidden in another');
  add('a/off', 'off', 'disabled: true\n');
  add('a/node_modules/x', 'package');
  add('b/deep/two', 'second');
  for (const folder of ['a/t1', 'a/t2', 'b/t3']) add(folder, 'twice');
  const roots = ['a', 'b', 'missing'].map((name) => path.join(home, name));
  const skills = await collectEngineVzxSkills(roots);
  expect(skills).toEqual(
    new Map([
      ['first', path.join(home, 'a/one')],
      ['second', path.join(home, 'b/deep/two')],
    ]),
  );
  expect((await collectEngineVzxSkills(roots, 'selected-folder')).size).toBe(5);

  const store = new ActiveSkillDirectoryStore();
  const sourceDir = path.join(home, 'engine');
  mkdirSync(sourceDir);
  const one = path.join(home, 'a/one');
  symlinkSync(one, path.join(sourceDir, 'one'));
  const directories = skills.values();
  await registerEngineVzxSkillAliases(
    { executionEnv: 'vzx', directories, sourceDir, subChatId: 'chat' },
    store,
  );
  store.activate('chat', one);
  expect(store.getReadonlyAliases('chat')).toEqual([path.join(sourceDir, 'one')]);
});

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

test("linking skills into an engine home preserves the user's files", async () => {
  const { home, add } = createHome();
  add('skills/a', 'a');
  const [engine, skills] = ['engine', 'skills'].map((name) => path.join(home, name)) as [
    string,
    string,
  ];
  const link = path.join(engine, 'skills');
  mkdirSync(link, { recursive: true });
  await linkSkillsIntoCodexHome(engine, skills);
  await linkSkillsIntoCodexHome(engine, skills);
  expect(readdirSync(link)).toEqual(['a']);
  rmSync(link);
  symlinkSync('/nowhere', link);
  await linkSkillsIntoCodexHome(engine, skills);
  expect(readdirSync(link)).toEqual(['a']);
  rmSync(link);
  mkdirSync(path.join(link, 'own'), { recursive: true });
  await expect(linkSkillsIntoCodexHome(engine, skills)).rejects.toThrow('is not empty');
  rmSync(link, { recursive: true });
  writeFileSync(link, '');
  await expect(linkSkillsIntoCodexHome(engine, skills)).rejects.toThrow('not a directory link');
});
