import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { expect, test } from 'vitest';
import { isRestoreEntry, type RestoreEntry } from './restore-entry.ts';
import { RestoreFile } from './restore-file.ts';

const entry: RestoreEntry = {
  tabId: 't',
  url: 'https://a.example/',
  description: '',
  title: 'A',
  createdAt: 1,
};

function createRestoreFile(content?: string) {
  const file = path.join(temporaryDirectory(), 'tabs.json');
  if (content !== undefined) writeFileSync(file, content);
  const open = (): RestoreFile =>
    new RestoreFile({ getRestoreFilePath: () => file, log: silentLogger });
  const readSessions = (): unknown => JSON.parse(readFileSync(file, 'utf8')).sessions;
  return { file, open, readSessions };
}

test.each<[boolean, object]>([
  [true, {}],
  [true, { url: '', filePath: '/a/page.HTM' }],
  [false, { filePath: '/a/page.html' }],
  [false, { url: '', filePath: 'page.html' }],
  [false, { url: '', filePath: '/a/page.txt' }],
  [false, { url: 'example' }],
  [false, { tabId: '' }],
  [false, { createdAt: NaN }],
  [false, { title: undefined }],
])('%s: an entry with %j', (isValid, fields) => {
  expect(isRestoreEntry({ ...entry, ...fields })).toBe(isValid);
});

test('what other processes and versions have written is kept', () => {
  const content = { version: 3, sessions: { broken: [{ tabId: 1 }], other: [entry] } };
  const { file, open, readSessions } = createRestoreFile(JSON.stringify(content));
  const restoreFile = open();
  expect(restoreFile.readInAppBrowserRestoreEntries('broken')).toEqual([]);
  expect(restoreFile.readInAppBrowserRestoreEntries('other')).toEqual([entry]);
  open().writeInAppBrowserRestoreEntriesVerified('second', [entry]);
  restoreFile.writeInAppBrowserRestoreEntriesVerified('first', [entry]);
  restoreFile.writeInAppBrowserRestoreEntriesVerified('other', []);
  expect(JSON.parse(readFileSync(file, 'utf8')).version).toBe(3);
  expect(readSessions()).toEqual({
    ...content.sessions,
    other: undefined,
    first: [entry],
    second: [entry],
  });
});

test.each(['{"sessions":', '[]', ''])(
  'a damaged file (%s) is set aside and replaced',
  (content) => {
    const { file, open, readSessions } = createRestoreFile(content);
    const restoreFile = open();
    restoreFile.writeInAppBrowserRestoreEntriesVerified('chat', [entry]);
    expect(readSessions()).toEqual({ chat: [entry] });
    const [aside] = readdirSync(path.dirname(file)).filter((name) => name.includes('.damaged-'));
    expect(readFileSync(path.join(path.dirname(file), aside!), 'utf8')).toBe(content);

    writeFileSync(file, 'damaged while it runs');
    restoreFile.writeInAppBrowserRestoreEntriesVerified('next', [entry]);
    expect(readSessions()).toEqual({ chat: [entry], next: [entry] });
  },
);

test('what could not be written is written with the next flush', () => {
  const folder = path.join(temporaryDirectory(), 'data');
  const file = path.join(folder, 'tabs.json');
  const restoreFile = new RestoreFile({ getRestoreFilePath: () => file, log: silentLogger });
  writeFileSync(folder, 'a file in the place of the folder');
  const write = () => restoreFile.writeInAppBrowserRestoreEntriesVerified('chat', [entry]);
  expect(write).toThrow('could not be set aside');
  restoreFile.flushSnapshot();
  rmSync(folder);
  restoreFile.flushSnapshot();
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ sessions: { chat: [entry] } });
  expect(readdirSync(folder)).toEqual(['tabs.json']);
});

test('the tabs of deleted conversations are forgotten', () => {
  const { open, readSessions } = createRestoreFile(
    JSON.stringify({ sessions: { kept: [entry], deleted: [entry] } }),
  );
  open().forgetDeletedConversations((id) => id === 'kept');
  expect(readSessions()).toEqual({ kept: [entry] });
});
