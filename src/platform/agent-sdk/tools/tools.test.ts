import { constants } from 'node:buffer';
import { execFileSync } from 'node:child_process';
import {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import { Document, Packer, Paragraph } from 'docx';
import ExcelJS from 'exceljs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { eventually } from '#test/eventually.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { OutputStore, maxResultLength } from '../session/output-store.ts';
import { BackgroundTasks } from './background-tasks.ts';
import { shellTools } from './bash.ts';
import { FileAccess } from './file-access.ts';
import { htmlToText } from '#platform/reader-process/html-text.ts';
import { hostileDocuments } from '#test/hostile-files.ts';
import { createOutputDecoder } from './output-decoder.ts';
import { readTool } from './read.ts';
import { searchTools } from './search.ts';
import { runPlainShellCommand } from './shell-command.ts';
import { textOf } from '../test/tool-text.ts';
import { TimeLimit } from './time-limit.ts';
import type { Tool, ToolOutput } from './tool.ts';
import { webFetchTool } from './web-fetch.ts';
import { writeTools } from './write.ts';

type Run = (name: string, input: Record<string, unknown>) => Promise<string>;

function useTools(tools: Tool[]): Run {
  return async (name, input) => {
    const tool = tools.find((known) => known.name === name)!;
    const call = { id: 'call', signal: new AbortController().signal, parentToolUseId: null };
    const output: ToolOutput = await tool.run(tool.parse(input), call);
    return textOf(output.content);
  };
}

async function openFiles(hiddenName = 'hidden'): Promise<{ cwd: string; run: Run }> {
  const cwd = temporaryDirectory();
  const hidden = path.join(cwd, hiddenName);
  const files = new FileAccess(cwd, {
    documentTextDirectory: temporaryDirectory,
    fileRestrictions: () => ({ isHidden: (file) => file === hidden, hiddenPaths: [hidden] }),
  });
  await files.allow(cwd);
  return { cwd, run: useTools([readTool(files), ...writeTools(files), ...searchTools(files)]) };
}

test.skipIf(process.platform === 'win32').each([
  ['has no end', ['ln', '-s', '/dev/zero']],
  ['is a pipe', ['mkfifo']],
])('ends a search whose list of ignored files %s', async (_, [program = '', ...args]) => {
  const cwd = temporaryDirectory();
  const files = new FileAccess(cwd, { searchLimitMs: 3000 });
  await files.allow(cwd);
  const run = useTools(searchTools(files));
  execFileSync(program, [...args, path.join(cwd, '.ignore')]);
  await expect(run('Glob', { pattern: '*' })).rejects.toThrow('too much time or memory');
});

test('finds text in documents, in the lines that Read shows, and names what it could not search', async () => {
  const { cwd, run } = await openFiles();
  const at = (name: string): string => path.join(cwd, name);
  const paragraphs = ['Lease', 'The tenant pays 900 &c.'].map((text) => new Paragraph(text));
  writeFileSync(
    at('a.docx'),
    await Packer.toBuffer(new Document({ sections: [{ children: paragraphs }] })),
  );
  const workbook = new ExcelJS.Workbook();
  const sheet = workbook.addWorksheet('Rent');
  sheet.addRow(['Tenant', new Date('2026-03-15')]);
  sheet.getCell('A4').value = 'Total';
  await workbook.xlsx.writeFile(at('b.xlsx'));
  writeFileSync(at('c.pdf'), '%PDF-1.7 tenant');

  const found = await run('Grep', {
    pattern: 'tenant.*(900 &|2026-03-15)',
    ignore_case: true,
    output_mode: 'content',
  });
  expect(found.split('\n').toSorted()).toEqual([
    `[Not searched (damaged): ${at('c.pdf')}]`,
    'a.docx:3:The tenant pays 900 &c.',
    'b.xlsx:2:Tenant | 2026-03-15',
  ]);
  expect(await run('Read', { file_path: at('a.docx') })).toContain('3\tThe tenant pays');
  expect(await run('Read', { file_path: at('b.xlsx') })).toContain('3\tA4: Total');
});

test('names the documents that match, the newest first, and reads no more of them than it shows', async () => {
  const { cwd, run } = await openFiles();
  const document = new Document({ sections: [{ children: [new Paragraph('Lease')] }] });
  const content = await Packer.toBuffer(document);
  const names = ['b.docx', 'a.docx', 'c.docx'];
  for (const [index, name] of names.entries()) {
    writeFileSync(path.join(cwd, name), content);
    utimesSync(path.join(cwd, name), 2000 - index, 2000 - index);
  }
  expect(await run('Grep', { pattern: 'Lease' })).toBe(names.join('\n'));
  const input = { pattern: 'Lease', output_mode: 'content', head_limit: 1 };
  expect(await run('Grep', input)).toBe('b.docx:1:Lease\n[Documents that match as well: 2]');
});

test('no search shows a hidden document', async () => {
  const { cwd, run } = await openFiles('salaries.docx');
  const document = new Document({ sections: [{ children: [new Paragraph('Ann earns 900')] }] });
  const content = await Packer.toBuffer(document);
  for (const name of ['salaries.docx', 'open.docx']) writeFileSync(path.join(cwd, name), content);
  const open = 'open.docx';
  expect(await run('Grep', { pattern: 'earns' })).toBe(open);
  expect(await run('Grep', { pattern: 'earns', glob: '*.docx' })).toBe(open);
  expect(await run('Glob', { pattern: '*.docx' })).toBe(open);
});

test('names the files that a wrong path may mean, but no hidden ones', async () => {
  const { cwd, run } = await openFiles('offers.txt');
  for (const name of ['offer.txt', 'offers.txt']) writeFileSync(path.join(cwd, name), 'Price');
  const reading = run('Read', { file_path: 'ofer.txt' });
  await expect(reading).rejects.toThrow(/^There is no file ofer.txt. Similar names: offer.txt$/);
});

test('says which documents cannot be read, and reads the others', async () => {
  const { cwd, run } = await openFiles();
  // The first one costs the whole time limit.
  const documents = hostileDocuments.slice(1);
  for (const { name, content } of documents) writeFileSync(path.join(cwd, name), content());
  writeFileSync(path.join(cwd, 'plan.md'), 'Invoice');
  for (const { name } of documents) {
    const reading = run('Read', { file_path: path.join(cwd, name) });
    const answer = await reading.catch((error: Error) => error.message);
    expect({ name, answer }).toEqual({
      name,
      answer: expect.stringMatching(/damaged|cannot be read|has no text|see picture/),
    });
  }
  const found = await run('Grep', { pattern: 'Invoice' });
  expect(found).toContain('plan.md\n[Not searched');
});

test.each(['Übersicht.txt', '견적서.txt'])('finds %s as macOS stores its name', async (name) => {
  const { cwd, run } = await openFiles();
  writeFileSync(path.join(cwd, name.normalize('NFD')), 'Budget');
  const pattern = `**/${name.slice(0, 2).normalize('NFC')}*`;
  expect((await run('Glob', { pattern })).normalize('NFC')).toContain(name);
  expect(await run('Grep', { pattern: 'Budget', glob: pattern })).not.toBe('No matches.');
});

test('changes only what has been read, and only where the passage is clear', async () => {
  const { cwd, run } = await openFiles();
  const file = path.join(cwd, 'letter.txt');
  writeFileSync(file, 'Dear Ann,\r\nbye\r\nbye\r\n');
  chmodSync(file, 0o640);
  const edit = (before: string, after: string, more = {}): Promise<string> =>
    run('Edit', { file_path: file, old_string: before, new_string: after, ...more });

  await expect(edit('Ann', 'Bob')).rejects.toThrow('Read the file');
  await expect(run('Write', { file_path: file, content: '' })).rejects.toThrow('Read the file');
  await run('Read', { file_path: file });
  await expect(edit('bye', 'Yours')).rejects.toThrow('occurs 2 times');
  await expect(edit('Carl', 'Bob')).rejects.toThrow('does not occur');
  await edit('Ann,\nbye', 'Bob,\nhello');
  await edit('bye', '$& bye', { replace_all: true });
  expect(readFileSync(file, 'utf8')).toBe('Dear Bob,\r\nhello\r\n$& bye\r\n');
  expect(statSync(file).mode & 0o777).toBe(0o640);

  // A command has added lines with other endings.
  writeFileSync(file, 'one (1)\r\ntwo\r\nthree\nfour\n');
  await run('Read', { file_path: file });
  await edit('one (1)\ntwo', 'one\n2');
  await edit('2\nthree\nfour', '2\n3\nfour');
  await edit('four', '4\n5');
  expect(readFileSync(file, 'utf8')).toBe('one\r\n2\r\n3\r\n4\n5\n');

  utimesSync(file, 1, 1);
  await expect(edit('hello', 'hi')).rejects.toThrow('has changed');
});

test('an attached file may be read, also by its name alone, but neither changed nor replaced by a link', async () => {
  const [cwd, home] = [temporaryDirectory(), temporaryDirectory()];
  const [lease, secret] = ['lease.txt', 'secret.txt'].map((name) => path.join(home, name));
  for (const file of [lease!, secret!]) writeFileSync(file, path.basename(file));
  const files = new FileAccess(cwd, {
    isAttached: (file) => file === lease,
    findAttached: (name) => (name === 'lease.txt' ? lease : undefined),
  });
  for (const file_path of [lease!, 'lease.txt']) {
    expect(await files.guardReading(file_path)).toBeUndefined();
    expect(await useTools([readTool(files)])('Read', { file_path })).toContain('lease.txt');
  }
  expect((await files.guardWriting('lease.txt')).path).toBe(path.join(cwd, 'lease.txt'));
  expect((await files.guardWriting(lease!)).blockedPath).toBe(lease);
  rmSync(lease!);
  symlinkSync(secret!, lease!);
  expect((await files.guardReading(lease!))?.blockedPath).toBe(secret);
});

test('agents that change a file at the same moment do not undo each other', async () => {
  const cwd = temporaryDirectory();
  const shared = new FileAccess(cwd);
  await shared.allow(cwd);
  const file = path.join(cwd, 'report.md');
  writeFileSync(file, 'sales: ?\ncosts: ?\n');
  const change = async (heading: string): Promise<string> => {
    const files = shared.forAnotherAgent();
    const run = useTools([readTool(files), ...writeTools(files)]);
    await run('Read', { file_path: file });
    return run('Edit', { file_path: file, old_string: `${heading}: ?`, new_string: heading });
  };
  const results = await Promise.allSettled(['sales', 'costs'].map(change));
  const changed = results.filter(({ status }) => status === 'fulfilled').length;
  expect(readFileSync(file, 'utf8').match(/\?/g) ?? []).toHaveLength(2 - changed);
});

test('does not damage text in another encoding, and replaces a link instead of following it', async () => {
  const { cwd, run } = await openFiles();
  const file = path.join(cwd, 'latin1.txt');
  writeFileSync(file, Buffer.from('caf\xe9 one', 'latin1'));
  expect(await run('Read', { file_path: file })).toMatch(/café one[^]*not UTF-8/);
  const change = { file_path: file, old_string: 'one', new_string: 'two' };
  await expect(run('Edit', change)).rejects.toThrow('not UTF-8');
  // Excel and the Windows editor save Unicode text like this.
  writeFileSync(path.join(cwd, 'utf16.txt'), Buffer.from('\uFEFFcafé', 'utf16le'));
  expect(await run('Read', { file_path: 'utf16.txt' })).toMatch(/^1\tcafé\n/);

  const outside = path.join(temporaryDirectory(), 'outside.txt');
  symlinkSync(outside, path.join(cwd, 'dangling'));
  await run('Write', { file_path: 'dangling', content: 'here' });
  expect(() => statSync(outside)).toThrow('ENOENT');
});

test('Excel can tell the encoding of a CSV file, and the agent sees no difference', async () => {
  const { cwd, run } = await openFiles();
  const readMark = (name: string) => readFileSync(path.join(cwd, name)).indexOf('\uFEFF');
  for (const [name, content, mark] of [
    ['rooms.csv', 'Raum\nSüd', 0],
    ['codes.csv', 'Code\nA1', -1],
    ['notes.md', 'Süd', -1],
  ] as const) {
    await run('Write', { file_path: name, content });
    expect(readMark(name)).toBe(mark);
  }
  expect(await run('Read', { file_path: 'rooms.csv' })).toMatch(/^1\tRaum\n2\tSüd/);
  await run('Edit', { file_path: 'rooms.csv', old_string: 'Raum\n', new_string: 'Raum\nHof\n' });
  expect(readFileSync(path.join(cwd, 'rooms.csv'), 'utf8')).toBe('\uFEFFRaum\nHof\nSüd');
});

test('reads long files in parts and shows images', async () => {
  const { cwd, run } = await openFiles();
  const lines = Array.from({ length: 3000 }, (_, index) => `line ${index + 1}`);
  writeFileSync(path.join(cwd, 'long.txt'), lines.join('\n'));
  const first = await run('Read', { file_path: 'long.txt', offset: 0, limit: 0 });
  expect(first).toMatch(/^1\tline 1\n/);
  expect(first).toMatch(/with offset 2001\]$/);
  expect(await run('Read', { file_path: 'long.txt', offset: 2999 })).toBe(
    '2999\tline 2999\n3000\tline 3000',
  );
  // The line ends lie on the border of two chunks.
  writeFileSync(path.join(cwd, 'chunks.txt'), `${'x'.repeat(65_535)}\r\n\r\nend\n`);
  expect(await run('Read', { file_path: 'chunks.txt' })).toMatch(
    /^1\tx+ \[line cut\]\n2\t\n3\tend$/,
  );
  // One line that is longer than a string can be.
  writeFileSync(path.join(cwd, 'data.json'), 'x'.repeat(10_000));
  truncateSync(path.join(cwd, 'data.json'), constants.MAX_STRING_LENGTH + 1);
  expect(await run('Read', { file_path: 'data.json' })).toMatch(/^1\tx{2000} \[line cut\]$/);
  writeFileSync(path.join(cwd, 'program'), Buffer.from([1, 0, 2]));
  await expect(run('Read', { file_path: 'program' })).rejects.toThrow('binary');
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  const image = Buffer.from(pixel, 'base64');
  writeFileSync(path.join(cwd, 'pixel'), image);
  expect(await run('Read', { file_path: 'pixel' })).toContain('1 x 1');
  image.writeUInt32BE(9000, image.indexOf('IHDR') + 4);
  writeFileSync(path.join(cwd, 'wide'), image);
  await expect(run('Read', { file_path: 'wide' })).rejects.toThrow('too large');
});

