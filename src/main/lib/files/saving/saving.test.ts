import { chmodSync, existsSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { RemoteFileCache, sanitizeRemoteFileName } from '../remote-cache/remote-file-cache.ts';
import { writePastedText } from './pasted-text.ts';
import { suggestTextDocumentCopyPath } from './text-documents.ts';

test('the name of a copy is free and fits the file system', async () => {
  const file = path.join(temporaryDirectory(), `${'报'.repeat(100)}.md`);
  const first = await suggestTextDocumentCopyPath(file, 'Copy', true);
  expect(path.basename(first)).toBe(`${'报'.repeat(81)} - Copy.md`);
  writeFileSync(first, '');
  expect(await suggestTextDocumentCopyPath(file, 'Copy', true)).toMatch(/报 - Copy \(2\)\.md$/);
});

test('pasted text stays in its folder', async () => {
  const directory = temporaryDirectory();
  const options = { userDataDirectory: () => directory, assertAllowed() {} };
  const write = (subChatId: string, filename?: string) =>
    writePastedText({ subChatId, filename, text: '报' }, options);
  expect(readFileSync((await write('a')).filePath, 'utf8')).toBe('报');
  await expect(write('..')).rejects.toThrow('single path component');
  await expect(write('a', 'b\\c')).rejects.toThrow('single path component');
});

test('a remote file gets a safe name, and is downloaded again only if its copy is damaged', async () => {
  const url = 'http://files/a%20b.pdf';
  expect(['..', '', 'x/y', 'z.md'].map((name) => sanitizeRemoteFileName(name, url))).toEqual([
    'source.pdf',
    'a b.pdf',
    'x_y.pdf',
    'z.md',
  ]);
  expect(sanitizeRemoteFileName(`${'报'.repeat(100)}.docx`, url)).toBe(`${'报'.repeat(60)}.docx`);
  const directory = temporaryDirectory();
  let downloads = 0;
  const cache = new RemoteFileCache({
    directory: () => directory,
    fetch: async () => new Response(`copy ${++downloads}`),
  });
  const load = async () =>
    (await cache.cacheRemoteFile({ url, fileName: '', cacheKey: 'k' })).filePath;
  const [file] = await Promise.all([load(), load()]);
  expect(readFileSync(await load(), 'utf8')).toBe('copy 1');
  chmodSync(file, 0o600);
  writeFileSync(file, 'cut');
  expect(readFileSync(await load(), 'utf8')).toBe('copy 2');
  const damaged = cache.cacheRemoteFile({ url, fileName: '', cacheKey: 'other', sha256: '0' });
  await expect(damaged).rejects.toThrow('DOWNLOAD_DIGEST_MISMATCH');
});

test('a viewed copy cannot be changed, and goes after a month; an attached one belongs to its message', async () => {
  const directory = temporaryDirectory();
  const cache = new RemoteFileCache({
    directory: () => directory,
    fetch: async () => new Response('original'),
  });
  const load = async (cacheKey?: string) =>
    (await cache.cacheRemoteFile({ url: 'http://files/a.txt', fileName: '', cacheKey })).filePath;
  const viewed = await load('first');
  expect(statSync(viewed).mode & 0o222).toBe(0);
  const attached = await load();
  writeFileSync(attached, 'changed by the agent');
  expect(readFileSync(await load(), 'utf8')).toBe('original');
  expect(readFileSync(attached, 'utf8')).toBe('changed by the agent');

  for (const copy of [viewed, attached]) utimesSync(path.dirname(copy), 0, 0);
  await load('second');
  expect([existsSync(viewed), existsSync(attached)]).toEqual([false, true]);
});
