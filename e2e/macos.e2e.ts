import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { thriftyBrowserOptions } from '#test/thrifty-browser.ts';
import linuxPrograms from '../scripts/linux-programs.json' with { type: 'json' };
import { createBrowserProgram } from './browser-program.ts';
import { exitCode } from './device.ts';
import { difficultHomeName, meetPerson } from './meet-person.ts';

// The built application takes its system for macOS, and finds no program that only Linux has. What a real Mac adds, such
// as system dialogs and the ⌘ keys in the menu, is not checked.

// macOS stores an accent as a character of its own.
const person = meetPerson({ homeName: difficultHomeName.normalize('NFD') });
const { device } = person;
const programs = path.join(device.temporary, 'bin');
const calls = path.join(device.temporary, 'calls');
const ownPrograms = ['open', 'osascript', 'caffeinate'];

mkdirSync(programs);
writeFileSync(calls, '');
for (const name of readdirSync('/usr/bin')) {
  if ([...linuxPrograms.programs, ...ownPrograms].includes(name)) continue;
  symlinkSync(path.join('/usr/bin', name), path.join(programs, name));
}
for (const name of ownPrograms) {
  const script = `#!/bin/sh\necho ${name} "$@" >> '${calls}'\n`;
  writeFileSync(path.join(programs, name), script, { mode: 0o755 });
}

device.dataFolder = 'Library/Application Support';
device.variables = {
  NODE_OPTIONS: `--require=${path.resolve('e2e/pretend-macos.cjs')}`,
  PATH: programs,
  // A window of its own, although nothing announces a display.
  SHELL_MODE: undefined,
  CHROMIUM: createBrowserProgram(path.join(device.temporary, 'browser'), [
    '--headless=new',
    ...thriftyBrowserOptions,
  ]),
};

it('makes a report, and opens a folder in the Finder', async () => {
  const folder = path.join(device.home, 'Documents', 'Übersicht'.normalize('NFD'));
  mkdirSync(folder, { recursive: true });
  mkdirSync(path.join(device.home, 'Desktop'));
  writeFileSync(path.join(folder, 'apples.csv'), 'tree,kilos\n1,40\n');
  await person.button('New project').click();
  await person.button('Choose a folder').click();
  const choice = person.page.getByRole('option', { name: path.basename(folder) });
  await choice.waitFor();
  await person.button('Desktop').click();
  await person.page.getByText('may be called “Terminal”').waitFor();
  await choice.click();
  await person.button('Choose').click();
  await person.button('Add a folder').waitFor();
  await person.button('Create').click();
  await person.button(/^Task folder/).waitFor();
  await person.say('Write a report about this folder');
  await person.button('Approve').click();
  await person.button('Show practice-report.md').waitFor();
  expect(readFileSync(path.join(folder, 'practice-report.md'), 'utf8')).toContain('apples.csv');

  await device.rpc.app.openFolder.mutate({ folder: 'data' });
  expect(readFileSync(calls, 'utf8')).toContain(`open ${device.userData}\n`);
  // Otherwise macOS asks whether the browser may use the keychain.
  const commands = device.processes().map(({ command }) => command);
  expect(commands.join('\n')).toContain('--use-mock-keychain');
});

it('quits in order with its last window', async () => {
  await device.page.close({ runBeforeUnload: true });
  expect(await exitCode(device.application)).toBe(0);
});
