import * as docx from 'docx';
import { expect, test } from 'vitest';
import sharp from 'sharp';
import { chartBlock, useOfficeSkills } from '../test/workspace.ts';
import { listBlockTexts } from './read.ts';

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
  await run('create a.docx', 'Draft');
  await run('create --overwrite a.docx --header Acme', report);
  const text = await run('read a.docx');
  expect(text).toContain(
    '[1] # Bericht & 报告\n[2] Sales rose by <12\u00A0%>, both old a*b. 注意：增长',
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
    { op: 'replace', find: 'Sales rose by <12 %', with: 'Net Sales fell by <3 %' },
  ]);
  expect(listChangedParts(original, 'b.docx')).toEqual(['word/document.xml']);
  expect(await run('read b.docx')).toContain('Net Sales fell by <3\u00A0%>, both');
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

test('headings and items are read with the numbers that the document shows', async (context) => {
  const { run, write, show } = setUp(context);
  const define = (reference: string, start: number, ...levels: [string, string][]) => ({
    reference,
    levels: levels.map(([format, text], level) => ({
      level,
      start,
      text,
      format: format as docx.ILevelsOptions['format'],
    })),
  });
  const item = (text: string, level: number, reference = 'legal') =>
    new docx.Paragraph({
      text,
      numbering: { reference, level },
      heading: level === 0 && reference === 'legal' ? 'Heading1' : undefined,
    });
  const children = [
    item('Scope', 0),
    item('Sites', 1),
    item('Staff', 1),
    item('Price', 0),
    item('Fees', 1),
    item('Travel', 2),
    item('Hotels', 2),
    item('Date', 0, 'chinese'),
  ];
  const config = [
    define('legal', 1, ['upperRoman', '%1.'], ['lowerLetter', '(%2)'], ['decimal', '%1.%2.%3']),
    define('chinese', 120, ['chineseCountingThousand', '第%1条']),
  ];
  const document = new docx.Document({ numbering: { config }, sections: [{ children }] });
  write('a.docx', await docx.Packer.toBuffer(document));
  const lines = [
    ['## I. Scope', '  (a) Sites', '  (b) Staff', '## II. Price', '  (a) Fees'],
    ['    II.a.1 Travel', '    II.a.2 Hotels', '第一百二十条 Date'],
  ].flat();
  expect(await run('read a.docx')).toBe(
    ['8 blocks', ...lines.map((line, index) => `[${index + 1}] ${line}`)].join('\n'),
  );
  expect(await show('a.docx')).toContain(
    lines.join(' ').replace(/#+/g, '').replace(/\s+/g, ' ').trim(),
  );
});

test('a new clause continues numbers that belong to the paragraphs, not to a style', async (context) => {
  const { run, write, readParts } = setUp(context);
  const levels = ['§ %1', '(%2)'].map((text, level) => ({
    level,
    text,
    format: 'decimal' as const,
  }));
  const item = (text: string, level: number) =>
    new docx.Paragraph({
      children: [new docx.TextRun({ text, italics: level === 0 })],
      numbering: { reference: 'clauses', level },
      heading: level === 0 ? 'Heading2' : undefined,
    });
  const children = [item('Rent', 0), item('It is 900.', 1), item('Repairs', 0), item('None.', 1)];
  const numbering = { config: [{ reference: 'clauses', levels }] };
  write(
    'a.docx',
    await docx.Packer.toBuffer(new docx.Document({ numbering, sections: [{ children }] })),
  );
  await run('edit a.docx', [
    { op: 'insert', after: 2, markdown: '### Costs' },
    { op: 'insertLike', block: 4, after: 2, text: 'They are 40.' },
  ]);
  expect(await run('read a.docx')).toContain(
    '(1) It is 900.\n[3] ### § 2 Costs\n[4]   (1) They are 40.\n[5] ### § 3 Repairs',
  );
  expect(readParts('a.docx')['word/document.xml']).toMatch(/<w:i\/>(?:(?!<w:r>).)*>Costs</);
});

test('the text of a box is replaced once, although the file repeats it', async (context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.docx', 'Anchor');
  const box = '<w:txbxContent><w:p><w:r><w:t>Due in 2026</w:t></w:r></w:p></w:txbxContent>';
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace(
      '</w:p>',
      `<w:r><mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">
        <mc:Choice Requires="wps">${box}</mc:Choice><mc:Fallback><w:pict>${box}</w:pict></mc:Fallback>
      </mc:AlternateContent></w:r></w:p>`,
    ),
  );
  await run('edit a.docx', [{ op: 'replace', find: '2026', with: '2027' }]);
  expect(readParts('a.docx')['word/document.xml']?.match(/Due in \d+/g)).toEqual([
    'Due in 2027',
    'Due in 2027',
  ]);
});

