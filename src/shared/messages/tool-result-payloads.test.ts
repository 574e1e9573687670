import { expect, test } from 'vitest';
import { displayRequestViews, readWidgetTemplate } from './tool-result-payloads.ts';

const template = { template_html: '<b>1</b>' };
const pack = (value: unknown, times: number): unknown =>
  times === 0 ? value : pack(JSON.stringify(value), times - 1);
const inText = (text: unknown) => ({ content: [{ type: 'image' }, { type: 'text', text }] });

test.each([
  [template, true],
  [{ structuredContent: template }, true],
  [{ ...inText(JSON.stringify(template)), structuredContent: {} }, false],
  [{ ...inText(JSON.stringify(template)), isError: true }, false],
  [pack(inText(pack(template, 1)), 1), true],
  [pack(template, 5), true],
  [pack(template, 6), false],
  [inText('words'), false],
  [null, false],
])('%j has a page to show: %s', (result, isFound) => {
  expect(readWidgetTemplate(result)).toEqual(isFound ? template : undefined);
});

test('a request to show something is looked for only in well-formed results', () => {
  const meta = { open: 'a' };
  const view = { structuredContent: { _meta: meta }, ...inText('{"open":"b"} ') };
  expect(displayRequestViews(view)).toEqual([view, view.structuredContent, meta, { open: 'b' }]);
  expect(displayRequestViews('words')).toEqual([]);
  expect(displayRequestViews(inText('words'))).toHaveLength(1);
  expect(displayRequestViews([{ type: 'text', text: '{"a":1}' }])).toHaveLength(2);
  for (const foreign of [
    { structuredContent: 'a' },
    { _meta: [] },
    { content: 'a' },
    { content: Array(9).fill({ type: 'text', text: 'a' }) },
    inText('[{"open":"a"}]'),
    inText('{"open":'),
    inText(1),
    inText(' '.repeat(40_000)),
  ]) {
    expect(displayRequestViews(foreign)).toBeUndefined();
  }
});
