import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { maxConfigBytes } from './disarm-repository.ts';
import { protectRepositories } from './protect-repositories.ts';

const fill = (text: string) => text.repeat((maxConfigBytes - 100) / text.length);
const manyFiles = Array.from({ length: 100_000 }, (_, index) => `f${index}`).join(';');

// Whoever unpacks a stranger's archive may get such a repository.
test.each([
  ['a ".git" file with many line breaks', '.git', `gitdir: ${fill('\n')}x`, 'protected'],
  ['a configuration with many line breaks', '.git/config', `${fill('\n\t')}x`, 'protected'],
  ['a configuration that names many files', '.git/config', `path=${manyFiles}`, /names more files/],
])('%s does not stop the application', async (_, name, text, expected) => {
  const folder = temporaryDirectory();
  if (name !== '.git') mkdirSync(path.join(folder, '.git'));
  writeFileSync(path.join(folder, name), text);
  const policy = {
    strictReadControl: false,
    readwritePaths: [folder],
    readonlyPaths: [],
    deniedPaths: [],
    sensitivePaths: [],
    homeDirectory: path.dirname(folder),
  };
  const outcome = await protectRepositories(policy).then(
    ({ policy: { readonlyPaths } }) =>
      readonlyPaths.includes(path.join(folder, '.git')) && 'protected',
    String,
  );
  expect(outcome).toMatch(expected);
});