test('finds files and text, with paths that can be read', async () => {
  const { cwd, run } = await openFiles();
  await run('Write', { file_path: 'notes/a.md', content: 'alpha\nbeta' });
  await run('Write', { file_path: 'notes/b.txt', content: 'beta' });
  const a = 'notes/a.md';
  expect(await run('Glob', { pattern: 'notes/*.md' })).toBe(a);
  expect(await run('Glob', { pattern: '*.md', path: 'notes' })).toBe(a);
  expect(await run('Glob', { pattern: 'NOTES/A*' })).toBe(a);
  const inNotes = (await run('Glob', { pattern: 'note*' })).split('\n').toSorted();
  expect(inNotes).toEqual([a, 'notes/b.txt']);
  await run('Write', { file_path: '.copies/notes/a.md', content: 'Hidden' });
  expect(await run('Glob', { pattern: '**/a.md' })).toBe(a);
  expect(await run('Glob', { pattern: '.copies/**' })).toBe('.copies/notes/a.md');
  expect(await run('Glob', { pattern: path.join(cwd, '**/*.md') })).toBe(a);
  expect(await run('Glob', { pattern: './notes/*.md' })).toBe(a);
  expect(await run('Glob', { pattern: '/*/*.md' })).toBe(a);
  expect(await run('Glob', { pattern: '/notes/*.md' })).toBe(a);
  expect(await run('Glob', { pattern: path.join(cwd, '*.md') })).toBe('No files found.');
  expect(await run('Glob', { pattern: 'Letters/*' })).toBe(`There is no folder Letters in ${cwd}.`);
  expect(await run('Glob', { pattern: '../notes/a.md', path: 'notes' })).toBe(a);
  expect(await run('Grep', { pattern: 'beta', glob: path.join(cwd, 'notes/*.md') })).toBe(a);
  expect(await run('Grep', { pattern: 'BETA', ignore_case: true, glob: '*.md' })).toBe(a);
  const lines = { pattern: '^beta', output_mode: 'content' };
  expect(await run('Grep', { ...lines, glob: '*.md' })).toBe(`${a}:2:beta`);
  expect(await run('Grep', { ...lines, path: a, context: 1 })).toMatch(/^1-.*\n2:beta$/);
  expect(await run('Grep', { pattern: 'gamma' })).toBe('No matches.');
  const draft = 'Offers [2026-01]/one [draft].csv';
  await run('Write', { file_path: draft, content: 'price;5\r\ntax;1\r\n' });
  expect(await run('Glob', { pattern: 'Offers [2026-01]/*[draft].csv' })).toBe(draft);
  expect(await run('Glob', { pattern: '[n]otes/*.md' })).toBe(a);
  for (const pattern of [';5$', String.raw`;5\r$`]) {
    expect(await run('Grep', { pattern, glob: 'Offers [2026-01]/*' })).toBe(draft);
  }
  expect(await run('Grep', { pattern: 'beta', glob: '![ab]*' })).toBe('No matches.');
  await expect(run('Grep', { pattern: '(' })).rejects.toThrow('regex');
});

