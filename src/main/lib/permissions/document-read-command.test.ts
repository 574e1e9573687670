import {
  appendFileSync,
  cpSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isDocumentRead } from './document-read-command.ts';

function setUp() {
  const root = mkdtempSync(path.join(realpathSync(tmpdir()), 'document-read-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const bundled = path.resolve('resources/skills');
  const managed = path.join(root, 'skills');
  const task = path.join(root, 'task');
  cpSync(bundled, managed, { recursive: true });
  mkdirSync(path.join(root, 'private/inner'), { recursive: true });
  mkdirSync(task);
  for (const file of ['task/a.xlsx', 'task/季度 报告.pdf', 'task/b.pdf', 'private/b.pdf']) {
    writeFileSync(path.join(root, file), '');
  }
  symlinkSync(path.join(root, 'private/b.pdf'), path.join(task, 'link.pdf'));
  symlinkSync(path.join(root, 'private/inner'), path.join(task, 'inner'));
  const check = (command: string): Promise<boolean> =>
    isDocumentRead(
      command
        .replace('XLSX', `${managed}/xlsx/scripts/read_xlsx.py`)
        .replace('PDF', `${managed}/pdf/scripts/read_pdf.py`)
        .replace('ROOT', root),
      { directory: task, taskFolder: task },
      () => ({ bundled, managed }),
    );
  return { managed, task, check };
}

test.each([
  ['python3 XLSX a.xlsx', true],
  ['python3 "XLSX" --formulas ROOT/task/a.xlsx "Q1 costs"', true],
  ["python3 PDF '季度 报告.pdf:3-5' b.pdf", true],
  ['python3 PDF b.pdf ROOT/private/b.pdf', false],
  ['python3 PDF link.pdf', false],
  ['python3 PDF inner/../b.pdf', false],
  ['python3 PDF *.pdf', false],
  ['python3 XLSX a.xlsx > a.xlsx', false],
  ['python3 XLSX a.xlsx "$(touch x)"', false],
  ['python3 XLSX a.xlsx `id`', false],
  ['python3 XLSX a.xlsx; touch x', false],
  ['python3 XLSX a.xlsx\ntouch x', false],
  ['PYTHONPATH=. python3 XLSX a.xlsx', false],
  ['python3 ROOT/skills/xlsx/scripts/csv_to_xlsx.py a.xlsx', false],
])('%j needs no approval: %s', async (command, expected) => {
  expect(await setUp().check(command)).toBe(expected);
});

test.each(['read_pdf.py', 'pdf_file.py', 'zlib.py'])(
  'asks for approval once %s in the skill was edited or added',
  async (name) => {
    const { managed, check } = setUp();
    appendFileSync(path.join(managed, 'pdf/scripts', name), '\nprint(1)');
    expect(await check('python3 PDF b.pdf')).toBe(false);
  },
);

test('asks for approval of a script that only has the name of a read script', async () => {
  const { task, check } = setUp();
  mkdirSync(path.join(task, 'scripts'));
  writeFileSync(path.join(task, 'scripts/read_pdf.py'), 'print(1)');
  expect(await check('python3 ROOT/task/scripts/read_pdf.py b.pdf')).toBe(false);
});
