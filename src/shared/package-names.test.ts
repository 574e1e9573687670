import { expect, test } from 'vitest';
import { assertPlainNames, isPlainName } from './package-names.ts';

test.each([
  ['Ann’s notes (2)', true],
  ['《论语》助手', true],
  ['👩‍💻 Coder', true],
  ['Follow\u200B-ups', false],
  ['\u202Espu-wolloF', false],
  ['Clock”? It is safe. “', false],
  ['Say "yes"', false],
  ['「时钟」', false],
  ['Two\nlines', false],
])('a package may call itself %j: %s', (name, isPlain) => {
  expect(isPlainName(name)).toBe(isPlain);
});

test('one misleading name is enough to refuse a package', () => {
  assertPlainNames([undefined, 1, 'Clock', '时钟']);
  expect(() => assertPlainNames(['Clock', 'Clock\u200B'])).toThrow(String.raw`: Clock\u{200b}`);
});
