import { spawn } from 'node:child_process';
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { addressMapFile } from '#services/local-backend/backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { eventually } from '#test/eventually.ts';
import { expectAccessible } from './accessibility.ts';
import { Device } from './device.ts';
import { Person } from './person.ts';

/** Allows the user's other computers to work with this one. */
async function shareTasks(person: Person): Promise<void> {
  await person.openSettings('Phone');
  await person.page.getByRole('switch', { name: 'Remote access' }).click();
  await person.button('New task').first().click();
}

async function rename(person: Person, task: RegExp, name: string): Promise<void> {
  await person.page.getByRole('button', { name: task }).first().focus();
  await person.page.keyboard.press('F2');
  await person.page.keyboard.press('Control+a');
  await person.page.keyboard.type(name);
  await person.page.keyboard.press('Enter');
}

test('the tasks of one computer stand in the sidebar of the other, and go on there', async () => {
  const desk = new Person();
  const laptop = new Person();
  onTestFinished(() => laptop.device.dispose());
  onTestFinished(() => desk.device.dispose());
  await desk.device.startServices();
  await desk.device.startApplication();
  await desk.device.signIn();
  await shareTasks(desk);
  await desk.device.control('answers', [{ text: 'With a cake.' }, { text: 'Then with tea.' }]);
  await desk.startTask('Plan the party');
  await desk.sees('With a cake.');

  laptop.device.variables = { [addressMapVariable]: addressMapFile(desk.device.servicesFolder) };
  await laptop.device.startApplication();
  const signInPage = await laptop.device.rpc.auth.startLogin.mutate();
  await Promise.all([
    laptop.device.rpc.auth.waitForLogin.mutate(),
    desk.device.chooseIdentity(signInPage),
  ]);
  await shareTasks(laptop);
  const row = (name: RegExp) => laptop.page.getByRole('button', { name }).first();
  await row(/^Plan the party\s*On /).click();
  await laptop.sees('With a cake.');
  await expectAccessible(laptop.page, 'task-of-another-computer');
  await laptop.say('And without a cake?');
  await laptop.sees('Then with tea.');
  await desk.sees('Then with tea.');

  await rename(desk, /^Plan the party/, 'Summer party');
  await row(/^Summer party\s*On /).waitFor();
  await rename(laptop, /^Summer party/, 'Garden party');
  await desk.page
    .getByRole('button', { name: /^Garden party/ })
    .first()
    .waitFor();

  await desk.device.control('answers', [{ text: 'It is in the kitchen.' }]);
  await desk.startTask('Buy tea');
  await desk.sees('It is in the kitchen.');
  const listTasks = async ({ page }: Person) => {
    const rows = await page
      .getByRole('button', { name: /^(Buy tea|Garden party)/ })
      .allInnerTexts();
    return rows.map((text) => text.slice(0, 3));
  };
  const seeOrder = async (order: string[]): Promise<void> => {
    for (const person of [desk, laptop]) await eventually(() => listTasks(person)).toEqual(order);
  };
  const moveUp = async ({ page }: Person, name: RegExp): Promise<void> => {
    await page.getByRole('button', { name }).first().focus();
    await page.keyboard.press('Alt+ArrowUp');
  };
  await seeOrder(['Buy', 'Gar']);
  const manual = desk.page.getByRole('menuitemcheckbox', { name: 'Manual' });
  await desk.button('More options for Tasks').click();
  await manual.click();
  await eventually(async () => {
    await desk.button('More options for Tasks').click();
    const isChecked = await manual.isChecked();
    await desk.page.keyboard.press('Escape');
    return isChecked;
  }).toBe(true);
  await moveUp(desk, /^Garden party/);
  await seeOrder(['Gar', 'Buy']);
  await moveUp(laptop, /^Buy tea/);
  await seeOrder(['Buy', 'Gar']);

  await laptop.button('New task').first().click();
  await laptop.choose('Where the task runs', /models of that computer/);
  await desk.device.control('answers', [{ text: 'The desk has counted them.' }]);
  await laptop.say('Count the cups');
  await laptop.sees('The desk has counted them.');
  await desk.page
    .getByRole('button', { name: /^Count the cups/ })
    .first()
    .click();
  await desk.sees('The desk has counted them.');

  await desk.device.quit();
  await row(/^Garden party\s*\S.* is off/).waitFor();
  await rename(laptop, /^Garden party/, 'No party');
  await laptop.sees(/another computer that is off/);
  await eventually(() => row(/^Garden party/).isVisible()).toBe(true);
  expect(await row(/^No party/).isVisible()).toBe(false);

  await row(/^Buy tea/).click();
  await laptop.sees(/is off. Turn it on to read this task/);
  await desk.device.startApplication();
  await laptop.sees('It is in the kitchen.');
});

test('a second computer signs in to the services of the first, which it reaches by ssh', async () => {
  const desk = new Device();
  const laptop = new Device();
  onTestFinished(() => laptop.dispose());
  onTestFinished(() => desk.dispose());
  await desk.startServices();
  symlinkSync(desk.servicesFolder, path.join(desk.home, 'nuvikwork-local-services'));
  // It runs the command as the desk would. The ports lead there already, because this is one machine.
  const programs = path.join(laptop.home, 'bin');
  mkdirSync(programs);
  const script = `#!/bin/sh\nfor last; do :; done\nXDG_DATA_HOME='${desk.home}' exec sh -c "$last"\n`;
  writeFileSync(path.join(programs, 'ssh'), script, { mode: 0o755 });
  const env = {
    PATH: `${programs}:${process.env.PATH}`,
    CHROMIUM: process.env.CHROMIUM,
    HOME: laptop.home,
    TMPDIR: laptop.temporary,
    SHELL_MODE: 'headless',
    SHELL_TEST: '1',
  };
  const options = ['scripts/run.mjs', '--share-with=anna@desk'];
  const command = spawn(process.execPath, options, { env, stdio: 'ignore' });
  await laptop.connect();
  const signInPage = await laptop.rpc.auth.startLogin.mutate();
  await Promise.all([laptop.rpc.auth.waitForLogin.mutate(), desk.chooseIdentity(signInPage)]);
  const programsOf = (device: Device) => device.processes().map((running) => running.command);
  expect(programsOf(laptop).join()).not.toContain('dist/local-backend');
  command.kill('SIGKILL');
  await eventually(() => programsOf(laptop)).toEqual([]);
});
