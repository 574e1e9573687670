import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { registerLinkScheme } from './register-scheme.ts';

async function register(platform: NodeJS.Platform, times = 1) {
  const applicationsFolder = path.join(temporaryDirectory(), 'applications');
  const calls: string[][] = [];
  const runProgram: RunProgram = async (program, args) => {
    calls.push([program, ...args]);
    return { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
  };
  const command = ['/usr/bin/node', '/home/ann/100% $own "app"/run.mjs'];
  const names = { scheme: 'nuvikwork', icon: '/icon.png' };
  for (let index = 0; index < times; index += 1) {
    const deps = { platform, applicationsFolder, command, runProgram, log, ...names };
    await registerLinkScheme(deps);
  }
  return { calls, entry: path.join(applicationsFolder, 'nuvikwork.desktop') };
}

it('is listed among the applications on Linux and registers its links once, with every character quoted', async () => {
  const { calls, entry } = await register('linux', 2);
  expect(calls).toEqual([
    ['xdg-mime', 'default', 'nuvikwork.desktop', 'x-scheme-handler/nuvikwork'],
  ]);
  const lines = readFileSync(entry, 'utf8').split('\n');
  expect(lines).toContain(
    String.raw`Exec="/usr/bin/node" "/home/ann/100%% \\$own \\"app\\"/run.mjs" %u`,
  );
  expect(lines).toEqual(expect.arrayContaining(['Name=NuvikWork', 'Name[zh]=努维办公']));
  expect(lines).not.toContain('NoDisplay=true');
});

it('registers links and packages in the registry on Windows', async () => {
  const { calls } = await register('win32');
  expect(calls.map((call) => call[2])).toEqual([
    String.raw`HKCU\Software\Classes\nuvikwork`,
    String.raw`HKCU\Software\Classes\nuvikwork`,
    String.raw`HKCU\Software\Classes\nuvikwork\shell\open\command`,
    String.raw`HKCU\Software\Classes\nuvikwork.Nkapp\shell\open\command`,
    String.raw`HKCU\Software\Classes\.nkapp`,
  ]);
});