test('commands end in time, and background ones can be watched and stopped', async () => {
  const cwd = temporaryDirectory();
  const outputs = new OutputStore(path.join(cwd, 'outputs'));
  const tasks = new BackgroundTasks({ outputs, onStart() {}, onEnd() {} });
  const run = useTools(
    shellTools({
      cwd,
      env: undefined,
      runShellCommand: runPlainShellCommand,
      tasks,
      outputs,
      resolveBackgroundCommand: (command) => (command === 'browser &' ? 'echo opened' : undefined),
    }),
  );
  const moved = /task (\w+)/.exec(await run('Bash', { command: 'browser &' }))?.[1];
  expect(await run('TaskOutput', { task_id: moved, wait: 30 })).toContain('opened');
  expect(await run('Bash', { command: 'echo out; echo err >&2; exit 3' })).toBe(
    'out\nerr\nExit code 3',
  );
  expect(await run('Bash', { command: 'sleep 600', timeout: 50 })).toContain('longer than 50 ms');
  // The shell exits while its child keeps running, and the call must not wait for the child.
  expect(await run('Bash', { command: 'sleep 5 & echo started' })).toBe('started');
  // The child must also survive that it writes more.
  const serve = 'until [ -e asked ]; do sleep 0.05; done; echo request; touch served';
  await run('Bash', { command: `(${serve}) &` });
  writeFileSync(path.join(cwd, 'asked'), '');
  await eventually(() => existsSync(path.join(cwd, 'served'))).toBe(true);

  const started = await run('Bash', { command: 'echo up; sleep 600', run_in_background: true });
  const id = /task (\w+)/.exec(started)?.[1];
  expect(await run('TaskOutput', { task_id: id, wait: 0.1 })).toBe('Status: running\nup\n');
  await run('TaskStop', { task_id: id });
  expect(await run('TaskOutput', { task_id: id })).toContain('Status: stopped');

  rmSync(cwd, { recursive: true });
  await expect(run('Bash', { command: 'ls' })).rejects.toThrow(`${cwd} does not exist`);
});

