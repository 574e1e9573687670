import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, vi } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { findBrowser } from '../browser/find.ts';
import { createShell } from '../shell.ts';
import { openOutside, showInFolder } from './outside.ts';
import { nativeSystem } from './systems.ts';

it.each([
  // Only X11 and Wayland announce a display in the environment.
  { platform: 'darwin', mode: 'window' },
  { platform: 'win32', mode: 'window' },
  { platform: 'linux', mode: 'any-browser' },
] as const)('without DISPLAY, $platform has the mode "$mode"', ({ platform, mode }) => {
  const directory = temporaryDirectory();
  const options = { id: 'test', dataDirectory: directory, pagesDirectory: directory, log };
  const environment = { CHROMIUM: process.execPath };
  const shell = createShell({ ...options, language: () => 'en' }, environment, platform);
  expect(shell.app.mode).toBe(mode);
});

it.each([
  ['win32', 'ProgramFiles(x86)', 'Microsoft/Edge/Application/msedge.exe'],
  ['win32', 'ProgramFiles', 'Google/Chrome/Application/chrome.exe'],
  ['win32', 'LOCALAPPDATA', 'Google/Chrome/Application/chrome.exe'],
  ['darwin', 'HOME', 'Applications/Google Chrome.app/Contents/MacOS/Google Chrome'],
  ['darwin', 'HOME', 'Applications/Microsoft Edge.app/Contents/MacOS/Microsoft Edge'],
  ['linux', 'PATH', 'microsoft-edge'],
])('finds the browser that %s has below %s', (platform, variable, program) => {
  const folder = temporaryDirectory();
  const file = path.join(folder, program);
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, '', { mode: 0o755 });
  expect(findBrowser({ [variable]: folder }, nativeSystem(platform))).toBe(file);
});

const windowsCalls = [
  'rundll32.exe url.dll,FileProtocolHandler /Users/ann/Offer.docx',
  'explorer.exe /select, /Users/ann/Offer.docx',
];

it.each([
  {
    platform: 'darwin',
    calls: ['open /Users/ann/Offer.docx', 'open -R /Users/ann/Offer.docx'],
  },
  // The Explorer ends with either code when all is well.
  { platform: 'win32', explorerCode: 1, calls: windowsCalls },
  { platform: 'win32', explorerCode: 0, calls: windowsCalls },
])('opens and shows files with the programs of $platform', async (system) => {
  const folder = temporaryDirectory();
  const record = path.join(folder, 'calls');
  for (const program of ['open', 'rundll32.exe', 'explorer.exe', 'xdg-open', 'gdbus']) {
    const exitCode = program === 'explorer.exe' ? system.explorerCode : 0;
    const script = `#!/bin/sh\necho ${program} "$@" >> '${record}'\nexit ${exitCode}\n`;
    writeFileSync(path.join(folder, program), script, { mode: 0o755 });
  }
  vi.stubEnv('PATH', folder);
  await openOutside('/Users/ann/Offer.docx', nativeSystem(system.platform));
  await showInFolder('/Users/ann/Offer.docx', nativeSystem(system.platform));
  vi.unstubAllEnvs();
  expect(readFileSync(record, 'utf8').trim().split('\n')).toEqual(system.calls);
});
