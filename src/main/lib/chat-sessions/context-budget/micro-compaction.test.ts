import { expect, test } from 'vitest';
import { maxMicroCompactLength, microCompactHistory } from './micro-compaction.ts';

test('compacts each message to its limit and keeps the original indexes', () => {
  const said = (content: string) => ({ role: 'user' as const, content });
  const full = 'a'.repeat(maxMicroCompactLength);
  const compacted = microCompactHistory([
    said('<system-reminder>\nUTC\n</system-reminder>\n\n'),
    said('One \t two\n\n\n\nthree '),
    said(full),
    said(`${full}a`),
  ]);
  expect(compacted.map(({ originalIndex }) => originalIndex)).toEqual([1, 2, 3]);
  const [first, whole, cut] = compacted.map(({ content }) => content);
  expect(first).toBe('One two\n\nthree');
  expect(whole).toBe(full);
  expect(cut).toHaveLength(maxMicroCompactLength - 1);
  expect(cut).toMatch(/a\.\.\.\[truncated\]$/);
});
