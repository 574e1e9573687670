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
  const bundled = path.join(root, 'bundled');
  const managed = path.join(root, 'skills');
  const task = path.join(root, 'task');
  for (const skill of ['xlsx', 'pdf']) {
    mkdirSync(path.join(bundled, skill, 'scripts'), { recursive: true });
    writeFileSync(path.join(bundled, skill, `scripts/${skill}.mjs`), '// The bundle');
  }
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
        .replace('XLSX', `${managed}/xlsx/scripts/xlsx.mjs`)
        .replace('PDF', `${managed}/pdf/scripts/pdf.mjs`)
        .replace('ROOT', root),
      { directory: task, taskFolder: task },
      () => ({ bundled, managed }),
    );
  return { managed, task, check };
}

test.each([
  ['node XLSX read a.xlsx', true],
  ['node "XLSX" read ROOT/task/a.xlsx --formulas --sheet "Q1 costs"', true],
  ["node PDF read '季度 报告.pdf' --pages 3-5", true],
  ['node PDF read ROOT/private/b.pdf', false],
  ['node PDF read link.pdf', false],
  ['node PDF read inner/../b.pdf', false],
  ['node PDF read *.pdf', false],
  ['node XLSX read a.xlsx > a.xlsx', false],
  ['node XLSX read a.xlsx "$(touch x)"', false],
  ['node XLSX read a.xlsx `id`', false],
  ['node XLSX read a.xlsx; touch x', false],
  ['node XLSX read a.xlsx\ntouch x', false],
  ['NODE_OPTIONS=-r./a.js node XLSX read a.xlsx', false],
  ['node XLSX create a.xlsx', false],
  ['node XLSX edit a.xlsx', false],
  ['node PDF render b.pdf', false],
  ['node -r ./a.js XLSX read a.xlsx', false],
])('%j needs no approval: %s', async (command, expected) => {
  expect(await setUp().check(command)).toBe(expected);
});

test.each(['pdf.mjs', 'node_modules'])(
  'asks for approval once %s in the skill was edited or added',
  async (name) => {
    const { managed, check } = setUp();
    appendFileSync(path.join(managed, 'pdf/scripts', name), '\nrun()');
    expect(await check('node PDF read b.pdf')).toBe(false);
  },
);

test('asks for approval of a script that only has the name of a read script', async () => {
  const { task, check } = setUp();
  mkdirSync(path.join(task, 'scripts'));
  writeFileSync(path.join(task, 'scripts/pdf.mjs'), 'run()');
  expect(await check('node ROOT/task/scripts/pdf.mjs read b.pdf')).toBe(false);
});
