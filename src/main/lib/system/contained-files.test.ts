import {
  appendFileSync,
  linkSync,
  mkdirSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  inspectContainedDirectory,
  inspectContainedFile,
  listContainedFiles,
  readContainedFile,
  readRegularFile,
} from './contained-files.ts';
import { runProgram } from './run-program.ts';

/** Creates `root/a/b.txt` with six bytes, and `secret.txt` beside the root. */
function createRoot() {
  const directory = temporaryDirectory();
  const root = path.join(directory, 'root');
  mkdirSync(path.join(root, 'a'), { recursive: true });
  writeFileSync(path.join(root, 'a/b.txt'), 'inside');
  writeFileSync(path.join(directory, 'secret.txt'), 'secret');
  return { directory, root };
}

it('reads a file of exactly the limit, and none that is larger', async () => {
  const { root } = createRoot();
  expect((await readContainedFile(root, 'a/b.txt', 6)).toString()).toBe('inside');
  await expect(readContainedFile(root, 'a/b.txt', 5)).rejects.toMatchObject({ code: 'too_large' });
  writeFileSync(path.join(root, 'empty'), '');
  expect(await readContainedFile(root, 'empty', 0)).toHaveLength(0);
});

it('refuses every way out of the folder', async () => {
  const { directory, root } = createRoot();
  symlinkSync(path.join(directory, 'secret.txt'), path.join(root, 'link.txt'));
  symlinkSync(directory, path.join(root, 'outside'));
  symlinkSync(path.join(root, 'a'), path.join(root, 'inside'));
  symlinkSync(root, path.join(directory, 'linked-root'));
  expect(await runProgram('mkfifo', [path.join(root, 'pipe')])).toMatchObject({ exitCode: 0 });
  const denied = [
    'link.txt',
    'outside/secret.txt',
    'inside/b.txt',
    '../secret.txt',
    'a/../../secret.txt',
    path.join(directory, 'secret.txt'),
    'a//b.txt',
    'a',
    'a/b.txt/c',
    'pipe',
    '',
  ];
  for (const file of denied) {
    await expect(readContainedFile(root, file, 100)).rejects.toMatchObject({
      code: 'denied',
    });
  }
  const linkedRoot = path.join(directory, 'linked-root');
  await expect(readContainedFile(linkedRoot, 'a/b.txt', 100)).rejects.toThrow('denied');
  await expect(readRegularFile(path.join(root, 'link.txt'), 100)).rejects.toThrow('denied');
  for (const name of ['outside', '..', '.', 'a/b.txt', 'link.txt']) {
    await expect(inspectContainedDirectory(root, name)).rejects.toThrow('denied');
  }
  for (const file of ['missing', 'missing/b.txt']) {
    await expect(inspectContainedFile(root, file)).rejects.toMatchObject({ code: 'not_found' });
  }
  await expect(inspectContainedDirectory(root, 'missing')).rejects.toThrow('not_found');
});

it('notices a file that changes during the read', async () => {
  const { directory, root } = createRoot();
  const file = path.join(root, 'a/b.txt');
  const grow = (text: string) => () => appendFileSync(file, text);
  await expect(readContainedFile(root, 'a/b.txt', 8, grow('more'))).rejects.toThrow('too_large');
  expect(await readContainedFile(root, 'a/b.txt', 100, grow('!'.repeat(50)))).toHaveLength(60);

  const replace = () => renameSync(path.join(directory, 'secret.txt'), file);
  await expect(readContainedFile(root, 'a/b.txt', 100, replace)).rejects.toThrow('denied');
});

it('lists the sizes of all files, but no folder with a link in it', async () => {
  const { root } = createRoot();
  linkSync(path.join(root, 'a/b.txt'), path.join(root, 'c'));
  expect(await listContainedFiles(root)).toEqual(
    new Map([
      ['a/b.txt', 6],
      ['c', 6],
    ]),
  );
  await expect(listContainedFiles(root, 1)).rejects.toMatchObject({ code: 'too_large' });
  symlinkSync('b.txt', path.join(root, 'a/link'));
  await expect(listContainedFiles(root)).rejects.toMatchObject({ code: 'denied' });
});
