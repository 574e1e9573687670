import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// Somebody whose company has a command-line tool for its orders, and who gets it as a ZIP file.

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

const manifest = {
  name: 'Shop orders',
  version: '2.1.0',
  description: 'Lists the orders of the shop.',
  runtime: { logicalCommand: 'shop-orders', script: 'orders.js' },
  account: { status: ['whoami'], signIn: ['login'] },
};
/** Its sign-in ends when the service has confirmed it, here with a file. */
const script = `
  const fs = require('fs'), account = require('os').homedir() + '/account';
  const [action] = process.argv.slice(2);
  const wait = () => fs.existsSync(process.env.TMPDIR + '/confirmed') ? fs.writeFileSync(account, 'ann@shop.example') : setTimeout(wait, 50);
  if (action === 'login') { console.log('Open https://shop.example/device and enter WXYZ-1234'); wait(); }
  else if (!fs.existsSync(account)) process.exit(1);
  else console.log(action === 'whoami' ? fs.readFileSync(account, 'utf8') : 'Order 17: 3 chairs');`;

it('adds a tool from a file, signs in to it, and lets the agent use it', async () => {
  const { page } = person;
  await page.setViewportSize(wide);
  const folder = path.join(device.temporary, 'downloads');
  mkdirSync(folder, { recursive: true });
  const files = { 'cli-connector.json': JSON.stringify(manifest), 'orders.js': script };
  writeFileSync(path.join(folder, 'orders.zip'), await buildZip(files));

  await person.openView('Connectors');
  await person.button('More ways to add').click();
  await page.getByRole('menuitem', { name: /^Add a program/ }).click();
  await person.button('Add').click();
  await person.sees('Enter the address, or choose a file.');
  await expectScreen('command-line-tool-add');
  await person.button('Choose a file instead').click();
  const place = page.getByRole('textbox', { name: 'Path' });
  // The dialog writes the first folder here once it is listed.
  await expect.poll(() => place.inputValue()).not.toBe('');
  await place.fill(folder);
  await page.keyboard.press('Enter');
  await page.getByRole('option', { name: 'orders.zip' }).dblclick();
  await person.sees('Shop orders was added.');
  await expectScreen('command-line-tools');

  await person.button('Sign in Shop orders').click();
  await person.sees('WXYZ-1234');
  await expectScreen('command-line-tool-sign-in');
  writeFileSync(path.join(device.temporary, 'confirmed'), '');
  await person.sees(/ann@shop\.example/);

  await device.control('answers', [
    { toolCalls: [{ name: 'Bash', input: { command: 'shop-orders list' } }] },
    { text: 'Somebody has ordered three chairs' },
  ]);
  await person.button('New task').first().click();
  await person.composer.fill('@shop-o');
  await page.getByRole('option', { name: /^Shop orders/ }).waitFor();
  await expectScreen('command-line-tool-mention', { isPopup: true });
  await page.keyboard.press('Enter');
  await expect.poll(() => person.composer.inputValue()).toBe('@Shop orders ');
  await person.say('@Shop orders What was ordered today?');
  await page.getByRole('alertdialog').getByText('shop-orders list').first().waitFor();
  await person.button('Approve').click();
  await person.sees('Somebody has ordered three chairs');
  const requests = await device.control('requests', { path: '/v1/messages' });
  const read = JSON.stringify((requests as unknown[]).at(-1));
  expect(read).toContain('User explicitly selected CLI connector');
  expect(read).toContain('Order 17: 3 chairs');
});
