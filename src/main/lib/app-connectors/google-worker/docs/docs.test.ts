import type { docs_v1 as Docs } from '@googleapis/docs';
import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';

const document_id = 'document-id';
const path = `/v1/documents/${document_id}`;

const paragraph = (startIndex: number, ...texts: string[]): Docs.Schema$StructuralElement => {
  let index = startIndex;
  const elements = texts.map((content) => {
    const element = { startIndex: index, textRun: { content } };
    index += content.length;
    return element;
  });
  return { startIndex, endIndex: index, paragraph: { elements } };
};

const cell = (text: string) => ({ content: [paragraph(0, text)] });

const content: Docs.Schema$StructuralElement[] = [
  paragraph(1, 'aa', 'a\n'),
  {
    startIndex: 5,
    endIndex: 20,
    table: { tableRows: [{ tableCells: [cell('项目\n'), cell(' 金额 \n')] }] },
  },
  paragraph(20, 'b😀c\n'),
];

async function startWithDocument() {
  const worker = await startTestWorker();
  worker.google.answer(`GET ${path}`, ({ query }) => {
    const tabs = [{ tabProperties: { tabId: 't2' }, documentTab: { body: { content } } }];
    const document = { documentId: document_id, title: '计划' };
    const isTabbed = query.get('includeTabsContent') === 'true';
    return { body: { ...document, ...(isTabbed ? { tabs } : { body: { content } }) } };
  });
  return worker;
}

test('reads a document as text, with its structure only on request', async () => {
  const { call } = await startWithDocument();
  const read = await call('docs_read', { document_id });
  expect(read).toEqual({
    documentId: document_id,
    title: '计划',
    text: 'aaa\n项目\t金额\nb😀c\n',
    url: `https://docs.google.com/document/d/${document_id}`,
  });
  const whole = await call('docs_read', {
    document_url: `https://docs.google.com/document/d/${document_id}/edit`,
    include_body: true,
  });
  expect(whole.body.content).toHaveLength(3);
  await expect(call('docs_read')).rejects.toThrow('document_id or document_url is required');
});

test('reads every tab of a document, and finds text in the one that is named', async () => {
  const { google, call } = await startTestWorker();
  const toTab = (title: string, childTabs: Docs.Schema$Tab[] = []): Docs.Schema$Tab => ({
    tabProperties: { tabId: `t.${title}`, title },
    documentTab: { body: { content: [paragraph(1, `${title}的内容\n`)] } },
    childTabs,
  });
  const tabs = [toTab('概览', [toTab('细节')]), toTab('附录')];
  google.answer(`GET ${path}`, () => ({ body: { documentId: document_id, tabs } }));
  const { text, tabs: listed } = await call('docs_read', { document_id });
  expect(text).toBe('概览\n\n概览的内容\n\n细节\n\n细节的内容\n\n附录\n\n附录的内容\n');
  const { tab_id } = listed[1];
  const found = await call('docs_find_text', { document_id, tab_id, text_to_find: '细节的' });
  expect(found.matches).toMatchObject([{ tabId: tab_id, startIndex: 1 }]);
});

test.each([
  [
    { text_to_find: 'aa' },
    [
      { startIndex: 1, endIndex: 3 },
      { startIndex: 2, endIndex: 4 },
    ],
  ],
  [{ text_to_find: 'aa', instance: 2 }, [{ startIndex: 2 }]],
  [{ text_to_find: 'aa', instance: 3 }, []],
  // The match begins before the table and ends after it.
  [{ text_to_find: 'a\nb😀c' }, [{ startIndex: 3, endIndex: 24 }]],
  [{ text_to_find: '金额' }, []],
  [{ text_to_find: 'c', tab_id: 't2' }, [{ startIndex: 23, tabId: 't2' }]],
  [{ text_to_find: 'c', tab_id: 'unknown' }, []],
])('finds %o', async (search, expected) => {
  const { call } = await startWithDocument();
  const { matches } = await call('docs_find_text', { document_id, ...search });
  expect(matches).toMatchObject(expected);
});

test('reads tables and paragraphs by position', async () => {
  const { call } = await startWithDocument();
  const { tables } = await call('docs_read_tables', { document_id });
  expect(tables).toEqual([{ startIndex: 5, endIndex: 20, rows: [['项目', '金额']] }]);
  expect((await call('docs_read_tables', { document_id, tab_id: 'unknown' })).tables).toEqual([]);
  const find = async (index_within: number) =>
    (await call('docs_get_paragraph', { document_id, index_within })).paragraph;
  expect(await find(4)).toEqual({ startIndex: 1, endIndex: 5, text: 'aaa\n' });
  expect(await find(5)).toBeNull();
  expect(await find(20)).toMatchObject({ startIndex: 20 });
});

test('writes documents', async () => {
  const { google, call } = await startTestWorker();
  google.answer('POST /v1/documents', () => ({ body: { documentId: document_id } }));
  google.answer(`POST ${path}:batchUpdate`, () => ({
    body: { replies: [{ replaceAllText: { occurrencesChanged: 3 } }] },
  }));
  await call('docs_create', { title: '纪要', text: '第一项' });
  await call('docs_insert_text', { document_id, text: '完' });
  const change = { document_id, find: '甲方', replace_with: '公司' };
  expect(await call('docs_replace_text', change)).toMatchObject({ replaced: 3 });
  const requests = google.received(`POST ${path}:batchUpdate`).map(({ body }) => body.requests);
  expect(requests).toMatchObject([
    [{ insertText: { text: '第一项', location: { index: 1 } } }],
    [{ insertText: { text: '完', endOfSegmentLocation: {} } }],
    [{ replaceAllText: { containsText: { text: '甲方' }, replaceText: '公司' } }],
  ]);
});
