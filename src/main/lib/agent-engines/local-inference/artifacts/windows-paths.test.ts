import { expect, test } from 'vitest';
import { resolveInstallRoot } from './artifact-paths.ts';
import { checkedPath, normalizeLocalWindowsDirectory } from './windows-paths.ts';

test('accepts only relative paths that name the same file everywhere', () => {
  expect(checkedPath('Runtime/bin/Llama.dll')).toBe('runtime/bin/llama.dll');
  const refused = [
    '',
    'runtime//a',
    'a/../b',
    '/a',
    'nul.txt',
    'COM¹',
    'a.',
    'a ',
    String.raw`a\b`,
    'a:b',
  ];
  for (const name of refused) {
    expect(() => checkedPath(name)).toThrow(`Artifact path must be a safe relative path: ${name}`);
  }
});

test('accepts only folders on a drive of this computer', () => {
  const normalize = (directory: string) => normalizeLocalWindowsDirectory(directory, 'Folder');
  expect(normalize('C:/Models/')).toBe('C:\\Models\\');
  const refused = [
    String.raw`\\server\share\models`,
    String.raw`\\?\C:\Models`,
    String.raw`C:\Models\aux.gguf\x`,
    String.raw`C:\Models.\x`,
    String.raw`C:\a|b`,
    'C:Models',
    'Models',
  ];
  for (const name of refused) {
    expect(() => normalize(name)).toThrow(
      'Folder must be an absolute path on a local Windows drive',
    );
  }
  expect(resolveInstallRoot('c:/Models/', 'win32')).toBe(String.raw`c:\Models`);
  for (const name of ['C:\\', 'Models']) {
    expect(() => resolveInstallRoot(name, 'win32')).toThrow('Install directory must be');
  }
});
