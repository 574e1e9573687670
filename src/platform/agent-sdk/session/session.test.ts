import { mkdirSync, writeFileSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { deleteSession, forkSession, readSession } from './session-files.ts';
import { getSessionMessages, importSessionToStore, InMemorySessionStore } from './session-store.ts';
import {
  encodeTranscriptProjectDirectory,
  listTranscriptProjectDirectoryCandidates,
  mainSessionTranscriptPath,
  sdkConfigDirectory,
  withSdkConfigDirectory,
} from './transcript-paths.ts';
import { Transcript } from './transcript.ts';

test('names the directory of a project', () => {
  expect(listTranscriptProjectDirectoryCandidates('/home/ann/my files')).toEqual([
    '-home-ann-my-files',
  ]);
  expect(encodeTranscriptProjectDirectory('/é😀')).toBe('----');
  const fits = `/${'a'.repeat(199)}`;
  expect(encodeTranscriptProjectDirectory(fits)).toBe(`-${'a'.repeat(199)}`);
  const long = `${fits}b`;
  expect(listTranscriptProjectDirectoryCandidates(long)).toEqual([
    expect.stringMatching(/^-a{199}-[0-9a-z]+$/),
    `-${'a'.repeat(199)}b`,
  ]);
  expect(listTranscriptProjectDirectoryCandidates('a'.repeat(256))).toHaveLength(1);
  expect(() => mainSessionTranscriptPath('/', '../other', '/config')).toThrow('SESSION_ID_INVALID');
});

test('operations that overlap see their own directory', async () => {
  const look = async (): Promise<string> => {
    await new Promise((resolve) => setTimeout(resolve, 5));
    return sdkConfigDirectory();
  };
  const seen = [withSdkConfigDirectory('/ann', look), withSdkConfigDirectory('/bob', look)];
  expect(await Promise.all(seen)).toEqual(['/ann', '/bob']);
});

test('a fork ends where it was asked to, and lives on without its source', async () => {
  const directory = temporaryDirectory();
  await withSdkConfigDirectory(directory, async () => {
    const dir = '/work';
    const file = mainSessionTranscriptPath(dir, 'source');
    mkdirSync(path.dirname(file), { recursive: true });
    const lines = ['one', 'two', 'three'].map((uuid) =>
      JSON.stringify({ type: 'user', uuid, message: { role: 'user', content: uuid } }),
    );
    writeFileSync(file, lines.join('\n'));
    await forkSession('source', { dir, newSessionId: 'fork', lastMessageId: 'two' });
    await deleteSession('source', { dir, temporaryDirectory: directory });
    await expect(readSession('source', { dir })).rejects.toThrow('Session source not found');
    expect(await readSession('fork', { dir })).toMatchObject([
      { uuid: 'one', sessionId: 'fork' },
      { uuid: 'two' },
    ]);

    const observed: string[] = [];
    const sessionStore = new InMemorySessionStore((_id, batch) =>
      observed.push(...batch.map(({ uuid }) => uuid)),
    );
    await importSessionToStore('fork', sessionStore, { dir });
    await deleteSession('fork', { dir, temporaryDirectory: directory });
    expect(getSessionMessages('fork', { sessionStore, view: 'historical' })).toHaveLength(2);
    expect(observed).toEqual(['one', 'two']);
  });
});

test('a message appended during a rewind is kept, also after a restart', async () => {
  const file = path.join(temporaryDirectory(), 'transcript.jsonl');
  const open = () => Transcript.open(file, { sessionId: 's', cwd: '/work', mustExist: false });
  const transcript = await open();
  const say = (content: string): Promise<void> =>
    transcript.append({
      type: 'user',
      uuid: content,
      parent_tool_use_id: null,
      message: { role: 'user', content },
    });
  for (const text of ['one', 'two', 'three']) await say(text);
  const rewinding = transcript.rewind('two');
  await say('four');
  expect(await rewinding).toBe('one');
  const kept = [{ content: 'one' }, { content: 'four' }];
  expect(transcript.messages).toMatchObject(kept);
  await transcript.close();
  const reopened = await open();
  expect(reopened.messages).toMatchObject(kept);
  await reopened.close();
});

test('a message that a full disk has refused is written with the next one', async () => {
  const file = path.join(temporaryDirectory(), 'transcript.jsonl');
  const openTranscript = () =>
    Transcript.open(file, { sessionId: 's', cwd: '/work', mustExist: false });
  const transcript = await openTranscript();
  const say = (content: string): Promise<void> =>
    transcript.append({
      type: 'user',
      parent_tool_use_id: null,
      message: { role: 'user', content },
    });
  await say('one');
  const probe = await open(file);
  const handles = Object.getPrototypeOf(probe) as FileHandle;
  await probe.close();
  vi.spyOn(handles, 'appendFile').mockImplementationOnce(async function (this: FileHandle, text) {
    await this.write(String(text).slice(0, 9));
    throw new Error('ENOSPC');
  });
  // Long texts are written in pieces of 64 KiB, and the first one would end in the middle of the emoji.
  const two = `${'a'.repeat(64 * 1024 - 1)}😀 "${'é\n'.repeat(64 * 1024)}`;
  await expect(say(two)).rejects.toThrow('ENOSPC');
  await say('three');
  await transcript.close();
  const reopened = await openTranscript();
  const contents = reopened.messages.map((message) => message.content);
  expect(contents).toEqual(['one', two, 'three']);
  await reopened.close();
});
