import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { FELTO_DESKTOP_LOGIN_ORIGINS } from '#shared/profile/origins.ts';
import { meetPerson } from '../meet-person.ts';

// Somebody whose agent builds an application on the low-code platform, and who wants to see it.

const person = meetPerson();
const { device } = person;

const manifest = {
  name: 'Low-code applications',
  version: '1.0.0',
  runtime: { logicalCommand: 'ruzidedid', script: 'tool.js' },
};
const adminUrl = `${FELTO_DESKTOP_LOGIN_ORIGINS.production}/admin/orders`;
const application = { success: true, adminUrl };
const script = `console.log('Creating…\\n' + ${JSON.stringify(JSON.stringify(application))})`;

it('shows the application that the agent has created, once', async () => {
  const { page } = person;
  const folder = path.join(device.temporary, 'downloads');
  mkdirSync(folder, { recursive: true });
  const files = { 'cli-connector.json': JSON.stringify(manifest), 'tool.js': script };
  writeFileSync(path.join(folder, 'tool.zip'), await buildZip(files));
  await person.openView('Connectors');
  await person.button('More ways to add').click();
  await page.getByRole('menuitem', { name: /^Add a program/ }).click();
  await person.button('Choose a file instead').click();
  const place = page.getByRole('textbox', { name: 'Path' });
  // The dialog writes the first folder here once it is listed.
  await expect.poll(() => place.inputValue()).not.toBe('');
  await place.fill(folder);
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'tool.zip' }).dblclick();
  await person.sees('Low-code applications was added.');

  const command = 'ruzidedid create-app --dry-run; ruzidedid create-app | grep -c admin';
  await device.control('answers', [
    { toolCalls: [{ name: 'Bash', input: { command } }] },
    { text: 'It is ready' },
  ]);
  await person.startTask('Build an application for our orders');
  await person.button('Approve').click();
  const tabs = page.getByRole('region', { name: 'Panel' }).getByRole('tab');
  await tabs.filter({ hasText: new URL(adminUrl).host }).waitFor();
  await person.sees('It is ready');
  expect(await tabs.count()).toBe(1);
});