test.each([
  ['diff <(echo a) <(echo b)', false],
  ["cd .\ngrep -E 'x|y' a.txt", false],
  ['grep x missing.txt', true],
  ['exit 1', true],
])('%j counts as failed: %s', async (command, isError) => {
  const cwd = temporaryDirectory();
  writeFileSync(path.join(cwd, 'a.txt'), 'a');
  const outputs = new OutputStore(cwd);
  const tasks = new BackgroundTasks({ outputs, onStart() {}, onEnd() {} });
  const runShellCommand = runPlainShellCommand;
  const [bash] = shellTools({ cwd, env: undefined, runShellCommand, tasks, outputs });
  const call = { id: 'call', signal: new AbortController().signal, parentToolUseId: null };
  expect(await bash!.run(bash!.parse({ command }), call)).toMatchObject({ isError });
});

test('pictures that a command prints are shown to the model, and no part of the text', async () => {
  const cwd = temporaryDirectory();
  const outputs = new OutputStore(path.join(cwd, 'outputs'));
  const tasks = new BackgroundTasks({ outputs, onStart() {}, onEnd() {} });
  const [bash] = shellTools({
    cwd,
    env: undefined,
    runShellCommand: runPlainShellCommand,
    tasks,
    outputs,
  });
  // Ten pages of a document take about this much.
  const data = 'A'.repeat(300_000);
  const command = `for page in 1 2 3 4 5 6 7 8 9 10; do echo "Page $page"; printf 'data:image/jpeg;base64,'; printf 'A%.0s' {1..300000}; echo; done; echo End`;
  const call = { id: 'call', signal: new AbortController().signal, parentToolUseId: null };
  const { content, detail } = await bash!.run({ command }, call);
  const picture = { type: 'image', source: { type: 'base64', media_type: 'image/jpeg', data } };
  const lines = Array.from({ length: 10 }, (_, index) => `Page ${index + 1}`);
  const text = [...lines, 'End'].join('\n');
  expect(content).toEqual([{ type: 'text', text }, ...lines.map(() => picture)]);
  expect(detail).toMatchObject({ stdout: `${text}\n` });
});

