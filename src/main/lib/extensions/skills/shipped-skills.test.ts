import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readNamedSkillMd } from './skill-document.ts';
import { loadSkillExamples } from './skill-examples.ts';

const shipped = path.join(applicationDirectory(), 'resources/skills');

test('every shipped skill loads with examples in both languages', async () => {
  for (const folderName of readdirSync(shipped)) {
    const directory = path.join(shipped, folderName);
    expect((await readNamedSkillMd(directory))?.header).toMatchObject({
      name: folderName,
      description: expect.stringMatching(/\. Use it /),
      descriptionZh: expect.stringMatching(/\p{Script=Han}/u),
    });
    const { examples, isFallback } = await loadSkillExamples(directory, 'zh-CN');
    expect(isFallback).toBe(false);
    expect(examples[0]?.prompt).toMatch(/\p{Script=Han}/u);
  }
});

/** Runs a script of a skill in the folder and returns what it prints. */
function run(folder: string, script: string, ...args: string[]): string {
  const file = path.join(shipped, script);
  return execFileSync('python3', [file, ...args], { cwd: folder, encoding: 'utf8', stdio: 'pipe' });
}

test('a text becomes a Word document and can be read back', () => {
  const folder = temporaryDirectory();
  const text = [
    '# Bericht & Zahlen\n\nSales **rose** by <12 %>.  \nSee a\\*b.\n',
    '| Region | Sum |\n|---|--:|\n| 北 | 1 |\n',
    '- One\n    - T\u001bwo\n',
  ];
  writeFileSync(path.join(folder, 'a.md'), text.join('\n'));
  run(folder, 'docx/scripts/markdown_to_docx.py', 'a.md', 'a.docx');
  expect(run(folder, 'docx/scripts/read_docx.py', 'a.docx').replaceAll(/\n+/g, '\n')).toBe(
    '# Bericht & Zahlen\nSales rose by <12 %>.\nSee a*b.\n| Region | Sum |\n| --- | --- |\n| 北 | 1 |\n- One\n  - Two\n',
  );
});

test('tables become a workbook with numbers, dates and formulas', () => {
  const folder = temporaryDirectory();
  const table =
    'Name,Sum,Part,Day,Code\n"a, b",1200.5,5%,2024-03-01,007\nAll,=SUM(B2:B2),,2024-13-01,\'=x\u0001\n';
  for (const name of ['ab.csv', 'a.csv']) writeFileSync(path.join(folder, name), table);
  run(folder, 'xlsx/scripts/csv_to_xlsx.py', 'ab.csv', 'a.csv', 'a.csv', '--to', 'a.xlsx');
  expect(run(folder, 'xlsx/scripts/read_xlsx.py', 'a.xlsx', 'a 2')).toBe(
    'Name,Sum,Part,Day,Code\r\n"a, b",1200.5,0.05,2024-03-01,007\r\nAll,=SUM(B2:B2),,2024-13-01,=x\r\n',
  );
});

test('an outline becomes slides with notes and tables', () => {
  const folder = temporaryDirectory();
  const outline =
    '# Talk\n\nMe\n\n## Up\n\n- **12** & m\u001bore\n\n| A | B |\n|---|---|\n| 1 | 2 |\n\n> Smile\n';
  writeFileSync(path.join(folder, 'a.md'), outline);
  run(folder, 'pptx/scripts/markdown_to_pptx.py', 'a.md', 'a.pptx');
  expect(run(folder, 'pptx/scripts/read_pptx.py', 'a.pptx')).toBe(
    '\n## Slide 1 (ppt/slides/slide1.xml)\nTalk\nMe\n' +
      '\n## Slide 2 (ppt/slides/slide2.xml)\nUp\n12 & more\n| A | B |\n| 1 | 2 |\n> Smile\n',
  );
});

test('PDF files are merged and read', () => {
  const folder = temporaryDirectory();
  const write = (name: string, ...texts: string[]): void => {
    const pages = texts.map((text, index) => {
      const content = `BT /F 12 Tf 72 700 Td (${text}) Tj 0 -14 Td <C4> Tj ET`;
      return `${10 + index} 0 obj <</Type/Page/Parent 2 0 R/Contents ${20 + index} 0 R>> endobj
        ${20 + index} 0 obj <</Length ${content.length}>> stream\n${content}\nendstream endobj\n`;
    });
    const kids = texts.map((_text, index) => `${10 + index} 0 R`).join(' ');
    const font = '<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>';
    const document = `%PDF-1.4\n1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
      2 0 obj <</Type/Pages/Kids[${kids}]/MediaBox[0 0 595 842]/Resources<</Font<</F ${font}>>>>>> endobj
      ${pages.join('')} trailer <</Root 1 0 R>>`;
    writeFileSync(path.join(folder, name), document);
  };
  write('a.pdf', 'One \\(1\\)', 'Two', 'Three');
  write('b.pdf', 'Four');
  run(folder, 'pdf/scripts/join_pdf.py', 'a.pdf:3,1', 'b.pdf', '--to', 'c.pdf');
  expect(run(folder, 'pdf/scripts/read_pdf.py', 'c.pdf')).toBe(
    '## Page 1\n\nThree\nÄ\n\n## Page 2\n\nOne (1)\nÄ\n\n## Page 3\n\nFour\nÄ\n\n',
  );
  expect(() => run(folder, 'pdf/scripts/read_pdf.py', 'c.pdf:4')).toThrow('page 3');
});