test('ticked boxes, symbols and formulas are read with their meaning', async (context) => {
  const { run, write, changePart } = setUp(context);
  const part = { numerator: [new docx.MathRun('1')], denominator: [new docx.MathRun('2y')] };
  const power = { children: [new docx.MathRun('x')], superScript: [new docx.MathRun('n+1')] };
  const symbol = (char: string, symbolfont?: string) => new docx.SymbolRun({ char, symbolfont });
  const lines = [
    [symbol('F0FE'), new docx.TextRun('Yes '), symbol('F0A8'), new docx.TextRun('No')],
    [new docx.CheckBox({ checked: true }), new docx.TextRun('Agreed')],
    [new docx.TextRun('OLD')],
    [symbol('F0B3', 'Symbol'), new docx.TextRun('5')],
    [
      new docx.Math({
        children: [
          new docx.MathRun('3'),
          new docx.MathFraction(part),
          new docx.MathSquareBrackets({ children: [new docx.MathSuperScript(power)] }),
        ],
      }),
    ],
  ];
  const children = lines.map((line) => new docx.Paragraph({ children: line }));
  write('a.docx', await docx.Packer.toBuffer(new docx.Document({ sections: [{ children }] })));
  const oldBox = (state: string) =>
    `<w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox>${state}</w:checkBox></w:ffData></w:fldChar>`;
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace(
      /<w:t [^>]*>OLD<.w:t>/,
      `${oldBox('<w:default w:val="0"/><w:checked/>')}${oldBox('<w:default w:val="0"/>')}`,
    ),
  );
  expect(await run('read a.docx')).toBe(
    '5 blocks\n[1] ☑Yes ☐No\n[2] ☒Agreed\n[3] ☒☐\n[4] (Symbol B3)5\n[5] 3(1/(2y))[x^(n+1)]',
  );
});

test('a paragraph like a deleted one is not deleted itself', async (context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.docx', 'One');
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace(
      '<w:p>',
      '<w:p><w:pPr><w:rPr><w:del w:id="1" w:author="Li" w:date="2026-01-01T00:00:00Z"/></w:rPr></w:pPr>',
    ),
  );
  await run('edit a.docx', [{ op: 'insertLike', block: 1, text: 'Two' }]);
  expect(readParts('a.docx')['word/document.xml']?.match(/<w:del /g)).toHaveLength(1);
});

test('tracked edits can be accepted or rejected in another program', async (context) => {
  const { run, review, readParts } = setUp(context);
  const contract = [
    '# Contract',
    'Pay within **30 days** of the invoice.[^1]',
    'Old clause.',
    '| Item | Price |\n|---|---|\n| A | 1 |\n| B | 2 |',
    'Up to £80,000.00 for each event.',
    '[^1]: Or 30 days later.',
  ];
  await run('create a.docx', contract.join('\n\n'));
  const edits = [
    { op: 'replace', find: '30 days', with: '14 working days', all: true },
    { op: 'replace', find: '£80,000', with: '£25,000' },
    { op: 'insertLike', block: 2, text: 'New clause.' },
    { op: 'delete', block: 3 },
    { op: 'setCell', block: 4, row: 2, column: 2, text: '3' },
    { op: 'deleteRow', block: 4, row: 3 },
    { op: 'addRow', block: 4, cells: ['C', '4'] },
    { op: 'insert', after: 4, markdown: '## Liability' },
  ];
  await run('edit a.docx --to plain.docx', edits);
  await run('edit a.docx --to tracked.docx --track Anna', edits);
  const shown = await run('read tracked.docx');
  expect(shown).toContain('Pay within {-30-}{+14+} {+working +}days of the invoice.');
  expect(shown).toContain('Up to £{-80,000.00-}{+25,000.00+} for each event.');
  expect(shown).toContain('| {-B-} | {-2-} |\n| {+C+} | {+4+} |');
  expect(readParts('tracked.docx')['word/document.xml']).toMatch(
    /<w:ins w:id="\d+" w:author="Anna" w:date="\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ">/,
  );
  const readText = async (name: string) =>
    (await run(`read ${name}`))
      .replace(/^(?:\d+ blocks|\(footer\).*)$|^\[\d+\] ?/gm, '')
      .replace(/\n+/g, '\n');
  const { accepted, rejected } = await review('tracked.docx');
  expect(await readText(accepted)).toBe(await readText('plain.docx'));
  expect(await readText(rejected)).toBe(await readText('a.docx'));
});

