import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { packFiles, type PackageFiles, readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

/** Returns the files of an application that shows what the user has set for it. */
async function createApp(id: string, name: string): Promise<PackageFiles> {
  const files = await readSamplePackage(id);
  const settings = [
    { key: 'owner', type: 'string', label: 'Owner' },
    { key: 'token', type: 'password', label: 'Bank token' },
  ];
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  return {
    ...files,
    'manifest.json': JSON.stringify({ ...manifest, name, displayName: undefined, settings }),
    'dist/main.mjs': 'export const commands = { load: () => nuvikwork.settings.read() };',
    'ui/view.js': `
      await nuvikwork.ready;
      const aud = await nuvikwork.getAuthorizationCode().then(
        (code) => JSON.parse(atob(code.split('.')[1])).aud,
        ({ message }) => message,
      );
      document.body.textContent = JSON.stringify({ ...(await nuvikwork.call('load')), aud });`,
  };
}

/** Offers an application on the open platform that wants to know who the user is. */
async function offerLedger(): Promise<void> {
  device.writeServiceFiles('apps/ledger', await createApp('com.example.ledger', 'Ledger'));
  const scopes = [{ code: 'profile', name: 'Your name' }];
  const offered = [{ id: 'ledger', package: 'com.example.ledger', scopes }];
  device.writeServiceFiles('.', { 'open-platform.json': JSON.stringify(offered) });
}

beforeAll(async () => {
  await person.page.setViewportSize(wide);
  await offerLedger();
});

it('lets an application use the account only as long as the user allows it', async () => {
  const { page } = person;
  const dialog = page.getByRole('dialog');
  const view = page.frameLocator('iframe[title="Follow-ups"]').frameLocator('iframe');
  await device.control('answers', [{ text: 'Good morning' }]);
  await person.startTask('Hello');
  await person.sees('Good morning');

  await person.openView('Apps');
  await person.button('Install Ledger').click();
  await dialog.getByText('Your name').waitFor();
  await expectScreen('app-account-access');
  await dialog.getByRole('button', { name: 'Allow and install' }).click();
  await person.sees('“Ledger” is installed');
  await page.getByText('Ledger', { exact: true }).last().click();
  await page.getByLabel('Bank token').fill('secret');
  await page.getByLabel('Owner').fill('Ann');
  await expectScreen('app-settings');
  await person.openBesideTask('Ledger');
  const signIn = page.getByRole('alertdialog', { name: 'Sign in to “Ledger”' });
  await signIn.getByRole('button', { name: 'Sign in' }).click();
  await view.getByText('{"owner":"Ann","token":"secret","aud":"app:ledger"}').waitFor();

  const openAccess = async (action: 'Withdraw' | 'Allow'): Promise<void> => {
    await person.button('More for Ledger').click();
    await page.getByRole('menuitem', { name: 'Access to your account' }).click();
    await dialog.getByText('Your name').waitFor();
    await dialog.getByRole('button', { name: action }).click();
  };
  await person.openView('Apps');
  await page.getByText('Ledger', { exact: true }).last().click();
  await openAccess('Withdraw');
  await person.sees('“Ledger” can no longer use your account');
  await page.getByText('Hello').first().click();
  await person.sees('The app has stopped');
  await page.getByRole('tab', { name: 'Follow-ups' }).press('Delete');
  await person.openBesideTask('Ledger');
  await person.sees('This app may not use your account');
  await person.button('Show the app').click();
  await openAccess('Allow');
  await person.sees('“Ledger” can use your account');
  await person.openBesideTask('Ledger');
  await signIn.getByRole('button', { name: 'Cancel' }).click();
  const shown = () => view.locator('body').innerText();
  await expect.poll(shown).toContain('The user does not want to sign in');
});

it('installs an application from a file, and removes several at once', async () => {
  const { page } = person;
  const dialog = page.getByRole('dialog');
  const file = path.join(device.home, 'Documents/notes.nkapp');
  writeFileSync(file, await packFiles(await createApp('com.example.notes', 'Notes')));
  await person.openView('Apps');
  await person.button('Install from a file…').click();
  await page.getByText('notes.nkapp').dblclick();
  await dialog.getByText('Nobody has confirmed who made this app').waitFor();
  await dialog.getByRole('button', { name: 'Install' }).click();
  await person.sees('“Notes” is installed');
  await person.button('Remove several…').click();
  await dialog.getByRole('checkbox', { name: 'Ledger' }).check();
  await dialog.getByRole('checkbox', { name: 'Notes' }).check();
  await expectScreen('app-removal');
  await dialog.getByRole('button', { name: 'Remove 2 apps' }).click();
  await person.sees('2 apps are removed');
  expect(await device.rpc.apps.listInstalled.query()).toMatchObject({ items: [] });
});
