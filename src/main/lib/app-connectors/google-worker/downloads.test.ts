import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { GoogleDownloads } from './downloads.ts';

const content = Buffer.from('secret');
const download = { prefix: 'gmail-attachment', filename: '../a/报告.pdf', content };

function setUp() {
  const temporaryRoot = temporaryDirectory();
  const downloads = new GoogleDownloads({ log, temporaryRoot, now: () => 5 });
  return {
    temporaryRoot,
    shared: path.join(temporaryRoot, 'devizovev-google-downloads'),
    downloads,
  };
}

test('saves a file that only the user can read, and a copy for the user', async () => {
  const { downloads, shared } = setUp();
  downloads.downloadsDir = temporaryDirectory();
  const name = 'gmail-attachment-5-__a_报告.pdf';
  const copy = path.join(downloads.downloadsDir, name);
  expect(await downloads.saveGoogleDownload(download)).toEqual({
    filePath: copy,
    tempFilePath: path.join(shared, name),
    copiedToDownloads: true,
    downloadsFilePath: copy,
  });
  expect(readFileSync(copy, 'utf8')).toBe('secret');
  expect(statSync(shared).mode & 0o777).toBe(0o700);
  expect(statSync(path.join(shared, name)).mode & 0o777).toBe(0o600);
  // A second file of the same moment gets a name of its own.
  const next = await downloads.saveGoogleDownload(download);
  expect(next.filePath).toContain('gmail-attachment-6-');
  rmSync(downloads.downloadsDir, { recursive: true });
  expect(await downloads.saveGoogleDownload(download)).toMatchObject({
    filePath: path.join(shared, 'gmail-attachment-7-__a_报告.pdf'),
    copiedToDownloads: false,
  });
});

test.each([
  ['Plan v1.2 as agreed with all departments', 'Plan v1.2 as agreed with all departments'],
  [`${'报告'.repeat(40)}.pdf`, `${'报告'.repeat(19)}.pdf`],
])('names the file for "%s"', async (filename, name) => {
  const { tempFilePath } = await setUp().downloads.saveGoogleDownload({ ...download, filename });
  expect(path.basename(tempFilePath)).toBe(`gmail-attachment-5-${name}`);
});

test.each(['readable by others', 'a link'])(
  'avoids a shared directory that is %s',
  async (kind) => {
    const { downloads, shared, temporaryRoot } = setUp();
    if (kind === 'a link') symlinkSync(temporaryDirectory(), shared);
    else mkdirSync(shared, { mode: 0o755 });
    const { tempFilePath } = await downloads.saveGoogleDownload(download);
    const own = path.dirname(tempFilePath);
    expect(path.dirname(own)).toBe(temporaryRoot);
    expect(readdirSync(shared)).toEqual([]);
    expect(statSync(own).mode & 0o777).toBe(0o700);
    expect(path.dirname((await downloads.saveGoogleDownload(download)).tempFilePath)).toBe(own);
  },
);

test('leaves no half of a file', async () => {
  const { downloads, shared } = setUp();
  const breaking = async function* () {
    yield content;
    throw new Error('Connection lost');
  };
  await expect(downloads.saveGoogleDownload({ ...download, content: breaking() })).rejects.toThrow(
    'Connection lost',
  );
  expect(readdirSync(shared)).toEqual([]);
});
