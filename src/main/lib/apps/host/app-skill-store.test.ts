import {
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { AppSkillPackageStore, type SkillSource } from './app-skill-store.ts';

const appId = 'com.example.notes';
const context = { appId, deadlineAt: Number.MAX_SAFE_INTEGER };
const identity = { appId, installationId: 'installation' };
const transaction = '.skill-package-transaction';

function writeSkill(root: string, name: string, more = ''): SkillSource {
  const sourceDir = path.join(root, name);
  mkdirSync(sourceDir, { recursive: true });
  const header = `name: ${name}\ndescription: Writes ${name}\n${more}`;
  writeFileSync(path.join(sourceDir, 'SKILL.md'), `---\n${header}---\nWrite them.\n`);
  return { skillId: name, sourceDir };
}

function createStore(managed: SkillSource[] = []) {
  const root = temporaryDirectory();
  const dataDirectory = path.join(root, 'app-data');
  const changes: string[] = [];
  const store = new AppSkillPackageStore({
    dataDirectory,
    onChanged: (id) => changes.push(id),
    readManagedSkills: async () => ({ sources: managed, assertCurrent() {} }),
  });
  const host = path.join(dataDirectory, appId, 'host');
  const install = (packageOperationId: string, ...sources: SkillSource[]) =>
    store.installPackage({ ...identity, packageOperationId, sources });
  const names = async () => (await store.list(context)).data.map(({ skillId }) => skillId);
  return { root, store, host, changes, install, names };
}

test('a package of skills is installed once, beside what the application has written', async () => {
  const { root, store, changes, install, names } = createStore();
  await install('one', writeSkill(root, 'letters', 'visibility: public\n'));
  await install('two', writeSkill(root, 'minutes'));
  await install('two', writeSkill(root, 'ignored'));
  expect([await names(), changes]).toEqual([
    ['letters', 'minutes'],
    [appId, appId],
  ]);
  expect(await store.listPublic(appId)).toMatchObject([{ id: 'letters', userInvocable: true }]);
  const { skills } = await store.resolve(appId, 'agent', { skills: ['minutes'] });
  expect(skills).toMatchObject([{ id: 'minutes', instructions: 'Write them.' }]);
  await store.delete({ skillId: 'letters' }, context);
  expect(await store.retrieve({ skillId: 'letters' }, context)).toBeUndefined();
  await expect(store.delete({ skillId: 'letters' }, context)).rejects.toMatchObject({
    code: 'SKILL_NOT_FOUND',
  });
  await expect(store.list({ appId, deadlineAt: 1 })).rejects.toMatchObject({
    code: 'DEADLINE_EXCEEDED',
  });
});

test.each<[string, (host: string) => void]>([
  ['before the old skills are moved', () => {}],
  ['between the two moves', (host) => move(host, 'skills', `${transaction}/previous`)],
  [
    'after the new skills are in place',
    (host) => {
      move(host, 'skills', `${transaction}/previous`);
      move(host, `${transaction}/skills`, 'skills');
    },
  ],
])('an installation that a crash interrupts %s is completed', async (_moment, interrupt) => {
  const { root, host, install, names } = createStore();
  await install('one', writeSkill(root, 'letters'));
  const before = path.join(root, 'before');
  cpSync(path.join(host, 'skills'), before, { recursive: true });
  await install('two', writeSkill(root, 'minutes'));
  // Recreates the transaction as it was published.
  mkdirSync(path.join(host, transaction));
  cpSync(path.join(host, 'skills'), path.join(host, transaction, 'skills'), { recursive: true });
  const receipt = '.skill-package.json';
  cpSync(path.join(host, 'skills', receipt), path.join(host, transaction, receipt));
  rmSync(path.join(host, 'skills'), { recursive: true });
  renameSync(before, path.join(host, 'skills'));
  interrupt(host);
  expect(await names()).toEqual(['letters', 'minutes']);
  expect(readdirSync(host)).toEqual(['skills']);
});

test('a package that cannot be installed leaves the skills as they were', async () => {
  const { root, host, install, names } = createStore();
  await install('one', writeSkill(root, 'letters'));
  const linked = writeSkill(root, 'linked');
  symlinkSync('/etc/hosts', path.join(linked.sourceDir, 'hosts'));
  await expect(install('two', linked)).rejects.toThrow('cannot be symbolic links');
  const around = { skillId: 'around', sourceDir: path.dirname(host) };
  await expect(install('two', around)).rejects.toThrow('cannot contain its copy destination');
  expect([await names(), readdirSync(host)]).toEqual([['letters'], ['skills']]);
});

test('the skills of the installation take no name from the application, and cannot be deleted', async () => {
  const letters = writeSkill(temporaryDirectory(), 'letters');
  const managed = [letters];
  const { root, host, store, install, names } = createStore(managed);
  expect(await names()).toEqual(['letters']);
  await expect(store.delete({ skillId: 'letters' }, context)).rejects.toThrow('by installation');
  expect(existsSync(letters.sourceDir)).toBe(true);
  const own = writeSkill(root, 'letters');
  await expect(install('one', own)).rejects.toMatchObject({ code: 'SKILL_ALREADY_EXISTS' });
  // An update of the package takes a name that the application has used before.
  managed.pop();
  await install('one', own, writeSkill(root, 'minutes'));
  managed.push(letters);
  expect(await names()).toEqual(['minutes', 'letters']);
  rmSync(path.join(host, 'skills'), { recursive: true });
  symlinkSync(root, path.join(host, 'skills'));
  await expect(names()).rejects.toMatchObject({ code: 'STORAGE_UNAVAILABLE' });
});

function move(host: string, from: string, to: string): void {
  renameSync(path.join(host, from), path.join(host, to));
}
