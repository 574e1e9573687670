import { expect, test } from 'vitest';
import { chartBlock, useOfficeSkills } from '../test/workspace.ts';

const setUp = useOfficeSkills();

const report = `# Bericht & 报告

Sales **rose** by <12 %>, ***both*** ~~old~~ a\\*b. **注意：**增长

| Region | Sum |
|---|---|
| 北 | 1 |

3. One
   - T\u001bwo
4. Next

![A dot](dot.png)

${chartBlock}`;

test('Markdown becomes a document that LibreOffice shows in full', async (context) => {
  const { run, show } = setUp(context);
  await run('create a.docx --header Acme', report);
  const text = await run('read a.docx');
  expect(text).toContain(
    '[1] # Bericht & 报告\n[2] Sales rose by <12 %>, both old a*b. 注意：增长',
  );
  expect(text).toContain('| 北 | 1 |\n[4] 3. One\n[5]   - Two\n[6] 4. Next\n[7] (picture)');
  expect(text).toContain('| 2026 | 417 | 463 |');
  expect(await show('a.docx')).toMatch(/Acme.*报告.*北 1 3\. One.*4\. Next.*A dot.*463/);
});

test('a replacement keeps the format of each word and every other part', async (context) => {
  const { run, convert, readParts, listChangedParts } = setUp(context);
  await run('create a.docx', report);
  const original = await convert('a.docx', 'docx');
  await run(`edit ${original} --to b.docx`, [
    { op: 'replace', find: 'Sales rose by <12', with: 'Net Sales fell by <3' },
  ]);
  expect(listChangedParts(original, 'b.docx')).toEqual(['word/document.xml']);
  expect(await run('read b.docx')).toContain('Net Sales fell by <3 %>, both');
  expect(readParts('b.docx')['word/document.xml']).toMatch(/<w:b\/>(?:(?!<w:r>).)*>fell<\/w:t>/);
});

test('content is inserted into and deleted from a document of another program', async (context) => {
  const { run, write, convert, show, readParts } = setUp(context);
  write('plain.txt', 'First\nSecond\nThird\n');
  const file = await convert('plain.txt', 'docx');
  await run(`edit ${file}`, [
    { op: 'delete', block: 2 },
    { op: 'insert', after: 2, markdown: report },
    { op: 'insertLike', block: 3, text: 'Fourth' },
  ]);
  await run(`edit ${file}`, [
    { op: 'addRow', block: 4, cells: ['South', '2'] },
    { op: 'setCell', block: 4, row: 2, column: 2, text: '77' },
    { op: 'delete', block: 8, to: 9 },
  ]);
  const shown = await show(file);
  expect(shown).toMatch(/First Bericht.*北 77 South 2 3\. One.*4\. Next.*Third Fourth/);
  expect(shown).toContain('463');
  expect(shown).not.toContain('Second');
  expect(Object.keys(readParts(file)).join()).not.toContain('media/');
});

test('a failed edit names its operation and saves nothing', async (context) => {
  const { run } = setUp(context);
  await run('create a.docx', 'One day\n\nAnother day');
  const operations = [
    { op: 'delete', block: 1 },
    { op: 'replace', find: 'day', with: 'week' },
  ];
  await expect(run('edit a.docx', operations)).rejects.toThrow(/Operation 2 .*occurs 2 times/);
  await expect(run('create a.docx', 'New')).rejects.toThrow('--overwrite');
  expect(await run('read a.docx')).toBe('2 blocks\n[1] One day\n[2] Another day');
});
