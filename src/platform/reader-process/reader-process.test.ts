import { execFileSync, spawn } from 'node:child_process';
import { mkdirSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test, vi } from 'vitest';
import { hostileDocuments, hostilePage } from '#test/hostile-files.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { DocumentTexts } from './document-texts.ts';
import { ReaderPool } from './reader-pool.ts';

function openPool(options: ConstructorParameters<typeof ReaderPool>[0] = {}): ReaderPool {
  const pool = new ReaderPool(options);
  onTestFinished(() => pool.stopIdle());
  return pool;
}

const crafted = { offset: 1, limit: 1, maxLength: 1000 };
const [nestedForms] = hostileDocuments;

test.each([
  ['pdfPages', nestedForms!.content(), crafted],
  ['pageText', hostilePage(), { url: 'https://a.example/' }],
] as const)('a crafted file ends %s and nothing else, and is not tried again', async (...job) => {
  const [name, file, input] = job;
  const pool = openPool({ size: 1 });
  const read = (timeoutMs: number) => pool.read(name, file, input as never, { timeoutMs });
  await expect(read(2000)).rejects.toMatchObject({ code: 'FILE_NOT_READABLE' });
  await expect(read(600_000)).rejects.toThrow('could not be read before');
  const page = { url: 'https://a.example/' };
  expect(await pool.read('pageText', Buffer.from('<h1>Prices</h1>'), page)).toBe('# Prices');
});

test.each(hostileDocuments.slice(1))('finds no text in $name', async ({ name, content }) => {
  const extension = path.extname(name);
  const sections = await openPool().read('sections', content(), { extension });
  expect(sections).toMatchObject({ failure: expect.any(String) });
});

test('many crafted files leave a process free for others', async () => {
  const pool = openPool({ size: 2 });
  const page = { url: 'https://a.example/' };
  const stop = new AbortController();
  const { signal } = stop;
  const many = ['1', '2'].map((end) =>
    pool.read('pageText', Buffer.concat([hostilePage(), Buffer.from(end)]), page, {
      signal,
      isOneOfMany: true,
    }),
  );
  const ended = Promise.race(many).catch(() => 'ended');
  const other = pool.read('pageText', Buffer.from('Prices'), page);
  expect(await Promise.race([other, ended])).toBe('Prices');
  stop.abort();
  await Promise.allSettled(many);
});

test('does not wait for a pipe, which would keep others from being read', async () => {
  const pipe = path.join(temporaryDirectory(), 'plan.pdf');
  execFileSync('mkfifo', [pipe]);
  const reading = openPool().read('pdfPages', pipe, crafted);
  await expect(reading).rejects.toThrow('no regular file');
});

test('gives up a small workbook with an immense text', async () => {
  const workbook = zipSync({
    'xl/sharedStrings.xml': strToU8(`<sst><si><t>${'a'.repeat(1024 * 1024)}</t></si></sst>`),
    'xl/worksheets/sheet1.xml': strToU8('<c t="s"><v>0</v></c></row>'.repeat(40)),
  });
  const request = { extension: '.xlsx', isForSearch: true };
  expect(await openPool().read('sections', workbook, request)).toEqual({ failure: 'too-large' });
});

test('returns texts that are larger than a message', async () => {
  const text = 'Überweisung\n'.repeat(1_000_000);
  const sections = await openPool().read('sections', Buffer.from(text), { extension: '.txt' });
  expect('failure' in sections || sections.map((section) => section.text).join('')).toBe(
    text.trim(),
  );
});

/** Lists the reader processes whose temporary files lie in the directory, and those files. */
function listTraces(directory: string): string[] {
  const processes = readdirSync('/proc').filter((id) => {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, 'latin1');
      return command.includes(`${directory}/reader-`);
    } catch {
      return false;
    }
  });
  return [...processes, ...readdirSync(directory).filter((name) => name.startsWith('reader-'))];
}

const owner = `
  import { ReaderPool } from '${path.join(import.meta.dirname, 'reader-pool.ts')}';
  import { hostilePage } from '${path.join(import.meta.dirname, '../../test/hostile-files.ts')}';
  new ReaderPool().read('pageText', hostilePage(), { url: 'https://a.example/' });
  setInterval(() => {}, 1000);
`;

test('a reader process and its files do not outlive a killed owner', async () => {
  const directory = temporaryDirectory();
  const args = ['--import', 'tsx', '--input-type=module', '-e', owner];
  const child = spawn(process.execPath, args, {
    env: { ...process.env, TMPDIR: directory },
    stdio: 'inherit',
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  await expect.poll(() => listTraces(directory)).toHaveLength(2);
  child.kill('SIGKILL');
  await expect.poll(() => listTraces(directory)).toEqual([]);
});

test('a process that the system has ended while it was idle harms no later file', async () => {
  const directory = temporaryDirectory();
  vi.stubEnv('TMPDIR', directory);
  onTestFinished(() => void vi.unstubAllEnvs());
  const pool = openPool({ size: 1 });
  const read = () => pool.read('pageText', Buffer.from('Prices'), { url: 'https://a.example/' });
  await read();
  process.kill(Number(listTraces(directory)[0]), 'SIGKILL');
  await expect.poll(() => listTraces(directory)).toEqual([]);
  expect(await read()).toBe('Prices');
});

test('stopping ends the process and removes its files', async () => {
  const directory = temporaryDirectory();
  vi.stubEnv('TMPDIR', directory);
  onTestFinished(() => void vi.unstubAllEnvs());
  const stop = new AbortController();
  const page = { url: 'https://a.example/' };
  const reading = openPool().read('pageText', hostilePage(), page, { signal: stop.signal });
  await expect.poll(() => listTraces(directory)).toHaveLength(2);
  stop.abort(new Error('Stopped'));
  await expect(reading).rejects.toThrow('Stopped');
  await expect.poll(() => listTraces(directory)).toEqual([]);
});

test('a file that takes too much memory is given up', async () => {
  const pool = openPool({ memoryMb: 200 });
  const page = Buffer.from('<p>a</p>'.repeat(4_000_000));
  const reading = pool.read('pageText', page, { url: 'https://a.example/' });
  await expect(reading).rejects.toThrow('has ended');
});

function createDocument(text: string): Uint8Array {
  const body = `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  const xml = `<w:document xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"><w:body>${body}</w:body></w:document>`;
  return zipSync({ 'word/document.xml': strToU8(xml) }, { level: 0, mtime: '2026-01-01' });
}

test('reads each version of a document once, even if a program hides the change', async () => {
  const folder = temporaryDirectory();
  const document = path.join(folder, 'lease.docx');
  const settled = new Date(Date.now() - 60_000);
  const pool = openPool();
  let readCount = 0;
  const texts = new DocumentTexts(path.join(folder, 'texts'), {
    pool: {
      size: pool.size,
      read: (...request) => {
        readCount += 1;
        return pool.read(...request);
      },
    },
    settledMs: 0,
  });
  const read = async () => {
    const [found] = await texts.prepare([document], { isForSearch: true });
    return found?.textFile && statSync(found.textFile).ino;
  };
  mkdirSync(path.join(folder, 'texts'));
  writeFileSync(document, createDocument('Rent: 900'));
  utimesSync(document, settled, settled);
  const first = await read();
  expect(await read()).toBe(first);
  expect(readCount).toBe(1);
  writeFileSync(document, createDocument('Rent: 990'));
  utimesSync(document, settled, settled);
  expect(await read()).not.toBe(first);
  expect(readCount).toBe(2);
});
