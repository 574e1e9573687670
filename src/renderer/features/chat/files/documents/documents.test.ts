import { buffer } from 'node:stream/consumers';
import { expect, it } from 'vitest';
import { ZipFile } from 'yazl';
import { readCsv } from './read-csv.ts';
import { readSlides } from './read-slides.ts';
import { readWord } from './read-word.ts';
import { readWorkbook } from './read-workbook.ts';

async function zip(files: Record<string, string>): Promise<Uint8Array<ArrayBuffer>> {
  const archive = new ZipFile();
  for (const [name, content] of Object.entries(files)) {
    archive.addBuffer(Buffer.from(content), name);
  }
  archive.end();
  return new Uint8Array(await buffer(archive.outputStream));
}

it.each([
  [
    'a,b\n1,"x, ""y""\nz"\n',
    [
      ['a', 'b'],
      ['1', 'x, "y"\nz'],
    ],
  ],
  [
    '\uFEFFName;Betrag\r\nMüller;1,50\r\n',
    [
      ['Name', 'Betrag'],
      ['Müller', '1,50'],
    ],
  ],
  [
    'a\tb\n\nc\t',
    [
      ['a', 'b'],
      ['c', ''],
    ],
  ],
])('reads the table %j', (text, rows) => {
  expect(readCsv(text)).toEqual(rows);
});

it('reads a workbook as its cells are seen', async () => {
  const workbook = await zip({
    'xl/workbook.xml': `<workbook xmlns:r="r"><sheets><sheet name="Sales" r:id="rId1"/>
      <sheet name="Secret" state="hidden" r:id="rId2"/></sheets></workbook>`,
    'xl/_rels/workbook.xml.rels':
      '<Relationships><Relationship Id="rId1" Target="worksheets/sheet1.xml"/></Relationships>',
    'xl/sharedStrings.xml':
      '<sst><si><t>Month</t></si><si><r><t>Mar</t></r><r><t>gin</t></r></si></sst>',
    'xl/styles.xml': `<styleSheet><numFmts><numFmt numFmtId="164" formatCode="d\\.m\\.yyyy"/></numFmts>
      <cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="10"/><xf numFmtId="3"/></cellXfs></styleSheet>`,
    'xl/worksheets/sheet1.xml': `<worksheet><sheetData>
      <row r="1"><c r="A1" t="s"><v>0</v></c><c r="C1" t="s"><v>1</v></c></row>
      <row r="3"><c r="A3" s="1"><v>46054</v></c><c r="B3" s="3"><v>1234.4</v></c><c r="C3" s="2"><v>0.335</v></c><c r="D3" s="0"><v>0.1</v></c><c r="E3"><f>SUM(A1:A2)</f></c></row>
      </sheetData></worksheet>`,
  });
  expect(await readWorkbook(workbook)).toEqual([
    {
      name: 'Sales',
      rows: [['Month', '', 'Margin'], [], ['Feb 1, 2026', '1,234', '33.50%', '0.1', '=SUM(A1:A2)']],
    },
  ]);
});

it('reads the text of a Word document, and nothing in it as marks', async () => {
  const paragraph = (text: string, style = '') =>
    `<w:p><w:pPr>${style}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const body = [
    paragraph('Plan', '<w:pStyle w:val="Heading1"/>'),
    paragraph('2 * 3 = *6*'),
    '<w:p><w:r><w:rPr><w:b/></w:rPr><w:t>Buy: </w:t></w:r><w:r><w:t>now</w:t></w:r></w:p>',
    paragraph('Milk', '<w:numPr/>'),
    paragraph('Fresh', '<w:numPr><w:ilvl w:val="1"/></w:numPr>'),
    paragraph('Endless', '<w:numPr><w:ilvl w:val="999999999"/></w:numPr>'),
    `<w:tbl><w:tr><w:tc>${paragraph('a')}${paragraph('b')}</w:tc><w:tc/></w:tr></w:tbl>`,
  ].join('');
  const document = `<w:document xmlns:w="w"><w:body>${body}</w:body></w:document>`;
  expect(await readWord(await zip({ 'word/document.xml': document }))).toBe(
    [
      '# Plan',
      String.raw`2 \* 3 = \*6\*`,
      '**Buy:** now',
      '- Milk',
      '  - Fresh',
      `${' '.repeat(16)}- Endless`,
      '| a b |  |\n| --- | --- |',
    ].join('\n\n'),
  );
});

it('reads what the slides of a presentation say, in their order', async () => {
  const shape = (type: string, ...lines: string[]) =>
    `<p:sp><p:ph type="${type}"/>${lines.map((line) => `<a:p><a:t>${line}</a:t></a:p>`).join('')}</p:sp>`;
  const slide = (...shapes: string[]) =>
    `<p:sld xmlns:p="p" xmlns:a="a">${shapes.join('')}</p:sld>`;
  const presentation = await zip({
    'ppt/presentation.xml':
      '<p:presentation xmlns:p="p" xmlns:r="r"><p:sldId r:id="b"/><p:sldId r:id="a"/></p:presentation>',
    'ppt/_rels/presentation.xml.rels':
      '<Relationships><Relationship Id="a" Target="slides/slide1.xml"/><Relationship Id="b" Target="slides/slide2.xml"/></Relationships>',
    'ppt/slides/slide1.xml': slide(shape('', 'Next', 'Bread'), shape('sldNum', '2')),
    'ppt/slides/slide2.xml': slide(shape('ctrTitle', 'Plan'), shape('body', 'Milk', '', 'Tea')),
  });
  expect(await readSlides(presentation)).toBe(
    '## Plan\n\n- Milk\n- Tea\n\n---\n\n## Next\n\n- Bread',
  );
});

it('gives up on a small archive that becomes a huge document', async () => {
  const sheets = '<sheet name="a" r:id="a"/>'.repeat(3);
  const workbook = await zip({
    'xl/workbook.xml': `<workbook xmlns:r="r">${sheets}</workbook>`,
    'xl/_rels/workbook.xml.rels': '<a><Relationship Id="a" Target="a.xml"/></a>',
    'xl/a.xml': `<worksheet>${' '.repeat(25_000_000)}</worksheet>`,
  });
  expect(workbook.length).toBeLessThan(100_000);
  await expect(readWorkbook(workbook)).rejects.toThrow('too large');
});

it('fails for what is no archive', async () => {
  await expect(readWorkbook(new Uint8Array(30))).rejects.toThrow('no ZIP archive');
});
