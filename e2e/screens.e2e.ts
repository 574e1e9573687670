/* oxlint-disable vitest/expect-expect -- `expectScreen` and `expectMenu` hold the assertions */
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, describe, it } from 'vitest';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf, wide } from './screen-check.ts';

// Visits every screen and dialog in both themes. With SCREENSHOTS=<folder>, it also saves a picture of each.

const person = meetPerson({ isSignedIn: false, hasTestAccounts: false });
const { device } = person;
const expectScreen = expectScreenOf(person);

async function expectMenu(name: string, button: string | RegExp): Promise<void> {
  await person.button(button).click();
  await person.page.getByRole('menu').waitFor();
  await expectScreen(name, { isPopup: true });
  await person.page.keyboard.press('Escape');
}

const openSettingsPage = (name: string): Promise<void> =>
  person.page.getByRole('navigation', { name: 'Settings' }).getByRole('button', { name }).click();

describe('every screen is accessible', () => {
  beforeAll(async () => {
    person.page.setDefaultTimeout(15_000);
    await person.page.setViewportSize(wide);
    mkdirSync(path.join(device.home, 'Harvest'));
    writeFileSync(path.join(device.home, 'notes.txt'), 'Notes');
  });

  it('sign-in and new task', async () => {
    await person.button('Sign in').waitFor();
    await expectScreen('sign-in');
    const signInPage = await person.openSignInPage();
    await expectScreen('sign-in-waiting');
    await expectScreen('sign-in-page', { page: signInPage, isPopup: true });
    await signInPage.getByRole('button', { name: /^Continue as/ }).click();
    await person.button('Create a sample report').waitFor();
    await expectScreen('new-task');
    await expectMenu('account-menu', /^Account/);
    await expectMenu('permission-menu', /^Permissions/);
    await expectMenu('model-menu', /^Model/);
    await expectMenu('plus-menu', 'Attach files and more');
    await person.composer.pressSequentially('/');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('slash-menu', { isPopup: true });
    await person.composer.fill('@');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('mention-menu', { isPopup: true });
    await person.composer.fill('');
    await person.composer.click({ button: 'right' });
    await person.page.getByRole('menu').waitFor();
    await expectScreen('edit-menu', { isPopup: true });
    await person.page.keyboard.press('Escape');
    await person.openFromAccountMenu('Change name');
    await person.page.getByRole('textbox', { name: 'Your name' }).waitFor();
    await expectScreen('rename-account');
    await person.button('Cancel').click();
  });

  it('projects and the folder picker', async () => {
    await person.button('New project').click();
    await expectScreen('project-dialog');
    await person.button('Choose a folder').click();
    await person.page.getByRole('option', { name: 'Harvest' }).waitFor();
    await expectScreen('folder-picker');
    await person.button('Choose').click();
    await person.button('Use it anyway').waitFor();
    await expectScreen('home-warning');
    await person.page.keyboard.press('Escape');
    await person.page.getByRole('option', { name: 'Harvest' }).dblclick();
    await person.sees('This folder is empty.');
    await expectScreen('empty-folder');
    await person.button('Choose').click();
    await person.button('Create').click();
    await person.page
      .getByRole('main')
      .getByRole('button', { name: /Harvest/ })
      .waitFor();
  });

  it('a conversation', async () => {
    await person.button('Create a sample report').click();
    await person.page.keyboard.press('Enter');
    await person.button('Approve').waitFor();
    await expectScreen('approval');
    await person.button('Approve').click();
    await person.button('Show practice-report.md').waitFor();
    await person.button('Stop').waitFor({ state: 'hidden' });
    await expectScreen('conversation');
    await person.button('Show practice-report.md').click();
    await person.page.getByRole('tabpanel').getByRole('heading').first().waitFor();
    await expectScreen('file-preview');
    await person.button('Hide the panel').click();

    await device.control('answers', [
      { text: '- [x] Done\n- [ ] Open\n\n| a |\n|-|\n| 1 |\n\n```js\nlet end;\n```' },
    ]);
    await person.startTask('Show formatting');
    await person.page.getByRole('checkbox').first().waitFor();
    await expectScreen('markdown');
    await device.control('answers', [{ error: { status: 400, message: 'Out of order' } }]);
    await person.say('Go on');
    await person.page.getByRole('alert').getByRole('button').first().waitFor();
    await expectScreen('failure');
    await person.startTask('Ask me something');
    await person.page.getByRole('radio').first().waitFor();
    await expectScreen('question');
    await expectMenu('task-menu', 'Task options');
  });

  it('search, archive and trash', async () => {
    await person.button('Search').click();
    await person.page.getByRole('combobox').fill('report');
    await person.page.getByRole('option').first().waitFor();
    await expectScreen('search');
    await person.page.keyboard.press('Escape');
    await person.button('Task options').click();
    await person.page.getByRole('menuitem', { name: 'Move to trash' }).click();
    // The pointer keeps the toast from fading out while its contrast is measured.
    await person.button('Undo').hover();
    await expectScreen('toast', { isPopup: true });
    await person.page.mouse.move(0, 0);
    await person.button('Undo').waitFor({ state: 'detached' });
    await person.openFromAccountMenu('Archive');
    await person.sees('No archived tasks');
    await expectScreen('archive');
    await person.openFromAccountMenu('Trash');
    await person.button('Empty trash').waitFor();
    await expectScreen('trash');
    await person.button('Empty trash').click();
    await expectScreen('confirmation');
    await person.button('Cancel').click();
  });

  it('settings', async () => {
    await person.openFromAccountMenu('Settings');
    const pages = person.page.getByRole('navigation', { name: 'Settings' }).getByRole('button');
    await pages.first().waitFor();
    for (const name of await pages.allInnerTexts()) {
      await openSettingsPage(name);
      await expectScreen(`settings-${name}`);
    }
    await openSettingsPage('General');
    await person.page.getByRole('combobox', { name: 'Theme' }).click();
    await expectScreen('select', { isPopup: true });
    await person.page.keyboard.press('Escape');

    await openSettingsPage('About');
    await person.button('View').click();
    await expectScreen('licences');
    await person.button('Close').click();

    await openSettingsPage('Skills');
    await person.page
      .getByRole('list', { name: 'Built-in skills' })
      .getByRole('button')
      .first()
      .click();
    await expectScreen('skill-dialog');
    await person.button('Close').click();

    await openSettingsPage('Connectors');
    await person.button('Add a connector').click();
    await person.button('Connect').click();
    await expectScreen('connector-dialog');
    await person.page.getByLabel('Name', { exact: true }).fill('Diary');
    const server = path.resolve('src/main/lib/mcp/test/echo-server.mjs');
    await person.page.getByLabel('Command').fill(`node '${server}'`);
    await person.button('Connect').click();
    await person.button(/Connected/).click();
    await expectScreen('connector-tools');
  });
});
