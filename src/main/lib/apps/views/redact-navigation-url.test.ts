import { expect, test } from 'vitest';
import { redactNavigationUrl } from './redact-navigation-url.ts';

test.each([
  ['no address', null],
  ['file:///home/ann/a.txt', 'file:///[redacted]'],
  ['data:text/plain,secret', 'data:[redacted]'],
  ['blob:https://example.com/1', 'blob:[redacted]'],
  ['https://ann:secret@example.com/?token=1', 'https://example.com/'],
  ['https://example.com/a/b?token=1', 'https://example.com/[redacted]'],
  ['http://localhost:8080/editor/abc/', 'http://localhost:8080/editor/[redacted]'],
  ['http://example.com/editor/abc', 'http://example.com/[redacted]'],
  [
    'nkapp://com.nuvikwork.nkoffice/editor/index.html',
    'nkapp://com.nuvikwork.nkoffice/editor/index.html',
  ],
  ['nkapp://com.example.other/editor/index.html', 'other:[redacted]'],
  ['about:blank', 'about:blank'],
  ['javascript:alert(1)', 'other:[redacted]'],
])('of "%s" the log shows "%s"', (url, expected) => {
  expect(redactNavigationUrl(url)).toBe(expected);
});
