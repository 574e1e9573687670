import { expect, test } from 'vitest';
import { formatWebSearchResult, normalizeResults } from './search-results.ts';
import { protectedRanges, splitRecursively } from './text-splitter.ts';

test('entries without a URL are dropped, and long bodies are shortened', () => {
  const raw = [
    { url: 'https://a', media: 'A', title: 7 },
    {},
    { url: 'https://b', content: 'A word. '.repeat(999) },
  ];
  const results = normalizeResults(raw, 5);
  expect(results.map(({ rank }) => rank)).toEqual([0, 1]);
  const text = formatWebSearchResult({ query: 'q', results });
  expect(text).toMatch(
    /^Web search: q\n\n## 1\. https:\/\/a\nURL: https:\/\/a\nSite: A\n\n## 2.*word\. \[…]$/s,
  );
  expect(text.length).toBeLessThan(2200);
});

test('splitting loses nothing, and a fence is not closed by a shorter one', () => {
  const text = `${'One sentence. '.repeat(99)}\n\n${'x'.repeat(900)}`;
  expect(splitRecursively(text).join('')).toBe(text);
  const fenced = '````\ncode\n```\nmore';
  expect(protectedRanges(fenced)).toEqual([{ start: 0, end: fenced.length }]);
});
