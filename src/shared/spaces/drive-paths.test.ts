import { expect, it } from 'vitest';
import { createConflictPath } from './drive-paths.ts';

it.each([
  ['/reports/q3.final.pdf', '/reports/q3.final', '.pdf'],
  ['/x', '/x', ''],
  ['a/archive.tar.gz', 'a/archive.tar', '.gz'],
  ['.env', '.env', ''],
  ['/a/b/..', '/a/b/..', ''],
])('adds a random suffix to the name of %s', (path, start, end) => {
  const result = createConflictPath(path);
  expect(result.startsWith(`${start}-`) && result.endsWith(end)).toBe(true);
  expect(result.slice(start.length + 1, result.length - end.length)).toMatch(/^[0-9a-z]{4}$/);
});
