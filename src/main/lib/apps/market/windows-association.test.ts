import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { ensureWindowsNkappRegistration } from './windows-association.ts';

const answer = { status: 'registered', reason: 'created' };
const invalid = { status: 'failed', reason: 'invalid-response' };
const failed = { status: 'failed', reason: 'helper-failed' };
const skipped = { status: 'skipped', reason: 'unsupported-install' };

test.each([
  ['with a byte-order mark', { stdout: `\uFEFF${JSON.stringify(answer)}` }, answer],
  ['of another form', { stdout: '{"status":1}' }, invalid],
  ['that is no JSON', { stdout: 'Access denied' }, failed],
  ['of a program that failed', { stdout: JSON.stringify(answer), exitCode: 1 }, failed],
])('an answer %s', async (_name, result, expected) => {
  const appPath = temporaryDirectory();
  const installation = {
    isPackaged: true,
    platform: 'win32',
    executable: path.join(appPath, 'app.exe'),
    appPath,
  };
  const calls: string[][] = [];
  const register = (change = {}) =>
    ensureWindowsNkappRegistration({
      name: 'NuvikWork',
      appId: 'com.example.product',
      installation: { ...installation, ...change },
      async run(file, args) {
        calls.push([path.basename(file), ...args]);
        return { exitCode: 0, stderr: '', timedOut: false, truncated: false, ...result };
      },
    });
  expect(await register({ platform: 'linux' })).toEqual(skipped);
  expect(await register({ isPackaged: false })).toEqual(skipped);
  expect(await register()).toEqual({ status: 'failed', reason: 'helper-missing' });
  expect(calls).toEqual([]);
  mkdirSync(path.join(appPath, 'resources/bin'), { recursive: true });
  writeFileSync(path.join(appPath, 'resources/bin/open-with-helper.exe'), '');
  expect(await register()).toEqual(expected);
  const programId = 'com.example.product.Nkapp';
  expect(calls).toEqual([
    ['open-with-helper.exe', '--ensure-nkapp-registration', 'NuvikWork', programId, appPath],
  ]);
});
