import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { addressMapFile } from '#services/local-backend/backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { expectAccessible } from './accessibility.ts';
import { openSpaces } from './open-spaces.ts';
import { Person } from './person.ts';

/** Starts two applications on one back end, for two members of one organisation. */
async function meetColleagues(): Promise<{ alex: Person; robin: Person }> {
  const alex = new Person();
  const robin = new Person();
  onTestFinished(() => robin.device.dispose());
  onTestFinished(() => alex.device.dispose());
  await alex.device.startServices();
  await alex.device.startApplication();
  await alex.device.signIn('local-harbour');
  robin.device.variables = { [addressMapVariable]: addressMapFile(alex.device.servicesFolder) };
  await robin.device.startApplication();
  const signInPage = await robin.device.rpc.auth.startLogin.mutate();
  await Promise.all([
    robin.device.rpc.auth.waitForLogin.mutate(),
    alex.device.chooseIdentity(signInPage, 'robin-harbour'),
  ]);
  return { alex, robin };
}

/** Opens a part of the space beside its conversation. */
const openPart = ({ page }: Person, name: string): Promise<void> =>
  page.getByRole('main').getByRole('button', { name, exact: true }).first().click();

const question = {
  question: 'Tea or coffee?',
  header: 'Drink',
  multiSelect: false,
  options: [
    { label: 'Tea', description: 'Hot' },
    { label: 'Coffee', description: 'Hotter' },
  ],
};

test('two people work in one space until one of them is removed', async () => {
  const { alex, robin } = await meetColleagues();
  const answer = (answers: object[]) => alex.device.control('answers', answers);

  await openSpaces(alex);
  await alex.button('New space').click();
  await alex.page.getByRole('textbox', { name: 'Name' }).fill('Summer party');
  await alex.page.getByRole('checkbox', { name: 'Robin' }).check();
  await alex.button('Create').click();
  await alex.composer.waitFor();
  await openSpaces(robin);
  await robin.button(/^Summer party/).click();
  await robin.composer.waitFor();

  await answer([{ text: 'In the garden.' }]);
  await alex.say('Where shall we have it?');
  for (const person of [alex, robin]) {
    await person.sees('Where shall we have it?');
    await person.sees('In the garden.');
  }

  await answer([
    { toolCalls: [{ name: 'AskUserQuestion', input: { questions: [question] } }] },
    { text: 'I have bought it.' },
  ]);
  await robin.say('Buy something to drink');
  await alex.page.getByRole('radio', { name: /^Tea/ }).waitFor();
  await robin.page.getByRole('radio', { name: /^Tea/ }).check();
  await robin.page.keyboard.press('Enter');
  for (const person of [alex, robin]) {
    await person.sees('I have bought it.');
    await person.page.getByRole('radio').first().waitFor({ state: 'detached' });
  }

  const guests = path.join(alex.device.home, 'guests.txt');
  writeFileSync(guests, 'Robin');
  // The message box has one, too.
  const chooser = alex.page.getByRole('tabpanel').locator('input[type=file]');
  await openPart(robin, 'Files');
  await openPart(alex, 'Files');
  for (const name of [/^guests\.txt$/, /^guests-[\da-z]{4}\.txt$/]) {
    await chooser.setInputFiles(guests);
    await robin.button(name).waitFor();
  }
  // What goes into an open folder follows it when somebody else renames it.
  await alex.button('Add').click();
  await alex.page.getByRole('menuitem', { name: 'New folder' }).click();
  await alex.page.getByRole('textbox', { name: 'Name' }).fill('Plans');
  await alex.page.keyboard.press('Enter');
  await alex.button('Plans').click();
  await robin.button('Actions for Plans').click();
  await robin.page.getByRole('menuitem', { name: 'Rename' }).click();
  await robin.page.getByRole('textbox', { name: 'Name' }).fill('Plans 2027');
  await robin.page.keyboard.press('Enter');
  await robin.button('Plans 2027').click();
  await chooser.setInputFiles(guests);
  await robin.button('guests.txt').click();
  await robin.page.getByRole('tabpanel').getByText('Robin').first().waitFor();
  await expectAccessible(robin.page, 'space');

  await openPart(alex, 'Members');
  await alex.button('Remove Robin').click();
  await alex.button('Remove').click();
  await robin.sees('You no longer have access to this space');
  expect(await robin.page.locator('body').innerText()).not.toMatch(/Summer party|guests|garden/);
  await robin.button('All spaces').click();
  await robin.sees('No spaces yet');
});
