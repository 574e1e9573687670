import { userInfo } from 'node:os';
import { expect, it } from 'vitest';
import { readSystemUserName } from './system-user.ts';

it.each<[NodeJS.Platform, Record<string, string>, string]>([
  ['linux', { getent: 'ann:x:1000:1000:Ann Lee,Room 4,,:/home/ann:/bin/sh\n' }, 'Ann Lee'],
  ['linux', { getent: 'ann:x:1000:1000:,,,:/home/ann:/bin/sh\n' }, 'ann'],
  ['linux', {}, 'ann'],
  ['darwin', { id: 'Ann Lee\n' }, 'Ann Lee'],
  ['win32', { 'powershell.exe': '李安\r\n' }, '李安'],
])('on %s with the output %j, the name is %s', async (platform, outputs, name) => {
  const run = async (program: string) => outputs[program] ?? Promise.reject(new Error('ENOENT'));
  expect(await readSystemUserName({ platform, loginName: 'ann', run })).toBe(name);
});

it('finds the login name without asking the environment', async () => {
  expect(await readSystemUserName({ run: async () => '' })).toBe(userInfo().username);
});