test('tracked edits in the insertion of somebody else, and at the end of a section, leave both as they are', async (context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.docx', 'Body');
  const section = '<w:sectPr><w:pgSz w:w="16838" w:h="11906"/></w:sectPr>';
  const inserted =
    '<w:ins w:id="7" w:author="Bob" w:date="2026-01-01T00:00:00Z"><w:r><w:t>in ten days or so</w:t></w:r></w:ins>';
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace('<w:body>', `<w:body><w:p><w:pPr>${section}</w:pPr>${inserted}</w:p>`),
  );
  await run('edit a.docx --track Anna', [
    { op: 'replace', find: 'ten', with: 'two' },
    { op: 'insertLike', block: 1, text: 'More' },
  ]);
  const xml = readParts('a.docx')['word/document.xml']!;
  const authorOf = (text: string) =>
    new RegExp(`w:author="(\\w+)"[^>]*><w:r><w:t [^>]*>${text}<`).exec(xml)?.[1];
  expect(['in ', 'two', ' days or so', 'More'].map(authorOf)).toEqual([
    'Bob',
    'Anna',
    'Bob',
    'Anna',
  ]);
  // The first paragraph has the new end, and the second one the old end with the section's layout.
  expect(xml).toMatch(
    /^[^]*?<w:pPr><w:rPr><w:ins [^>]*Anna[^>]*><\/w:rPr><\/w:pPr>[^]*<w:pPr><w:sectPr>/,
  );
});

