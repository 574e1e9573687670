import { expect, it } from 'vitest';
import { findUserFolder } from './user-folder.ts';

const registry = `
HKEY_CURRENT_USER\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders
    Desktop    REG_EXPAND_SZ    %USERPROFILE%\\OneDrive - Müller GmbH\\Desktop
    My Pictures    REG_EXPAND_SZ    %USERPROFILE%\\Pictures
    Personal    REG_SZ    D:\\Documents of Ann
`.replaceAll('\n', '\r\n');

it.each([
  ['DESKTOP', String.raw`C:\Users\Ann\OneDrive - Müller GmbH\Desktop`],
  ['DOCUMENTS', String.raw`D:\Documents of Ann`],
  ['DOWNLOAD', '/home/Downloads'],
] as const)('finds the folder %s where Windows or OneDrive has moved it', (kind, expected) => {
  const env = { USERPROFILE: String.raw`C:\Users\Ann` };
  const system = { ...process, env, platform: 'win32' } as const;
  expect(findUserFolder(kind, system, '/home', () => registry)).toBe(expected);
  expect(findUserFolder(kind, system, '/home', () => '')).toMatch(/^\/home\/D/);
});
