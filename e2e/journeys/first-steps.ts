import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

it('leads from the starter cards to connecting a model', async () => {
  await person.button('Connect a model for real work').click();
  const dialog = person.page.getByRole('dialog', { name: 'Add a model' });
  expect(await dialog.getByRole('combobox', { name: 'Provider' }).innerText()).toBe(
    'Choose a provider',
  );
  await person.button('Cancel').click();
});

it('shows files in the folder picker, and warns before the whole home folder is chosen', async () => {
  const { page, device } = person;
  mkdirSync(path.join(device.home, 'Bills'));
  writeFileSync(path.join(device.home, 'Bills/march.csv'), 'sum\n1\n');
  await person.button('New task').click();
  await person.button('List the files in a folder').click();
  const picker = page.getByRole('dialog', { name: 'Choose a folder' });
  await picker.getByRole('button', { name: 'Home' }).click();
  await picker.getByRole('option', { name: 'Bills' }).waitFor();
  await person.button('Choose').click();
  await page.getByRole('alertdialog', { name: 'Use your entire home folder?' }).waitFor();
  await page.keyboard.press('Enter');

  await picker.getByRole('option', { name: 'Bills' }).dblclick();
  expect(await picker.getByRole('option', { name: 'march.csv' }).isDisabled()).toBe(true);
  await person.button('Choose').click();
  await person.button(/Bills/).waitFor();
  await person.button('Send').click();
  await person.sees('march.csv');
  const sidebar = page.getByRole('navigation', { name: 'Sidebar' });
  await sidebar.getByText('Which files are in this folder?').waitFor();
});

it('offers only editing commands in the context menu of the message box', async () => {
  const { page, composer } = person;
  const choose = async (name: string): Promise<void> => {
    await composer.click({ button: 'right', position: { x: 12, y: 10 } });
    const items = page.getByRole('menuitem');
    await items.first().waitFor();
    expect(await items.count()).toBe(4);
    await page.getByRole('menuitem', { name }).click();
  };
  await person.button('New task').click();
  await composer.fill('Plums');
  await composer.selectText();
  await choose('Cut');
  await expect.poll(() => composer.inputValue()).toBe('');
  await choose('Paste');
  await expect.poll(() => composer.inputValue()).toBe('Plums');
});

it('names the model that answers after its configuration is removed', async () => {
  const file = path.join(person.device.home, '.zevudazevud/.env');
  writeFileSync(file, 'NUVIKWORK_MODEL_URL=http://127.0.0.1:9\nNUVIKWORK_MODEL_NAME=plum-7\n');
  await person.page.evaluate(() => window.dispatchEvent(new Event('focus')));
  await person.button(/plum-7/).waitFor();
  await person.button('Research a topic').waitFor();

  rmSync(file);
  await person.say('What can you do?');
  await person.sees('I am the practice model');
  await person.button(/Practice model/).waitFor();
  expect(await person.button(/plum-7/).count()).toBe(0);
});
