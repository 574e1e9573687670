import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { describe, expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { getLocalFilePathFromUrl } from '#shared/messages/local-paths.ts';
import { inspectFiles, personalKind, resourceKind, scanPersonalAssets } from './local-files.ts';
import {
  REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES,
  type ReferenceKitDocument,
  type ReferenceKitFrontmatter,
} from './types.ts';
import {
  localFileDisplayUrl,
  readLocalDetail,
  toMarketDetailView,
  toMineRecordView,
} from './views.ts';

function createKit(files: Record<string, string> = {}): string {
  const directory = path.join(temporaryDirectory(), 'kit');
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(path.dirname(path.join(directory, name)), { recursive: true });
    writeFileSync(path.join(directory, name), text);
  }
  return directory;
}

function documentOf(
  ext: Partial<ReferenceKitFrontmatter['ext']>,
  markdown = '',
): ReferenceKitDocument {
  return {
    dirName: 'kit',
    nameMismatch: false,
    markdown,
    frontmatter: {
      schema: 'reference-kit/v1',
      name: 'kit',
      version: '1.0.0',
      description: 'Pictures',
      created_at: '2026-05-01T08:00:00.000Z',
      updated_at: '2026-05-01T08:00:00.000Z',
      revision: 3,
      ext: { source: 'personal', resources: [], last_used_at: null, ...ext },
    },
  };
}

const personalFile = (file: string) => ({
  path: file,
  file_name: path.basename(file),
  file_size: null,
});

it('tells the kind of a file by its type at the market, or else by its name', () => {
  const cases = [
    [{ fileType: 1, fileName: 'a.pdf' }, 'image'],
    [{ fileType: '5', fileName: 'a' }, 'document'],
    [{ fileType: '4', fileName: 'a.CSV' }, 'text'],
    [{ fileType: '6', fileName: 'a', fileFormat: 'PPTX' }, 'document'],
    [{ fileType: '6', fileName: 'a.png' }, 'other'],
  ] as const;
  for (const [file, kind] of cases) expect(resourceKind(file)).toBe(kind);
  const names = ['a.MOV', 'b.MD', 'c.svg', 'd.flac', 'e.html', 'f.exe', 'g'];
  const kinds = ['video', 'text', 'image', 'audio', 'document', 'other', 'other'];
  expect(names.map(personalKind)).toEqual(kinds);
});

describe('the entry in the list', () => {
  const view = (ext: Partial<ReferenceKitFrontmatter['ext']>, markdown?: string) =>
    toMineRecordView(documentOf(ext, markdown), (file) => `kit:${file}`, 0);

  it('shows the best picture of each cover, and none from outside the kit', () => {
    const covers = [
      { path: 'assets/a.png', thumbnail_path: 'assets/covers/1.jpg' },
      { path: 'assets/b.png', origin: 'https://cdn.example.com/b.png' },
      { path: null, origin: 'https://cdn.example.com/c.png' },
      { path: null },
      { path: '../other/secret.png' },
      { path: null, origin: 'http://127.0.0.1:3000/' },
    ];
    const { covers: urls, markdownPreview } = view({ covers }, '# Text');
    expect(urls).toEqual([
      'kit:assets/covers/1.jpg',
      'kit:assets/b.png',
      'https://cdn.example.com/c.png',
    ]);
    expect(markdownPreview).toBeUndefined();
  });

  it('shows the beginning of the text instead, if there is any', () => {
    expect(view({}, `\n\n# Text ${'😀'.repeat(1000)}`).markdownPreview).toMatch(
      /^# Text (?:😀)+$/u,
    );
    expect(view({}, ' \n')).not.toHaveProperty('markdownPreview');
  });
});

