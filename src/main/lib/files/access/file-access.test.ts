import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { FileSearch } from '../search/file-search.ts';
import { scanDirectory } from '../search/scan-directory.ts';
import { FileService } from './file-service.ts';
import { isProgram } from './programs.ts';
import { isSecretFile } from './secret-files.ts';
import { loadFilePreview } from './text-preview.ts';

test('opens documents, only reveals programs, and refuses secrets', async () => {
  const home = temporaryDirectory();
  const calls: [string, string][] = [];
  const isSecret = (file: string): Promise<boolean> =>
    isSecretFile(file, {
      secret: [path.join(home, 'data')],
      workspaces: [path.join(home, 'data/workspace')],
    });
  const files = new FileService({
    authorize: ({ path: name }) => realpath(path.join(home, name)),
    isSecret,
    openPath: async (file) => void calls.push(['open', path.relative(home, file)]),
    showInFolder: async (file) => void calls.push(['show', path.relative(home, file)]),
  });
  for (const name of [
    'report.pdf',
    'report.pdf.desktop',
    'tool',
    'data/auth.dat',
    'data/workspace/a.md',
  ]) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    writeFileSync(path.join(home, name), name);
  }
  chmodSync(path.join(home, 'tool'), 0o755);
  const open = (name: string) => files.openFile({ subChatId: 'sub-chat', path: name });
  for (const name of ['report.pdf', 'report.pdf.desktop', 'tool', 'data/workspace/a.md', 'data']) {
    await open(name).catch((error: Error) => calls.push(['refused', error.message]));
  }
  await expect(open('missing')).rejects.toThrow('FILE_NOT_FOUND');
  await expect(
    files.loadPreview({ subChatId: 'sub-chat', path: 'data/auth.dat' }, 'card'),
  ).rejects.toThrow('FILE_ACCESS_DENIED');
  const search = (name: string) =>
    files.search({ projectPath: path.join(home, name), query: 'a', limit: 5 });
  symlinkSync(path.join(home, 'data'), path.join(home, 'link'));
  await expect(search('link')).rejects.toThrow('FILE_ACCESS_DENIED');
  expect((await search('data/workspace')).items).toHaveLength(1);
  expect(calls).toEqual([
    ['open', 'report.pdf'],
    ['show', 'report.pdf.desktop'],
    ['show', 'tool'],
    ['open', 'data/workspace/a.md'],
    ['refused', 'FILE_ACCESS_DENIED'],
  ]);
});

test.each([
  ['a plan of the office', 'Plan.DWG', false],
  ['a film', 'film.mp4', false],
  ['a folder with a full stop', 'Sales 2.5/', false],
  ['a macOS application', 'Mail.app/', true],
  ['a script that Windows runs', 'a.js', true],
  ['a change of the Windows registry', 'a.reg', true],
  ['a name that Windows shortens to "a.js"', 'a.js.', true],
  ['a script that macOS runs', 'a.tool', true],
])('opening may run code: %s, "%s", %s', async (_what, name, expected) => {
  const file = path.join(temporaryDirectory(), name);
  if (name.endsWith('/')) mkdirSync(file);
  else writeFileSync(file, '');
  expect(await isProgram(file)).toBe(expected);
});