test('a document with a link to an invalid address can be edited', async (context) => {
  const { run, changePart } = setUp(context);
  await run('create a.docx', 'One day');
  const link =
    '<Relationship Id="bad" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/hyperlink" Target="http://my server/a" TargetMode="External"/>';
  changePart('a.docx', 'word/_rels/document.xml.rels', (xml) =>
    xml.replace('</Relationships>', `${link}</Relationships>`),
  );
  await run('edit a.docx', [{ op: 'replace', find: 'One', with: 'Two' }]);
  expect(await run('read a.docx')).toContain('[1] Two day');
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

test('the numbers of tables are named to whoever takes another block for one', async (context) => {
  const { run } = setUp(context);
  await run('create a.docx', 'Tasks\n\n| Who |\n|---|\n| Ann |');
  const change = [{ op: 'setCell', block: 1, row: 2, column: 1, text: 'Tom' }];
  await expect(run('edit a.docx', change)).rejects.toThrow('not a table. These blocks are: 2.');
  expect(await run('read a.docx --blocks 2-9')).toContain('Ann');
});

test('an inserted table stays apart from the tables beside it', async (context) => {
  const { run, readParts } = setUp(context);
  const table = (cell: string) => `| Item | Price |\n|---|---|\n| ${cell} | 10 |`;
  await run('create a.docx', `${table('Bolt')}\n\nBetween\n\n${table('Nut')}`);
  await run('edit a.docx', [
    { op: 'insert', after: 1, markdown: table('Screw') },
    { op: 'delete', block: 2 },
  ]);
  const xml = readParts('a.docx')['word/document.xml']!;
  expect(xml.match(/<w:tbl>/g)).toHaveLength(3);
  // Word joins tables that have no paragraph between them.
  expect(xml).not.toMatch(/<\/w:tbl>\s*<w:tbl>/);
});

test('what is inserted after the last paragraph of a section stays in that section', async (context) => {
  const { run, changePart, convert } = setUp(context);
  await run('create a.docx', 'Upright page.\n\nWide page.');
  changePart('a.docx', 'word/document.xml', (xml) => {
    const section = /<w:sectPr(?:(?!<w:sectPr).)*<\/w:sectPr>/s.exec(xml)![0];
    return xml.replace(
      /(<w:p>)(?:<w:pPr>.*?<\/w:pPr>)?(<w:r>(?:(?!<\/w:r>).)*Upright)/s,
      `$1<w:pPr>${section}</w:pPr>$2`,
    );
  });
  await run('edit a.docx', [
    { op: 'insertLike', block: 1, text: 'One more sentence.' },
    { op: 'insert', after: 1, markdown: '| Item |\n|---|\n| Bolt |' },
  ]);
  const pages = (await run(`read ${await convert('a.docx', 'pdf')}`)).split('## Page ');
  expect(pages[1]).toMatch(/One more sentence\.[^]*Bolt/);
  expect(pages[2]).toContain('Wide page.');
});

test.for([
  ['a heading', { op: 'insert', after: 1, markdown: '## Costs' }],
  ['a copy of a paragraph with a style', { op: 'insertLike', block: 1, text: 'Costs' }],
])('%s can follow the last paragraph of a section', async ([, operation], context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.docx', '## Upright\n\nWide page.');
  changePart('a.docx', 'word/document.xml', (xml) => {
    const section = /<w:sectPr.*?<\/w:sectPr>/s.exec(xml)![0];
    return xml.replace('</w:pPr>', `${section}</w:pPr>`);
  });
  await run('edit a.docx', [operation]);
  const [, second] = readParts('a.docx')['word/document.xml']!.split('</w:p>');
  expect(second).toMatch(/<w:sectPr.*Costs/s);
});

test('a field whose text was replaced is text from then on, so that no update undoes it', async (context) => {
  const { run, changePart, readParts } = setUp(context);
  await run('create a.docx', 'Dear COMPANY of CITY, see SITE');
  const inRun = (content: string) => `<w:r>${content}</w:r>`;
  const mark = (type: string) => inRun(`<w:fldChar w:fldCharType="${type}"/>`);
  const text = (value: string) => inRun(`<w:t xml:space="preserve">${value}</w:t>`);
  const field = (code: string, shown: string) =>
    mark('begin') +
    inRun(`<w:instrText>${code}</w:instrText>`) +
    mark('separate') +
    text(shown) +
    mark('end');
  changePart('a.docx', 'word/document.xml', (xml) =>
    xml.replace(
      /<w:r>.*?<\/w:r>/s,
      text('Dear ') +
        field(' MERGEFIELD Company ', 'COMPANY') +
        `<w:fldSimple w:instr=" MERGEFIELD City ">${text('CITY')}</w:fldSimple>` +
        field(' MERGEFIELD Fee ', 'FEE') +
        field(' HYPERLINK "https://example.com" ', 'SITE'),
    ),
  );
  await run('edit a.docx', [
    { op: 'replace', find: 'Dear COMPANY', with: 'Dear Acme' },
    { op: 'replace', find: 'CITY', with: 'Bonn' },
    { op: 'replace', find: 'SITE', with: 'our site' },
  ]);
  const xml = readParts('a.docx')['word/document.xml']!;
  expect(await run('read a.docx')).toContain('Dear AcmeBonnFEEour site');
  expect(xml).not.toMatch(/Company|City/);
  expect(xml).toMatch(/MERGEFIELD Fee.*HYPERLINK/s);
  expect(xml.match(/w:fldChar /g)).toHaveLength(6);
});

test('a letter has its page numbers from the second page on, and its header on all', async (context) => {
  const { run, convert } = setUp(context);
  const letter = 'Acme\nQuay 4\n\nDear Ann,\n\nHello\n\n---\n\nMore';
  await run('create a.docx --header Offer', letter);
  const pages = (await run(`read ${await convert('a.docx', 'pdf')}`)).split(/## Page .*/);
  expect(pages.map((page) => page.trim().replaceAll(/\s+/g, ' '))).toEqual([
    '2 pages',
    'Offer Acme Quay 4 Dear Ann, Hello',
    'Offer More 2',
  ]);
});

test('each letter of several begins at the same height, with pages of its own', async (context) => {
  const { run, readParts } = setUp(context);
  const letter = 'Ann Hart\nQuay 4\n\nDear Ann,\n\nThank you.';
  await run('create a.docx', `${letter}\n\n---\n\n${letter}`);
  const { 'word/document.xml': xml = '' } = readParts('a.docx');
  const addresses = xml.match(/<w:p>(?:(?!<\/w:p>).)*Ann Hart/g)!;
  expect(addresses[1]).toBe(addresses[0]);
  expect(xml.match(/<w:titlePg\/>/g)).toHaveLength(2);
  expect(xml.match(/<w:pgNumType w:start="1"/g)).toHaveLength(2);
});

test.for([
  ['Yours faithfully,\n\nAnn Hart', true],
  ['Yours faithfully,\n\nAnn Hart\nManager', true],
  ['Please call me.\n\nKind regards', false],
] as const)('a letter that ends with %j has room to sign: %s', async ([end, hasRoom], context) => {
  const { run, readParts } = setUp(context);
  await run('create a.docx', `Dear Tom,\n\nThank you.\n\n${end}`);
  const last = readParts('a.docx')['word/document.xml']!.split('<w:p>').at(-1);
  expect(/w:before="700"/.test(last!)).toBe(hasRoom);
});

test('photos in a table stand side by side and upright, each with its caption', async (context) => {
  const { run, write, readParts } = setUp(context);
  const photo = sharp({ create: { width: 400, height: 300, channels: 3, background: 'red' } });
  write('a.jpg', await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer());
  const row = '| ![Before](a.jpg) | ![After](a.jpg) |';
  await run('create a.docx', `${row}\n|---|---|\n${row}`);
  const { 'word/document.xml': xml = '' } = readParts('a.docx');
  const sizes = Array.from(
    xml.matchAll(/<wp:extent cx="(\d+)" cy="(\d+)"/g),
    ([, x, y]) => +x! / +y!,
  );
  expect(sizes).toEqual(Array.from({ length: 4 }, () => expect.closeTo(0.75)));
  expect(xml.match(/(?:Before|After)<\/w:t>/g)).toHaveLength(4);
  await expect(run('create a.pdf', `${row}\n|---|---|`)).rejects.toThrow('Put each on a line');
});

test('text on a letterhead has space between its paragraphs', async (context) => {
  const { run, write, locate, readParts } = setUp(context);
  const headers = { default: new docx.Header({ children: [new docx.Paragraph('Acme')] }) };
  const empty = new docx.Document({ sections: [{ headers, children: [new docx.Paragraph('')] }] });
  write('letterhead.docx', await docx.Packer.toBuffer(empty));
  expect(listBlockTexts(locate('letterhead.docx'))).toEqual(['(header) Acme']);
  const insert = (markdown: string) => [{ op: 'insert', markdown }];
  await run('edit letterhead.docx --to letter.docx', insert('Dear Ann,\n\nThank you.'));
  expect(readParts('letter.docx')['word/document.xml']).toMatch(
    /w:after="\d+"\/>(?:(?!<w:p>).)*Dear/,
  );
  await run('edit letter.docx', insert('Yours'));
  expect(readParts('letter.docx')['word/document.xml']).not.toMatch(
    /w:after="\d+"\/>(?:(?!<w:p>).)*Yours/,
  );
});

test('a table on a letterhead has its colour', async (context) => {
  const { run, write, readParts } = setUp(context);
  const name = new docx.TextRun({ text: 'Acme', color: '7A1F3D' });
  const headers = {
    default: new docx.Header({ children: [new docx.Paragraph({ children: [name] })] }),
  };
  const empty = new docx.Document({ sections: [{ headers, children: [new docx.Paragraph('')] }] });
  write('letterhead.docx', await docx.Packer.toBuffer(empty));
  const markdown = '| Item | Price |\n|---|---|\n| Rent | 900 |';
  await run('edit letterhead.docx --to letter.docx', [{ op: 'insert', markdown }]);
  expect(readParts('letter.docx')['word/document.xml']).toMatch(/<w:shd [^>]*w:fill="7A1F3D"/);
});

test('a place in a template can stay empty, which leaves no gap, or get several lines', async (context) => {
  const { run } = setUp(context);
  await run('create a.docx', 'Acme\n\n«Contact»\n\n**«Street» «City»**\n\nDear «Contact»');
  await run('edit a.docx', [
    { op: 'replace', find: '«Contact»', with: '', all: true },
    { op: 'replace', find: '«Street»', with: 'Attn. Ms Hart\nQuay 4\n', block: 3 },
    { op: 'replace', find: '«City»', with: 'Bristol' },
  ]);
  expect(await run('read a.docx')).toBe(
    '3 blocks\n[1] Acme\n[2] Attn. Ms Hart\nQuay 4\n Bristol\n[3] Dear',
  );
});

test('the names of negative bars stand beside them', async (context) => {
  const { run, readParts } = setUp(context);
  const chart = { type: 'bar', categories: ['North'], series: [{ name: 'Change', values: [-5] }] };
  await run('create a.docx', `\`\`\`chart\n${JSON.stringify(chart)}\n\`\`\``);
  const [, xml] = Object.entries(readParts('a.docx')).find(([name]) => /charts.chart/.test(name))!;
  expect(xml).toMatch(/<c:catAx>.*<c:tickLblPos val="low"\/>.*<\/c:catAx>/s);
});

test('numbers that would overlap in a chart are left out, but for the highest', async (context) => {
  const { run, readParts } = setUp(context);
  const months = Array.from({ length: 12 }, (_, month) => month + 1);
  const draw = (values: number[], options = {}) => {
    const series = [{ name: '2026', values }];
    const chart = { type: 'column', categories: months, series, ...options };
    return `\`\`\`chart\n${JSON.stringify(chart)}\n\`\`\``;
  };
  const large = months.map((month) => (month === 5 ? 912_345 : 400_000 + month));
  const both = {
    series: [
      { name: '2025', values: large },
      { name: '2026', values: large },
    ],
  };
  const charts = [draw(months), draw(large), draw(months, { labels: false }), draw([], both)];
  await run('create a.docx', charts.join('\n\n'));
  const shown = Object.entries(readParts('a.docx'))
    .filter(([part]) => /^word\/charts\/chart\d+\.xml$/.test(part))
    .map(([, xml]) => {
      const labels = /<c:ser>.*?<c:dLbls>(.*?)<\/c:dLbls>/s.exec(xml)?.[1] ?? '';
      const single = /<c:dLbl>.*?<c:idx val="(\d+)".*?<\/c:dLbl>/s.exec(labels);
      const rest = labels.replace(single?.[0] ?? '', '');
      return [single?.[1], rest.includes('showVal val="1"')];
    });
  expect(shown).toEqual([
    [undefined, true],
    ['4', false],
    [undefined, false],
    [undefined, false],
  ]);
});

test.for([
  [2, 3],
  [4, 4],
  [2, 4],
] as const)(
  'a table of contents without its blocks %i to %i is complete',
  async ([block, to], context) => {
    const { run, changePart, readParts } = setUp(context);
    await run('create a.docx', 'Before\n\nOne 1\n\nTwo 2\n\nThree 3\n\nAfter');
    const mark = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`;
    const code = '<w:r><w:instrText>TOC</w:instrText></w:r>';
    changePart('a.docx', 'word/document.xml', (xml) =>
      xml
        .replace(
          /<w:r>(?=(?:(?!<w:r>).)*One 1)/s,
          `${mark('begin')}${code}${mark('separate')}<w:r>`,
        )
        .replace(/(Three 3<\/w:t><\/w:r>)/, `$1${mark('end')}`),
    );
    await run('edit a.docx', [{ op: 'delete', block, to }]);
    const xml = readParts('a.docx')['word/document.xml']!;
    const marks = Array.from(
      xml.matchAll(/fldCharType="(\w+)"|(TOC|\d)</g),
      ([, type, text]) => type ?? text,
    );
    const left = ['1', '2', '3'].filter(
      (line) => Number(line) + 1 < block || Number(line) + 1 > to,
    );
    expect(marks).toEqual(left.length > 0 ? ['begin', 'TOC', 'separate', ...left, 'end'] : []);
    expect(await run('read a.docx')).toMatch(/Before[^]*After/);
  },
);
