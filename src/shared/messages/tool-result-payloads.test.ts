import { expect, test } from 'vitest';
import { readWidgetTemplate } from './tool-result-payloads.ts';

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