test('a preview shows the beginning of a text, in any of its encodings', async () => {
  const file = path.join(temporaryDirectory(), 'file');
  const utf16 = Buffer.from('Report, 报告', 'utf16le');
  const swapped = Buffer.from(utf16).swap16();
  const cases: [string, Buffer, object][] = [
    ['empty', Buffer.alloc(0), { state: 'ready', content: '', isComplete: true }],
    ['marked', Buffer.from('\uFEFFabc'), { state: 'ready', content: 'abc' }],
    ['utf-16le', Buffer.concat([Buffer.from([0xff, 0xfe]), utf16]), { content: 'Report, 报告' }],
    ['utf-16be', swapped, { content: 'Report, 报告' }],
    [
      'cut',
      Buffer.from(`a${'报'.repeat(6000)}`),
      { content: `a${'报'.repeat(5461)}`, isComplete: false },
    ],
    ['latin1', Buffer.from('für', 'latin1'), { state: 'not-supported', reason: 'text-encoding' }],
    [
      'pdf',
      Buffer.from('%PDF-1.7\n'),
      { state: 'not-supported', reason: 'file-format', fileSizeBytes: 9 },
    ],
    ['binary', Buffer.from([0, 1, 2, 0, 0, 5]), { state: 'not-supported', reason: 'file-format' }],
  ];
  for (const [name, bytes, expected] of cases) {
    writeFileSync(file, bytes);
    expect({ name, ...(await loadFilePreview(file, 'card')) }).toMatchObject({ name, ...expected });
  }
  expect(await loadFilePreview(path.dirname(file), 'card')).toMatchObject({
    reason: 'file-format',
  });
  expect(await loadFilePreview(`${file}-missing`, 'card')).toEqual({
    state: 'failed',
    reason: 'not-found',
  });
  execFileSync('mkfifo', [`${file}-pipe`]);
  expect(await loadFilePreview(`${file}-pipe`, 'card')).toMatchObject({ reason: 'file-format' });
});

test('a folder with very many files does not hide the others, and access is checked for folders only', async () => {
  const home = temporaryDirectory();
  const write = (folder: string, name: string) => {
    mkdirSync(path.join(home, folder), { recursive: true });
    writeFileSync(path.join(home, folder, name), '');
  };
  for (const folder of ['archive', 'mail', 'photos']) {
    for (let count = 0; count < 20; count += 1) write(folder, `${count}.jpg`);
  }
  write('documents/2026', 'Budget.xlsx');
  const checked: string[] = [];
  const canRead = (file: string) => checked.push(path.relative(home, file)) > 0;
  const scope = { cacheKey: 'ann', assertCurrent() {}, assertPath() {}, canRead };
  const found = await scanDirectory(home, { maxEntries: 20, scope });
  expect(found).toHaveLength(20);
  expect(found).toContainEqual({ path: 'documents/2026/Budget.xlsx', type: 'file' });
  expect(checked.sort()).toEqual(['', 'archive', 'documents', 'documents/2026', 'mail', 'photos']);
});

test('files and folders are found by their names, the closest first', async () => {
  const directory = temporaryDirectory();
  for (const name of [
    'reports/q3.md',
    'old/report.md',
    'a\nreport.md',
    'node_modules/report.md',
    '.git/report',
    'Übersicht.md'.normalize('NFD'),
  ]) {
    mkdirSync(path.dirname(path.join(directory, name)), { recursive: true });
    writeFileSync(path.join(directory, name), '');
  }
  const files = new FileSearch();
  const search = (query: string, limit: number, projectPath = directory) =>
    files.search({ projectPath, query, limit });
  expect((await search('REPORT', 10)).items).toEqual([
    { path: 'reports', type: 'folder' },
    { path: 'old/report.md', type: 'file' },
    { path: 'a\nreport.md', type: 'file' },
    { path: 'reports/q3.md', type: 'file' },
  ]);
  expect(await search('', 1)).toEqual({ items: [{ path: 'old', type: 'folder' }], hasMore: true });
  expect((await search('über', 1)).items).toHaveLength(1);
  expect((await search('', 1, path.join(directory, 'missing'))).items).toEqual([]);
  const scope = {
    cacheKey: 'ann',
    assertCurrent() {},
    assertPath() {},
    canRead: (file: string) => path.basename(file) !== 'old',
  };
  expect(
    await files.search({ projectPath: directory, query: 'report', limit: 2, offset: 1 }, scope),
  ).toEqual({
    items: [
      { path: 'a\nreport.md', type: 'file' },
      { path: 'reports/q3.md', type: 'file' },
    ],
    hasMore: false,
  });
});
