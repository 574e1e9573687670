import { expect, it } from 'vitest';
import { getLocalFilePathFromUrl } from '#shared/messages/local-paths.ts';
import { localFileAddress } from './local-file.ts';

it.each([
  ['/desk/a b#1.png', '/desk/a b#1.png'],
  ['/desk/a \ud83d', '/desk/a \ufffd'],
  [String.raw`C:\desk\a.png`, 'C:/desk/a.png'],
  [String.raw`\\office\desk\a.png`, '//office/desk/a.png'],
])('makes an address of %s from which the main process reads the path', (path, read) => {
  expect(getLocalFilePathFromUrl(localFileAddress(path, 'sub'), path !== read)).toBe(read);
});