test('the time in which the user decides on a request of the command is not counted', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const limit = new TimeLimit(100);
  let answer = (): void => {};
  const asked = limit.suspend(() => new Promise<void>((resolve) => (answer = resolve)));
  await vi.advanceTimersByTimeAsync(1000);
  answer();
  await asked;
  await vi.advanceTimersByTimeAsync(99);
  expect(limit.signal.aborted).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(limit.signal.aborted).toBe(true);
});

test('programs that write in the code page of a Chinese Windows are read as well', () => {
  const decode = (platform: NodeJS.Platform, pieces: Buffer[]): string => {
    const decoder = createOutputDecoder(platform, 'zh-CN');
    return pieces.map((piece) => decoder.write(piece)).join('|') + decoder.end();
  };
  const legacy = Buffer.from('\xd6\xd0\xb9\xfa', 'latin1');
  const pieces = [Buffer.from('中国\r\n'), legacy.subarray(0, 1), legacy.subarray(1)];
  expect(decode('win32', pieces)).toBe('中国\r\n||中国');
  expect(decode('linux', [pieces[0]!.subarray(0, 4), pieces[0]!.subarray(4)])).toBe('中|国\r\n');
});

test('a result that is too large goes into a file that the agent is told of', async () => {
  const outputs = new OutputStore(path.join(temporaryDirectory(), 'outputs'));
  const text = `start${'.'.repeat(maxResultLength)}end`;
  const shown = textOf(await outputs.bound('../call', text, maxResultLength));
  expect(shown.length).toBeLessThan(maxResultLength);
  expect(shown).toMatch(/start[^]*end$/);
  const file = /stored in (\S+)/.exec(shown)![1]!;
  expect(path.dirname(file)).toBe(outputs.directory);
  expect(readFileSync(file, 'utf8')).toBe(text);
});

