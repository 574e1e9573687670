import { mkdirSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { strToU8, zipSync } from 'fflate';
import { expect, onTestFinished, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { DocumentTexts } from './document-texts.ts';
import { ReaderPool } from './reader-pool.ts';

function openPool(options: ConstructorParameters<typeof ReaderPool>[0] = {}): ReaderPool {
  const pool = new ReaderPool(options);
  onTestFinished(() => pool.stopIdle());
  return pool;
}

/** A PDF of 3 kB whose page draws a form ten times, which draws another one ten times, and so on. */
function createNestedPdf(depth: number): Buffer {
  const resources = (next: number): string => `<</Font<</F 3 0 R>>/XObject<</X ${next} 0 R>>>>`;
  const stream = (entries: string, content: string): string =>
    `<<${entries}/Length ${content.length}>>stream\n${content}\nendstream`;
  const form = (index: number): string =>
    stream(
      `/Type/XObject/Subtype/Form/BBox[0 0 600 800]/Resources${resources(7 + index)}`,
      index === depth - 1 ? 'BT /F 9 Tf 10 10 Td (Invoice) Tj ET' : '/X Do '.repeat(10),
    );
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[4 0 R]/Count 1>>',
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
    `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 5 0 R/Resources${resources(6)}>>`,
    stream('', '/X Do '.repeat(10)),
    ...Array.from({ length: depth }, (_, index) => form(index)),
  ].map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`);
  return Buffer.from(`%PDF-1.4\n${objects.join('')}trailer\n<</Root 1 0 R>>\n%%EOF`);
}

test.each([
  ['pdfPages', createNestedPdf(12), { offset: 1, limit: 1, maxLength: 1000 }],
  ['pageText', Buffer.from('<b>'.repeat(1_600_000)), { url: 'https://a.example/' }],
] as const)('a crafted file ends %s and nothing else, and is not tried again', async (...job) => {
  const [name, file, input] = job;
  const pool = openPool({ size: 1 });
  const read = (timeoutMs: number) => pool.read(name, file, input as never, { timeoutMs });
  await expect(read(2000)).rejects.toMatchObject({ code: 'FILE_NOT_READABLE' });
  await expect(read(600_000)).rejects.toThrow('could not be read before');
  const page = { url: 'https://a.example/' };
  expect(await pool.read('pageText', Buffer.from('<h1>Prices</h1>'), page)).toBe('# Prices');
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
