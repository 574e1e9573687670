import { expect, test, vi } from 'vitest';
import type { NotebookSource } from '#shared/knowledge-bases/records.ts';
import { silentLogger } from '#shared/logger.ts';
import { interpolateMessage } from '../interpolate-message.ts';
import { createNotebookPageClient } from '../notebook-page-client.ts';
import { parseKnowledgeBaseRoute } from '../routes.ts';
import { KnowledgeBaseDetailSnapshot } from './detail-snapshot.ts';
import { fetchAllPages } from './fetch-all-pages.ts';
import { buildSourceTree, rootKey } from './source-tree.ts';

const source = (id: string, fields: Partial<NotebookSource> = {}): NotebookSource => ({
  id,
  title: id,
  sourceType: 'file',
  isDir: false,
  hasChildren: false,
  childrenCount: 0,
  status: 'ready',
  ...fields,
});

test.each([
  ['/knowledge-base/?sourceId=s', [null, false, 's']],
  ['/knowledge-base/featured', [null, true, null]],
  ['/knowledge-base/featured/n1/', ['n1', true, null]],
  ['/knowledge-base/my%20notes/', ['my notes', false, null]],
  ['/knowledge-base/100%', ['100%', false, null]],
  ['/knowledge-bases/n1?sourceId=s', [null, false, null]],
  ['', [null, false, null]],
])('parses the path "%s"', (path, [notebookId, featured, sourceId]) => {
  expect(parseKnowledgeBaseRoute(path)).toEqual({ notebookId, featured, sourceId });
});

test('reads every page, also from a service that always answers page 1', async () => {
  const items = Array.from({ length: 250 }, (_, index) => ({ id: `${index}` }));
  const readPage = vi.fn<
    (paging: { page: number; pageSize: number }) => Promise<{ currentPage: number; list: object[] }>
  >(async ({ page, pageSize }) => ({
    currentPage: 1,
    list: items.slice((page - 1) * pageSize, page * pageSize),
  }));
  expect(await fetchAllPages(readPage, ({ list }) => list)).toHaveLength(250);
  expect(readPage).toHaveBeenCalledTimes(3);
});

test('places sources below their folders and breaks loops', () => {
  const { childrenByParentId } = buildSourceTree([
    source('b10', { path: 'plans/b10' }),
    source('b9', { parentSourceId: 'folder' }),
    source('folder', { isDir: true, path: '/plans/' }),
    source('x', { parentSourceId: 'y' }),
    source('y', { parentSourceId: 'x' }),
    source('lost', { parentSourceId: 'gone' }),
  ]);
  const idsBelow = (key: string) => childrenByParentId.get(key)?.map(({ id }) => id);
  expect(idsBelow(rootKey)).toEqual(['folder', 'lost', 'x', 'y']);
  expect(idsBelow('folder')).toEqual(['b9', 'b10']);
});

test('fills placeholders and keeps unknown ones', () => {
  expect(interpolateMessage('{{name}} has {count} of {total}', { name: 'A', count: 2 })).toBe(
    'A has 2 of {total}',
  );
  const button = { type: 'button' } as never;
  expect(interpolateMessage('Press {button}.', { button })).toEqual(['Press ', button, '.']);
});

test('finds the sources of a notebook whose list comes back empty', async () => {
  const answers: Record<string, unknown> = {
    '/notebooks/n': { id: 'n', title: 'Plans', sourceCount: 2 },
    '/notebooks/n/sources': { sources: [], pagination: {} },
    '/notebooks/n/sources/a': source('a'),
  };
  const client = createNotebookPageClient(async ({ url }) => {
    if (!answers[url]) throw new Error('Not found');
    return answers[url];
  });
  const snapshot = await KnowledgeBaseDetailSnapshot({
    client,
    notebookId: 'n',
    featured: false,
    selectedSourceId: null,
    requestId: 'r',
    findSourceIds: async () => ['a', 'gone'],
    log: silentLogger,
  });
  expect(snapshot).toMatchObject({
    sourceList: [{ id: 'a' }],
    sourcePagination: { loadedCount: 1, totalSize: 1 },
    membersResp: null,
  });
});
