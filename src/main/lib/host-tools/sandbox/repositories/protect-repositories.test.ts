import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { maxConfigBytes } from './disarm-repository.ts';
import { disarmNewRepositories, protectRepositories } from './protect-repositories.ts';

const fill = (text: string) => text.repeat((maxConfigBytes - 100) / text.length);
const manyFiles = Array.from({ length: 100_000 }, (_, index) => `f${index}`).join(';');
const openFolder = (folder: string) => ({
  strictReadControl: false,
  readwritePaths: [folder],
  readonlyPaths: [],
  deniedPaths: [],
  sensitivePaths: [],
  homeDirectory: path.dirname(folder),
});

// Whoever unpacks a stranger's archive may get such a repository.
test.each([
  ['a ".git" file with many line breaks', '.git', `gitdir: ${fill('\n')}x`, 'protected'],
  ['a configuration with many line breaks', '.git/config', `${fill('\n\t')}x`, 'protected'],
  ['a configuration that names many files', '.git/config', `path=${manyFiles}`, /names more files/],
])('%s does not stop the application', async (_, name, text, expected) => {
  const folder = temporaryDirectory();
  if (name !== '.git') mkdirSync(path.join(folder, '.git'));
  writeFileSync(path.join(folder, name), text);
  const outcome = await protectRepositories(openFolder(folder)).then(
    ({ policy: { readonlyPaths } }) =>
      readonlyPaths.includes(path.join(folder, '.git')) && 'protected',
    String,
  );
  expect(outcome).toMatch(expected);
});

test('a new repository with immense settings does not keep the next one from being disarmed', async () => {
  const folder = realpathSync(temporaryDirectory());
  const { policy, known } = await protectRepositories(openFolder(folder));
  const [, config] = ['a', 'b'].map((name) => {
    execFileSync('git', ['init', '-q', path.join(folder, name)]);
    const file = path.join(folder, name, '.git/config');
    appendFileSync(file, `[color]\npath = ${manyFiles}\n[core]\nfsmonitor = touch x\n`);
    return file;
  });
  expect(await disarmNewRepositories(policy, known)).toHaveLength(2);
  expect(readFileSync(config!, 'utf8')).not.toContain('fsmonitor');
});

function setUserSettings(text: string): void {
  const file = path.join(temporaryDirectory(), 'settings');
  writeFileSync(file, text);
  vi.stubEnv('GIT_CONFIG_GLOBAL', file);
  onTestFinished(() => void vi.unstubAllEnvs());
}

test("a folder that shares a new repository has no hooks that the user's settings name", async () => {
  const folder = realpathSync(temporaryDirectory());
  setUserSettings('[core]\nhooksPath = .shared\n');
  const { policy, known } = await protectRepositories(openFolder(folder));
  execFileSync('git', ['init', '-q', path.join(folder, 'a')]);
  mkdirSync(path.join(folder, 'b/.shared'), { recursive: true });
  writeFileSync(path.join(folder, 'b/.git'), 'gitdir: ../a/.git\n');
  await disarmNewRepositories(policy, known);
  expect(existsSync(path.join(folder, 'b/.shared'))).toBe(false);
});

test('a folder whose name is an argument of Git LFS stays as it is', async () => {
  const folder = realpathSync(temporaryDirectory());
  setUserSettings('[filter "lfs"]\n\tclean = git-lfs clean -- %f\n\trequired = true\n');
  const data = path.join(folder, 'clean');
  mkdirSync(data);
  const { policy, known } = await protectRepositories(openFolder(folder));
  execFileSync('git', ['init', '-q', folder]);
  expect(await disarmNewRepositories(policy, known)).toEqual([]);
  expect(existsSync(data)).toBe(true);
  const { readonlyPaths } = (await protectRepositories(openFolder(folder))).policy;
  expect(readonlyPaths).toEqual([path.join(folder, '.git')]);
});
