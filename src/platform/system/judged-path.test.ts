import { mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  assertUnmoved,
  readJudgedFile,
  resolveJudgedEntry,
  resolveJudgedPath,
  withPinnedPath,
} from './judged-path.ts';

function setUp() {
  const root = temporaryDirectory();
  const at = (...names: string[]): string => path.join(root, ...names);
  for (const folder of ['notes', 'keys']) {
    mkdirSync(at(folder));
    writeFileSync(at(folder, 'a.txt'), folder);
  }
  symlinkSync('notes', at('link'));
  symlinkSync('a.txt', at('notes/last'));
  /** Puts a link in the place of a file or folder, as a command in the background could. */
  const swap = (name: string, target: string): void => {
    renameSync(at(name), at(`${name}.old`));
    symlinkSync(target, at(name));
  };
  return { root, at, swap };
}

test('links are resolved once, also above what does not exist yet', async () => {
  const { root, at } = setUp();
  expect(await resolveJudgedPath('link/last', root)).toBe(at('notes/a.txt'));
  expect(await resolveJudgedPath('link/new/file', root)).toBe(at('notes/new/file'));
  expect(await resolveJudgedEntry('link/last', root)).toBe(at('notes/last'));
});

test.each([
  ['the file', 'notes/a.txt', '../keys/a.txt'],
  ['its folder', 'notes', 'keys'],
])('a judged file is not read once a link has taken the place of %s', async (_, name, target) => {
  const { at, swap } = setUp();
  const file = await resolveJudgedPath(at('link/a.txt'));
  expect(String(await readJudgedFile(file))).toBe('notes');
  swap(name, target);
  await expect(readJudgedFile(file)).rejects.toThrow('somewhere else');
  await expect(assertUnmoved(file)).rejects.toThrow('somewhere else');
  await expect(withPinnedPath(file, async () => {})).rejects.toThrow('somewhere else');
});

test.runIf(process.platform === 'linux')('a pinned path ignores later links', async () => {
  const { at, swap } = setUp();
  const text = await withPinnedPath(await resolveJudgedPath(at('notes')), async (pinned) => {
    swap('notes', 'keys');
    return readFileSync(`${pinned}/a.txt`, 'utf8');
  });
  expect(text).toBe('notes');
});
