import { expect, test } from 'vitest';
import { fitForOpenCode } from './opencode-results.ts';

const store = async (): Promise<string> => '/outputs/whole.txt';

test.each([
  ['many lines', Array.from({ length: 2001 }, (_, index) => `${index + 1}\tx`)],
  ['Chinese text', Array.from({ length: 300 }, (_, index) => `${index + 1}\t${'报告'.repeat(50)}`)],
])('a file with %s ends with the number of the next line', async (_name, lines) => {
  const text = await fitForOpenCode(lines.join('\n'), { hasLineNumbers: true, store });
  const shown = text.split('\n');
  const note = shown.pop();
  expect(note).toBe(`[The file goes on. Read more with offset ${shown.length + 1}]`);
  expect(shown).toEqual(lines.slice(0, shown.length));
  expect(shown.length).toBeLessThan(2000);
  expect(Buffer.byteLength(text)).toBeLessThan(51_200);
});

test('another result is cut in its last line, and stored whole', async () => {
  const long = `Title\n${'😀报告'.repeat(9000)}`;
  const text = await fitForOpenCode(long, { hasLineNumbers: false, store });
  expect(text).toMatch(/^Title\n(?:😀报告)+.{0,3}\n\[The result goes on.*whole\.txt\]$/u);
  expect(Buffer.byteLength(text)).toBeLessThan(51_200);
  expect(await fitForOpenCode('Short', { hasLineNumbers: false, store })).toBe('Short');
});
