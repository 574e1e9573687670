import { expect, test } from 'vitest';
import { getLocalFilePathFromUrl } from './local-paths.ts';
import { extractSearchableTextFromParts } from './searchable-text.ts';

test('a search finds what was said and what the tools worked on', () => {
  const call = { toolCallId: 't', toolName: 'Bash', state: 'output-available' as const };
  expect(
    extractSearchableTextFromParts([
      { type: 'text', text: 'Said' },
      { type: 'link', text: 'Label', href: 'https://a.b' },
      { ...call, type: 'tool-Bash', input: { command: 'ls', timeout: 5 }, output: { stdout: 'x' } },
      { ...call, type: 'tool-TodoWrite', input: { todos: [{ content: 'Tidy up' }] } },
      { type: 'data-file', data: { filename: 'no.txt' } },
    ]),
  ).toBe('Said\nLabel\nhttps://a.b\nls\nx\nTidy up');
});

test('a page address leads back to its file', () => {
  expect(getLocalFilePathFromUrl('local-file:///tmp/a%20b.txt')).toBe('/tmp/a b.txt');
  expect(getLocalFilePathFromUrl('local-file:///C:/dir/a.txt', true)).toBe('C:/dir/a.txt');
  expect(getLocalFilePathFromUrl('local-file://host/share/a.txt', true)).toBe(
    '\\\\host\\share\\a.txt',
  );
  expect(() => getLocalFilePathFromUrl('local-file://host/a.txt')).toThrow('host is not supported');
  expect(() => getLocalFilePathFromUrl('file:///etc/passwd')).toThrow('Unsupported');
});
