import { expect, onTestFinished, test } from 'vitest';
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