test('a text with any number of lines that look like pictures does not keep the agent busy', async () => {
  const outputs = new OutputStore(path.join(temporaryDirectory(), 'outputs'));
  const source = { type: 'base64' as const, media_type: 'image/png', data: 'AAAA' };
  const pictures = Array.from({ length: 50_000 }, () => ({ type: 'image' as const, source }));
  const bounded = await outputs.bound('call', pictures, maxResultLength);
  expect(textOf(bounded)).toMatch(/49900 more images were left out$/);
  expect(readdirSync(outputs.directory)).toHaveLength(100);

  const stopped = AbortSignal.abort(new Error('Stopped'));
  expect(textOf(await outputs.bound('call', pictures, maxResultLength, stopped))).toMatch(
    /stored in/,
  );
});

test('a command that has run does not seem to fail because its output cannot be stored', async () => {
  const cwd = temporaryDirectory();
  writeFileSync(path.join(cwd, 'file'), '');
  const outputs = new OutputStore(path.join(cwd, 'file', 'outputs'));
  const text = `start${'.'.repeat(maxResultLength)}end`;
  const shown = textOf(await outputs.bound('call', text, maxResultLength));
  expect(shown).toMatch(/lost[^]*start[^]*end$/);
  const run = useTools(
    shellTools({
      cwd,
      env: undefined,
      runShellCommand: runPlainShellCommand,
      tasks: new BackgroundTasks({ outputs, onStart() {}, onEnd() {} }),
      outputs,
      condenseOutput: () => 'A summary',
    }),
  );
  expect(await run('Bash', { command: 'echo sent' })).toBe('sent');
});

