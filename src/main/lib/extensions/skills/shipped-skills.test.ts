import { execFileSync } from 'node:child_process';
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readNamedSkillMd } from './skill-document.ts';
import { loadSkillExamples } from './skill-examples.ts';

const shipped = path.join(applicationDirectory(), 'resources/skills');

test('every shipped skill can be loaded, in both languages, with something to try', async () => {
  for (const folderName of readdirSync(shipped)) {
    const directory = path.join(shipped, folderName);
    expect((await readNamedSkillMd(directory))?.header).toMatchObject({
      name: folderName,
      description: expect.stringMatching(/\. Use it /),
      descriptionZh: expect.stringMatching(/\p{Script=Han}/u),
    });
    const [example] = await loadSkillExamples(directory, 'zh-CN');
    expect(example?.id).not.toBe('hardcoded-fallback');
    expect(example?.prompt).toMatch(/\p{Script=Han}/u);
  }
});

/** Runs a script of a skill in the folder and returns what it prints. */
function run(folder: string, script: string, ...args: string[]): string {
  const file = path.join(shipped, script);
  return execFileSync('python3', [file, ...args], { cwd: folder, encoding: 'utf8' });
}

test('a text becomes a Word document and can be read back', () => {
  const folder = temporaryDirectory();
  const text =
    '# Bericht & Zahlen\n\nSales **rose** by <12 %>.\n\n| Region | Sum |\n|---|---|\n| 北 | 1 |\n\n- One\n';
  writeFileSync(path.join(folder, 'a.md'), text);
  run(folder, 'docx/scripts/markdown_to_docx.py', 'a.md', 'a.docx');
  expect(run(folder, 'docx/scripts/read_docx.py', 'a.docx').replaceAll(/\n+/g, '\n')).toBe(
    '# Bericht & Zahlen\nSales rose by <12 %>.\n| Region | Sum |\n| --- | --- |\n| 北 | 1 |\n- One\n',
  );
});

test('tables become a workbook with numbers, dates and formulas', () => {
  const folder = temporaryDirectory();
  const table =
    'Name,Sum,Part,Day,Code\n"a, b",1200.5,5%,2024-03-01,007\nAll,=SUM(B2:B2),,2024-13-01,\'=x\n';
  writeFileSync(path.join(folder, 'a.csv'), table);
  run(folder, 'xlsx/scripts/csv_to_xlsx.py', 'a.csv', 'a.csv', '--to', 'a.xlsx');
  expect(run(folder, 'xlsx/scripts/read_xlsx.py', 'a.xlsx', 'a 2', '--formulas')).toBe(
    'Name,Sum,Part,Day,Code\r\n"a, b",1200.5,0.05,45352,007\r\nAll,=SUM(B2:B2),,2024-13-01,=x\r\n',
  );
});
