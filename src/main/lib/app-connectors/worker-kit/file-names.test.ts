import { expect, test } from 'vitest';
import { sanitizeFileName } from './file-names.ts';

test.each([
  ['预算 2026.csv', '预算 2026.csv'],
  ['a/b: c?.pdf ', 'a_b_ c_.pdf'],
  // Git and other programs obey such files wherever they find them.
  ['.git', '_git'],
  [' ..envrc', '_envrc'],
  ['...', 'download'],
])('an attachment called %j is saved as %j', (name, saved) => {
  expect(sanitizeFileName(name)).toBe(saved);
});