test.for([
  ['<p>if a < b then stop.</p><p>Next</p>', 'if a < b then stop.\n\nNext'],
  [
    '<p title="a > b">5&nbsp;&euro; f&uuml;r <a href="/x">you</a></p>',
    '5\u00A0€ für you (https://a.example/x)',
  ],
  ['<table><tr><td>1</td><td>2</td></tr></table>', '1 | 2 |'],
] as const)('no text of %s is lost', async ([html, text]) => {
  expect(await htmlToText(html, 'https://a.example/page')).toBe(text);
});

test('reads web pages as text, and leaves the site only when asked again', async () => {
  const page = `<!doctype html><style>p{}</style><body><h2>Prices &amp; more</h2>
    <p>See <a href="https://example.com/a">the   list</a>.</p><ul><li>One<li>Two</ul>
    <script>if (1<2) alert("a")</script><!-- <p>hidden</p> --></body>`;
  const oldPage = Buffer.from('<meta charset="gb2312"><p>\xd6\xd0\xb9\xfa</p>', 'latin1');
  const server = createServer((request, response) => {
    if (request.url === '/page') response.setHeader('content-type', 'text/html').end(page);
    else if (request.url === '/moved') response.writeHead(302, { location: '/page' }).end();
    else if (request.url === '/old') response.setHeader('content-type', 'text/html').end(oldPage);
    else response.writeHead(302, { location: 'https://example.com/' }).end();
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const run = useTools([webFetchTool({ fetchPage: fetch })]);
  expect(await run('WebFetch', { url: `${site}/moved` })).toBe(
    '## Prices & more\n\nSee the list (https://example.com/a).\n\n- One\n- Two',
  );
  expect(await run('WebFetch', { url: `${site}/old` })).toBe('中国');
  await expect(run('WebFetch', { url: site })).rejects.toThrow(
    'Fetch https://example.com/ instead',
  );
});

test('Write refuses the names of Office files, whose content is no text', () => {
  const [write] = writeTools(new FileAccess(temporaryDirectory()));
  expect(() => write!.parse({ file_path: 'Summary.DOCX', content: '# Summary' })).toThrow('skill');
});
