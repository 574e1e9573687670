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
import type { ExportedVariables } from '../replaced-programs.ts';
import { type DocumentCommand, readDocumentCommands } from './document-command.ts';

function setUp() {
  const root = mkdtempSync(path.join(realpathSync(tmpdir()), 'document-command-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  const bundled = path.join(root, 'bundled');
  const managed = path.join(root, 'skills');
  const task = path.join(root, 'task');
  for (const skill of ['docx', 'xlsx', 'pdf']) {
    mkdirSync(path.join(bundled, skill, 'scripts'), { recursive: true });
    writeFileSync(path.join(bundled, skill, `scripts/${skill}.mjs`), '// The bundle');
  }
  cpSync(bundled, managed, { recursive: true });
  for (const folder of ['private/inner', 'task/.config']) {
    mkdirSync(path.join(root, folder), { recursive: true });
  }
  const outside = ['../private/b.pdf', '../private/attached.docx', '../private/attached.pdf'];
  for (const file of ['a.xlsx', '季度 报告.pdf', 'b.pdf', 'a.docx', ...outside]) {
    writeFileSync(path.join(task, file), '');
  }
  writeFileSync(path.join(task, 'notes.md'), '# Notes\n');
  symlinkSync(path.join(root, 'private/b.pdf'), path.join(task, 'link.pdf'));
  symlinkSync(path.join(root, 'private/inner'), path.join(task, 'inner'));
  const place = {
    directory: task,
    taskFolder: task,
    isAttached: (file: string) => path.parse(file).name === 'attached',
  };
  const readAll = (command: string, exported?: ExportedVariables): Promise<DocumentCommand[]> =>
    readDocumentCommands(
      command
        .replaceAll(/DOCX|XLSX|PDF/g, (name) => {
          const skill = name.toLowerCase();
          return `${managed}/${skill}/scripts/${skill}.mjs`;
        })
        .replaceAll('ROOT', root),
      { ...place, exported },
      () => ({ bundled, managed }),
    );
  const read = async (...given: Parameters<typeof readAll>) => {
    const [document, ...others] = await readAll(...given);
    return others.length === 0 ? document : undefined;
  };
  return { root, managed, task, place, read, readAll };
}

test.each([
  ['PATH', '/work/tools:/usr/bin', 'none'],
  ['BASH_ENV', 'start.sh', undefined],
  ['LD_PRELOAD', './a.so', undefined],
  ['OPENSSL_CONF', './a.cnf', undefined],
])('after an export of %s=%s, reading has the effect "%s"', async (name, value, effect) => {
  const { read } = setUp();
  const document = await read('node XLSX read a.xlsx', new Map([[name, value]]));
  expect(document?.effect).toBe(effect);
});

test.each([
  // Reading and checking
  ['node XLSX read a.xlsx', 'none'],
  ['node "XLSX" read ROOT/task/a.xlsx --formulas --sheet "Q1 costs" 2>&1', 'none'],
  ["node PDF read '季度 报告.pdf' --pages 3-5", 'none'],
  ['node DOCX render a.docx', 'none'],
  ["node XLSX calculate a.xlsx <<< '=SUM(A1:A9)'", 'none'],
  ['node PDF read ROOT/private/b.pdf', undefined],
  ['node PDF read link.pdf', undefined],
  ['node PDF read inner/../b.pdf', undefined],
  ['node PDF read *.pdf', undefined],
  ['node XLSX read a.xlsx > a.xlsx', undefined],
  ['node XLSX read a.xlsx "$(touch x)"', undefined],
  ['node XLSX read a.xlsx `id`', undefined],
  ['node XLSX read a.xlsx; touch x', undefined],
  ['node XLSX read a.xlsx\ntouch x', undefined],
  ['NODE_OPTIONS=-r./a.js node XLSX read a.xlsx', undefined],
  ['node -r ./a.js XLSX read a.xlsx', undefined],
  ['node PDF render b.pdf --to pages', undefined],
  // The user has attached these files
  ['node DOCX read ROOT/private/attached.docx', 'none'],
  ['node DOCX render ROOT/private/attached.docx', 'none'],
  ["node DOCX edit ROOT/private/attached.docx --to new.docx <<'END'\n[]\nEND", 'create'],
  ['node PDF merge all.pdf b.pdf ROOT/private/attached.pdf:1-2', 'create'],
  ['node PDF merge all.pdf ROOT/private/b.pdf ROOT/private/attached.pdf', undefined],
  ["node DOCX edit ROOT/private/attached.docx <<'END'\n[]\nEND", 'change'],
  ["node PDF edit ROOT/private/b.pdf <<'END'\n[]\nEND", undefined],
  ["node DOCX create ROOT/private/attached.docx --overwrite <<'END'\nHi\nEND", undefined],
  // Creating and changing
  ['node DOCX render a.docx --to a-copy.pdf', 'create'],
  ['node DOCX render a.docx --to b.pdf --overwrite', 'replace'],
  ['node DOCX render a.docx --to ROOT/private/new.pdf', undefined],
  ["node DOCX create letter.docx <<'END'\nDear Ann\nEND", 'create'],
  ['node DOCX create new/letter.docx < notes.md', 'create'],
  ["node DOCX create a.docx --overwrite <<'END'\nDear Ann\nEND", 'replace'],
  ["node DOCX create --overwrite a.docx <<'END'\nDear Ann\nEND", 'replace'],
  ["node DOCX edit a.docx <<'END'\n[]\nEND", 'change'],
  ["node DOCX edit a.docx --to=b.docx <<'END'\n[]\nEND", 'create'],
  ['node PDF merge all.pdf b.pdf:2-5,1', 'create'],
  ['node PDF merge all.pdf link.pdf:1', undefined],
  ['node DOCX create ROOT/private/letter.docx < notes.md', undefined],
  ['node DOCX create inner/letter.docx < notes.md', undefined],
  ['node DOCX create .config/letter.docx < notes.md', undefined],
  ['node DOCX create letter.docx < ROOT/private/b.pdf', undefined],
  ['node DOCX create letter.docx <<END\n$(id)\nEND', undefined],
  ["node DOCX create letter.docx <<'END'\n![Logo](ROOT/my files/attached.png)\nEND", 'create'],
  [
    'node DOCX create letter.docx <<\'END\'\n![Logo](<ROOT/my files/attached.png> "Us")\nEND',
    'create',
  ],
  ["node DOCX create letter.docx <<'END'\n![Key](/etc/key.png)\nEND", undefined],
  ["node DOCX create letter.docx <<'END'\n![Key](/etc/my key (1).png)\nEND", undefined],
  ["node DOCX create letter.docx <<'END'\n<img width=9 src='/etc/my key.png'>\nEND", undefined],
  [
    String.raw`node DOCX edit a.docx <<< '[{"op": "insert", "markdown": "<img src=\"/etc/key.png\">"}]'`,
    undefined,
  ],
  ["node DOCX create letter.docx <<'END'\nDear Ann\nEND\ntouch x", undefined],
  ['cat notes.md | node DOCX create letter.docx', undefined],
  ['node XLSX convert a.xlsx', undefined],
])('%j has the effect "%s"', async (command, effect) => {
  expect((await setUp().read(command))?.effect).toBe(effect);
});

test.each([
  ["node DOCX create 1.docx <<'END'\nAnn\nEND\nnode DOCX render 1.docx", ['create', 'none']],
  [
    "node DOCX create 1.docx <<'END' && node DOCX edit a.docx <<< []\nAnn\nEND",
    ['create', 'change'],
  ],
  ["node DOCX create 1.docx <<'END'\nAnn\nEND\nrm a.docx", []],
  ['node XLSX read a.xlsx | node DOCX create 1.docx', []],
])('%j has the effects %j, one after the other', async (command, effects) => {
  const documents = await setUp().readAll(command);
  expect(documents.map(({ effect }) => effect)).toEqual(effects);
});

test('a call tells the real paths of all files that it names', async () => {
  const { task, read } = setUp();
  const { files } = (await read('node PDF merge all.pdf b.pdf:2-5,1'))!;
  expect(files).toEqual(['all.pdf', 'b.pdf'].map((name) => path.join(task, name)));
});

test('the script gets a hidden file only if the call names it openly', async () => {
  const { task, read } = setUp();
  const file = path.join(task, '.config/keys.csv');
  const create = (key: string) => {
    const input = `{"sheets": [{"name": "A", "${key}": ".config/keys.csv"}]}`;
    return read(`node XLSX create b.xlsx <<'END'\n${input}\nEND`);
  };
  const [open, disguised] = [await create('csv'), await create(String.raw`\u0063sv`)];
  expect(open?.files).toContain(file);
  expect(open?.confined).toContain(`'["${file}"]'`);
  expect(disguised?.files).not.toContain(file);
  expect(disguised?.confined).not.toContain(file);
});

test.each(['pdf.mjs', 'node_modules'])(
  'a skill in which %s was edited or added needs approval as a program',
  async (name) => {
    const { managed, read } = setUp();
    appendFileSync(path.join(managed, 'pdf/scripts', name), '\nrun()');
    expect(await read('node PDF read b.pdf')).toBeUndefined();
  },
);

test('a script that only has the name of an office script needs approval as a program', async () => {
  const { task, read } = setUp();
  mkdirSync(path.join(task, 'scripts'));
  writeFileSync(path.join(task, 'scripts/pdf.mjs'), 'run()');
  expect(await read('node ROOT/task/scripts/pdf.mjs read b.pdf')).toBeUndefined();
});
