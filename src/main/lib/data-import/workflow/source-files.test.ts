import { appendFile, readFile, truncate, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { copySessionTranscript } from './session-transcripts.ts';
import { copySourceFile, openSourceFile, readSourceLines } from './source-files.ts';

test('copying a file to which another program keeps writing ends', async () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'program.log');
  const block = Buffer.alloc(256 * 1024);
  await writeFile(file, block);
  let blocks = 0;
  const most = 1000;
  const copying = copySourceFile(file, path.join(directory, 'copy.log')).then(
    () => 'copied',
    () => 'changed',
  );
  const ended = copying.then(() => true);
  while (blocks < most && !(await Promise.race([ended, appendFile(file, block)]))) blocks += 1;
  expect(await copying).toBe('changed');
  expect(blocks).toBeLessThan(most);
});

test('lines end only at line feeds, wherever the file is read in pieces', async () => {
  const file = path.join(temporaryDirectory(), 'lines');
  const lines = ['', 'a\u2028b\rc', '茶'.repeat(50_000), 'x'.repeat(65_536), 'last'];
  await writeFile(file, lines.join('\n'));
  await using handle = await openSourceFile(file);
  const read: string[] = [];
  for await (const line of readSourceLines(handle)) read.push(line.toString());
  expect(read).toEqual(lines);
  expect(await readFile(file, 'utf8')).toBe(lines.join('\n'));
});

test('a transcript that no engine could load is not copied', async () => {
  const directory = temporaryDirectory();
  const file = path.join(directory, 'session.jsonl');
  await writeFile(file, '{"type":"user"}\n');
  const session = { sessionId: 's', cwd: directory, configDirectory: directory };
  const copy = () =>
    copySessionTranscript(file, session, (value) => value, new AbortController().signal);
  await truncate(file, 2 ** 30);
  expect(await copy()).toBe(false);
  await truncate(file, 100);
  expect(await copy()).toBe(true);
});
