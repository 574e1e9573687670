import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { readSystemUserName } from '#services/local-backend/sign-in/system-user.ts';
import { difficultHomeName, meetPerson } from './meet-person.ts';

// A user who has never seen the application.

const person = meetPerson({
  isSignedIn: false,
  hasTestAccounts: false,
  homeName: difficultHomeName,
});

it('signs in under the name that the system knows, and no window is left behind', async () => {
  const name = await readSystemUserName();
  const signInPage = await person.openSignInPage();
  const choices = signInPage.getByRole('button');
  expect(await choices.allInnerTexts()).toEqual([`Continue as ${name}`, 'Cancel']);
  expect(await signInPage.evaluate(() => window.outerWidth)).toBeLessThan(600);
  await choices.first().click();
  await person.button(`Account: ${name}`).waitFor();
  await expect.poll(() => person.page.context().pages().length).toBe(1);
});

it('changes their name', async () => {
  await person.page.getByRole('button', { name: /^Account/ }).click();
  await person.page.getByRole('menuitem', { name: 'Change name' }).click();
  await person.page.getByRole('textbox', { name: 'Your name' }).fill('Mira');
  await person.button('Save').click();
  await person.sees(', Mira?');
  expect(await person.button('Account: Mira').count()).toBe(1);
});

it('gets a Word document from the practice model', async () => {
  await person.button('Create a sample report').click();
  await person.composer.press('Enter');
  await person.approveUntil('The report is ready');
  await person.button('Show sample-report.docx').waitFor();
  const results = path.join(person.device.home, 'Documents/NuvikWork');
  const files = readdirSync(results, { recursive: true, encoding: 'utf8' });
  expect(files.map((file) => path.basename(file))).toContain('sample-report.docx');
  await person.button('New task').first().click();
});

it('gets work done in a folder of their own', async () => {
  const folder = path.join(person.device.home, 'Documents/Harvest');
  mkdirSync(folder, { recursive: true });
  writeFileSync(path.join(folder, 'apples.csv'), 'tree,kilos\n1,40\n');

  await person.button('New project').click();
  await person.button('Choose a folder').click();
  await person.page.getByRole('option', { name: 'Harvest' }).click();
  await person.button('Choose').click();
  await person.button('Add a folder').waitFor();
  await person.button('Create').click();
  await person.button(/^Task folder.*Harvest/).waitFor();
  await person.say('Write a report about this folder');
  await person.button('Approve').click();

  await person.button('Show practice-report.md').click();
  await person.page.getByRole('tabpanel').getByText('apples.csv').waitFor();
  await person.button('Hide the panel').click();
  expect(readFileSync(path.join(folder, 'practice-report.md'), 'utf8')).toContain('apples.csv');
});

it('comes back to it the next day', async () => {
  const { device } = person;
  await person.composer.fill('Which files');
  expect(await device.quit()).toBe(0);
  await device.startApplication();
  await person.button('Write a report about this folder').click();
  await person.button('Show practice-report.md').waitFor();
  // The draft from before the restart is still there.
  expect(await person.composer.inputValue()).toBe('Which files');
  await person.page.keyboard.type(' are in this folder?\n');
  await person.sees('This folder holds 2 files');
});

it('finds a task by a word in it', async () => {
  await person.startTask('My plums are ripe. What now?');
  await person.sees('I am the practice model');
  await person.button('New task').click();
  await person.button('Search').click();
  await person.page.getByRole('combobox').fill('plum');
  await person.page.getByRole('option', { name: /plums/ }).first().click();
  await person.sees('I am the practice model');
  expect(await person.reads()).toContain('My plums are ripe');
});

it('finds a word in the open task', async () => {
  await person.page.keyboard.press('Control+f');
  const field = person.page.getByRole('textbox', { name: 'Find in this task' });
  await field.fill('plums');
  await person.sees(/^\d of \d$/);
  await field.fill('pears');
  await person.sees('Not found');
  await field.press('Escape');
  await expect.poll(() => field.count()).toBe(0);
});

it('finds actions by everyday words', async () => {
  await person.button('Search').click();
  const search = person.page.getByRole('combobox');
  for (const [words, name] of [
    ['export', 'Export as Markdown'],
    ['log out', 'Account: Sign out log'],
    ['deleted', 'Trash deleted'],
  ] as const) {
    await search.fill(words);
    await expect.poll(() => person.page.getByRole('option', { name }).count()).toBe(1);
  }
});
