/* oxlint-disable vitest/expect-expect -- `expectScreen` holds the assertions */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { openSpaces } from '../open-spaces.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// Visits the screens of spaces, which only a member of an organisation has.

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

/** Opens a part of the space beside its conversation. The sidebar has a button "Files", too. */
const openPart = (name: string): Promise<void> =>
  person.page.getByRole('main').getByRole('button', { name, exact: true }).first().click();

async function chooseFromMenu(button: string, item: string): Promise<void> {
  await person.button(button).click();
  await person.page.getByRole('menuitem', { name: item }).click();
}

describe('every screen of a space is accessible', () => {
  beforeAll(async () => {
    await person.page.setViewportSize(wide);
    await device.signIn('local-harbour');
  });

  it('the list and a new space', async () => {
    await openSpaces(person);
    await person.sees('No spaces yet');
    await expectScreen('spaces-empty');
    await person.button('New space').click();
    await person.page.getByRole('textbox', { name: 'Name' }).fill('Harbour festival');
    await person.page.getByRole('textbox', { name: 'Description' }).fill('What happens when');
    await person.page.getByRole('checkbox', { name: 'Robin' }).check();
    await expectScreen('new-space');
    await person.button('Create').click();
    await person.composer.waitFor();
    await expectScreen('space');
    await person.button('Spaces').last().click();
    await person.button(/^Harbour festival/).waitFor();
    await expectScreen('spaces');
    await person.button(/^Harbour festival/).click();
  });

  it('the files', async () => {
    await openPart('Files');
    await person.sees('No files yet');
    await expectScreen('space-files-empty');
    await chooseFromMenu('Add', 'New folder');
    await person.page.getByRole('textbox', { name: 'Name' }).fill('Plans');
    await expectScreen('space-new-folder');
    await person.button('Create').click();
    await chooseFromMenu('Add', 'Add a link');
    await person.page.getByRole('textbox', { name: 'Web address' }).fill('harbour.example');
    await expectScreen('space-new-link');
    await person.page.getByRole('dialog').getByRole('button', { name: 'Add' }).click();
    const file = path.join(device.home, 'tides.txt');
    writeFileSync(file, 'High at noon');
    await person.page.getByRole('tabpanel').locator('input[type=file]').setInputFiles(file);
    await person.button('tides.txt').waitFor();
    await expectScreen('space-files');
    await chooseFromMenu('Actions for tides.txt', 'Move to…');
    await person.page.getByRole('dialog').getByRole('button', { name: 'Plans' }).waitFor();
    await expectScreen('space-move');
    await person.page.keyboard.press('Escape');
    await chooseFromMenu('Add', 'Add files from my tasks');
    await expectScreen('space-files-of-tasks');
    await person.page.keyboard.press('Escape');
    await person.button('tides.txt').click();
    await person.sees('High at noon');
    await expectScreen('space-file');
  });

  it('the members and the assistant', async () => {
    await openPart('Members');
    await person.button('Remove Robin').waitFor();
    await expectScreen('space-members');
    await person.button('Add members').click();
    await person.sees('Nobody to add');
    await expectScreen('space-add-members');
    await person.page.keyboard.press('Escape');
    await openPart('Assistant');
    await person.button('Edit').waitFor();
    await expectScreen('space-assistant');
    await person.button('Edit').click();
    await expectScreen('space-edit-assistant');
    await person.page.keyboard.press('Escape');
    await chooseFromMenu('Space options', 'Delete space');
    await person.page.getByRole('alertdialog').waitFor();
    await expectScreen('space-delete');
  });
});