describe('the details', () => {
  it('hold the addresses and texts of the files that are really in the kit', async () => {
    const directory = createKit({
      'assets/图 1.png': 'picture',
      'assets/covers/1.jpg': 'small',
      'assets/notes.md': '"Notes"',
      'assets/plan.pdf': 'plan',
      'assets/table.xlsx': 'table',
    });
    symlinkSync('/etc/hostname', path.join(directory, 'assets/link.txt'));
    const files = ['图 1.png', 'notes.md', 'plan.pdf', 'table.xlsx', 'link.txt', '../../x.png'];
    const picture = 'assets/图 1.png';
    const doc = documentOf(
      {
        resources: files.map((name) => personalFile(`assets/${name}`)),
        covers: [{ path: picture, thumbnail_path: 'assets/covers/1.jpg' }],
      },
      '![](<./assets/图%201.png>) ![](assets/link.txt) ![](https://example.com/a.png)',
    );
    const urlOf = (file: string): string =>
      pathToFileURL(path.join(directory, file)).href.replace('file:', 'local-file:');
    const detail = await readLocalDetail(doc, directory, localFileDisplayUrl);
    expect(detail).toMatchObject({
      id: 'kit',
      revision: 3,
      author: null,
      coverUrl: urlOf('assets/covers/1.jpg'),
      assetUrls: { './assets/图%201.png': urlOf(picture) },
    });
    expect(Object.keys(detail.assetUrls)).toHaveLength(1);
    const nothing = { size: null, url: null, coverUrl: null, duration: null };
    expect(detail.files).toEqual([
      {
        ...nothing,
        name: '图 1.png',
        kind: 'image',
        size: '7',
        url: urlOf(picture),
        coverUrl: urlOf('assets/covers/1.jpg'),
        linkHrefs: [picture],
      },
      {
        ...nothing,
        name: 'notes.md',
        kind: 'text',
        size: '7',
        textContent: '"Notes"',
        linkHrefs: ['assets/notes.md'],
      },
      {
        ...nothing,
        name: 'plan.pdf',
        kind: 'document',
        size: '4',
        url: urlOf('assets/plan.pdf'),
        linkHrefs: ['assets/plan.pdf'],
      },
      {
        ...nothing,
        name: 'table.xlsx',
        kind: 'document',
        size: '5',
        linkHrefs: ['assets/table.xlsx'],
      },
      { ...nothing, name: 'link.txt', kind: 'text', textContent: null },
      { ...nothing, name: 'x.png', kind: 'image' },
    ]);
    expect(getLocalFilePathFromUrl(detail.files[0]!.url!)).toBe(path.join(directory, picture));
  });

  it('hold as many texts as fit into one answer', async () => {
    const half = 'x'.repeat(REFERENCE_KIT_DETAIL_MAX_RESPONSE_BYTES * 0.6);
    const directory = createKit({
      'assets/1.txt': half,
      'assets/2.txt': half,
      'assets/3.txt': '3',
    });
    const resources = [1, 2, 3].map((number) => personalFile(`assets/${number}.txt`));
    const read = (markdown: string) =>
      readLocalDetail(documentOf({ resources }, markdown), directory, localFileDisplayUrl);
    const { files } = await read('');
    expect(files.map(({ textContent }) => textContent?.length)).toEqual([
      half.length,
      undefined,
      1,
    ]);
    await expect(read(half + half)).rejects.toThrow('readFailed');
  });

  it('of a market kit hold only addresses that may be loaded', () => {
    const file = { fileName: 'a.png', fileType: '1', fileSize: 12, duration: '', coverUrl: null };
    const view = toMarketDetailView({
      id: 'm-1',
      name: 'Kit',
      nameEn: null,
      nameCn: null,
      description: '',
      covers: ['http://localhost/a.png'],
      version: '1',
      createdAt: '',
      updatedAt: '',
      authorName: ' ',
      markdown: '',
      resources: [
        { ...file, url: 'https://cdn.example.com/a.png' },
        { ...file, url: 'http://[::1]/a.png' },
      ],
      recommendedPrompt: ' ',
      inputSuggestions: [],
    });
    expect(view).toMatchObject({ coverUrl: null, author: null, recommendedPrompt: null });
    expect(view.files.map(({ url }) => url)).toEqual(['https://cdn.example.com/a.png', null]);
    expect(view.files[0]).toMatchObject({ kind: 'image', size: '12', duration: null });
  });
});

it('finds the assets of a kit in order, without the small pictures of its covers', async () => {
  const directory = createKit({
    'REFERENCE_KIT.md': '',
    'assets/b.txt': '',
    'assets/a/c.png': '',
    'assets/Covers/1.jpg': '',
    'assets/a/covers/d.png': '',
  });
  symlinkSync(directory, path.join(directory, 'assets/link'));
  const all = ['assets/Covers/1.jpg', 'assets/a/c.png', 'assets/a/covers/d.png', 'assets/b.txt'];
  expect(await scanPersonalAssets(directory, { includeCovers: true })).toEqual(all);
  expect(await scanPersonalAssets(directory)).toEqual(all.slice(1));
  expect(await scanPersonalAssets(directory, { limit: 1 })).toEqual(all.slice(1, 2));
  expect(await scanPersonalAssets(path.join(directory, 'none'))).toEqual([]);
  await expect(inspectFiles(directory)).rejects.toThrow('invalidResponse');
  await expect(inspectFiles(path.join(directory, 'none'))).rejects.toThrow('invalidResponse');
});
