import type { slides_v1 as Slides } from '@googleapis/slides';
import { expect, test } from 'vitest';
import { startTestWorker } from '../test/worker-client.ts';

const presentation_id = 'presentation-id';
const path = `/v1/presentations/${presentation_id}`;

const text = (...runs: string[]): Slides.Schema$TextContent => ({
  textElements: [{ paragraphMarker: {} }, ...runs.map((content) => ({ textRun: { content } }))],
});

const slides: Slides.Schema$Page[] = [
  {
    objectId: 's1',
    pageElements: [
      { shape: { text: text(' 标题\n') } },
      { shape: {} },
      { elementGroup: { children: [{ shape: { text: text('图例') } }] } },
    ],
  },
  {
    objectId: 's2',
    pageElements: [
      { shape: { text: text(' \n') } },
      {
        objectId: 'table',
        table: {
          tableRows: [{ tableCells: [{ text: text('一', '月 ') }, { text: text('10') }, {}] }],
        },
      },
    ],
  },
  { objectId: 's3' },
];

test('reads the texts, tables and slides of a presentation', async () => {
  const { google, call } = await startTestWorker();
  google.answer(`GET ${path}`, () => ({ body: { title: '汇报', slides } }));
  const target = { presentation_id };
  expect((await call('slides_read_text', target)).slides).toEqual([
    { slideNumber: 1, text: ['标题', '图例'] },
    { slideNumber: 2, text: ['一', '月', '10'] },
    { slideNumber: 3, text: [] },
  ]);
  expect(await call('slides_read_tables', target)).toMatchObject({
    tables: [{ slideNumber: 2, objectId: 'table', rows: [['一月', '10', '']] }],
    total_tables: 1,
  });
  expect(await call('slides_get_slide', { ...target, slide_object_id: 's3' })).toEqual({
    objectId: 's3',
    pageElements: [],
    slideProperties: {},
  });
  await expect(call('slides_get_slide', { ...target, slide_object_id: 'x' })).rejects.toThrow(
    "drive.get_slide: slide_object_id 'x' not found in presentation",
  );
});

test('creates presentations, from a template too, and changes them', async () => {
  const { google, call } = await startTestWorker();
  google.answer(`POST /drive/v3/files/${presentation_id}/copy`, () => ({ body: { id: 'copy' } }));
  google.answer('POST /v1/presentations', () => ({ body: { presentationId: 'blank' } }));
  google.answer(`POST ${path}:batchUpdate`, () => ({
    body: { replies: [{ replaceAllText: { occurrencesChanged: 2 } }] },
  }));
  const copy = await call('slides_create', { template_presentation_id: presentation_id });
  expect(copy.url).toBe('https://docs.google.com/presentation/d/copy');
  expect(google.requests[0]?.content.toString()).toBe('{}');
  expect(await call('slides_create', { title: '新' })).toMatchObject({ presentationId: 'blank' });
  const change = { presentation_id, find: '{{客户}}', replace_with: '公司' };
  expect(await call('slides_replace_text', change)).toMatchObject({ replaced: 2 });
  await call('slides_add_slide', { presentation_id, title: '小结', body: '完' });
  const [, addition] = google.received(`POST ${path}:batchUpdate`);
  expect(addition?.body.requests).toMatchObject([
    { createSlide: { slideLayoutReference: { predefinedLayout: 'TITLE_AND_BODY' } } },
    { insertText: { text: '小结' } },
    { insertText: { text: '完' } },
  ]);
});
