import { copyFileSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { getColumnWidths, isText, parseMarkdown, plainText } from './markdown.ts';

const toTexts = async (markdown: string) =>
  (await parseMarkdown(markdown)).map((block) =>
    isText(block) ? plainText(block.spans) : block.type,
  );

test.each([
  ['Area: 12 m<sup>2</sup>, H<sub>2</sub>O, the 1<sup>st</sup>', ['Area: 12 m², H₂O, the 1st']],
  ['<div align="center">\n\n## Costs\n\n</div>\n\n<!-- later -->', ['Costs']],
  ['<p>Fish &amp; <u>chips</u><br>Tea</p>', ['Fish & chips\nTea']],
  [
    'Sales rose[^a], costs too[^b].\n\n[^b]: Ledger\n[^a]: Sales system',
    ['Sales rose¹, costs too².', '² Ledger', '¹ Sales system'],
  ],
  ['- [ ] Open\n- [x] Done', ['☐ Open', '☑ Done']],
  ['| A |\n|---|\n| 3 < 4 |\n\nif a < b', ['table', 'if a < b']],
])('%j has no HTML or marks in its text', async (markdown, texts) => {
  expect(await toTexts(markdown)).toEqual(texts);
});

test('emphasis may be written in HTML', async () => {
  const [block] = await parseMarkdown('Pay <b>today <i>or</i></b> later');
  expect(isText(block!) && block.spans).toEqual([
    { text: 'Pay ' },
    { text: 'today ', bold: true },
    { text: 'or', bold: true, italic: true },
    { text: ' later' },
  ]);
});

test.each([
  ['<p align="right">Ann<br>1 May</p>\n\nEnd', ['right', undefined]],
  [
    '<div style="text-align: center">\n\n## Costs\n\nIn euros\n\n</div>\n\nEnd',
    ['center', 'center', undefined],
  ],
  ['<center>Cut here</center>\n\nEnd', ['center', undefined]],
  [
    '<div align="center">\n\n## Costs\n\nIn euros\n\n<div>Later</div>',
    ['center', undefined, undefined],
  ],
  ['<p align="right">Ann **Hart**\n\nEnd', ['right', undefined]],
])('%j aligns its text, and not what follows', async (markdown, alignments) => {
  const blocks = await parseMarkdown(markdown);
  expect(blocks.map((block) => isText(block) && block.align)).toEqual(alignments);
});

test('a table with an empty first row is a form, which has room for what will be filled in', async () => {
  const [form] = await parseMarkdown('| | | |\n|---|---|---|\n| Name | | Age |\n| Signature | | |');
  if (form?.type !== 'table') throw new Error('There is no table');
  expect(form).toMatchObject({ hasHeader: false, rows: { length: 2 } });
  const [label, field] = getColumnWidths(form, 100);
  expect(field).toBeGreaterThan(label!);
});

test.each(['<table><tr><td>1</td></tr></table>', '<svg></svg>', '[TOC]'])(
  '%s is refused, because it would be lost',
  (markdown) => expect(parseMarkdown(markdown)).rejects.toThrow('cannot be written here'),
);

test('a column of numbers is aligned to the right, also with crossed-out ones', async () => {
  const table = '| Plant | Price |\n|---|---|\n| Fern | £6.00 |\n| Kit | £28.00 ~~£32.00~~ |';
  expect(await parseMarkdown(table)).toMatchObject([{ align: ['left', 'right'] }]);
});

test.each(['fern & wick (2).png', 'logo.png'])('the picture %j is shown', async (name) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'my pictures '));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, name);
  copyFileSync('docs/task.png', file);
  const texts = await toTexts(`![Logo](${file})\n\n![](<${file}> "Our logo")`);
  expect(texts).toEqual(['picture', 'picture']);
});

test.each([
  ['<p align="right"><img src="docs/task.png" width="150"></p>', { width: 150, align: 'right' }],
  ["<img alt='Our logo' src='docs/task.png' style='width: 5cm'/>", { width: 189 }],
  ['<img src="docs/task.png" width="50%">', { width: 320 }],
])('%j is a picture of that size', async (markdown, picture) => {
  expect(await parseMarkdown(markdown)).toMatchObject([{ type: 'picture', picture }]);
});

test('only a logo at the top is small and has no caption', async () => {
  const blocks = await parseMarkdown(
    '![Our logo](docs/task.png)\n\n# Brand\n\n![The new logo](docs/task.png)',
  );
  expect(blocks).toMatchObject([
    { caption: '', picture: { height: 100 } },
    { type: 'heading' },
    { caption: 'The new logo', picture: { height: expect.toSatisfy((height) => height > 300) } },
  ]);
});
