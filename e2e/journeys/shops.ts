import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);

const shops = [{ id: 'lamps', name: 'Lamp shop', owner: 'user-local' }];
const platforms = [{ id: 'kibuy', name: 'Kibuy', shops }];

// The services read it when they start, which is after this file has been loaded.
device.writeServiceFiles('.', {
  'merchants.json': JSON.stringify({ platforms, reward: 'A month of membership' }),
});

/** Chooses the shop on the page of the platform, as the user would in a browser. */
async function confirmShop(shop: string): Promise<void> {
  const { authorization } = await device.rpc.shops.get.query();
  const { hostname, pathname } = new URL(authorization?.url ?? '');
  const address = `http://127.0.0.1:${device.addressMap.hosts[hostname]}${pathname}`;
  expect(await (await fetch(address)).text()).toContain('Lamp shop');
  await fetch(address, { method: 'POST', body: new URLSearchParams({ shop }) });
}

it('registers a shop that its platform confirms, only in the e-commerce edition', async () => {
  await person.composer.waitFor();
  const entry = person.page.getByRole('button', { name: 'My shops', exact: true });
  expect(await entry.count()).toBe(0);
  await expect(device.rpc.shops.get.query()).rejects.toThrow('unavailable');
  await person.chooseEdition('E-commerce');
  await person.openView('My shops');
  await person.sees('No shops yet');
  await expectScreen('shops-empty');

  await person.button('Add a shop').click();
  await expectScreen('shops-add');
  const choosePlatform = async (name: string): Promise<void> => {
    await person.page.getByRole('combobox', { name: 'Platform' }).click();
    await person.page.getByRole('option', { name }).click();
  };
  await choosePlatform('Another platform');
  await expectScreen('shops-enter');
  await choosePlatform('Kibuy');
  await person.button('Verify in the browser').click();
  await person.sees('Confirm the shop in your browser');
  await expectScreen('shops-waiting');
  await confirmShop('lamps');
  await person.sees('Lamp shop is verified. Your reward: A month of membership');
  await expectScreen('shops');
  await person.button('Get the reward').click();
  await person.sees('Your reward is on its way.');

  // Another user of this computer sees nothing of it, although one file holds the shops of both.
  const file = 'merchant-acquisition/accounts.v1.json';
  const accounts = path.join(device.home, '.zevudazevud', file);
  await device.rpc.auth.logout.mutate();
  await device.signIn('robin');
  await person.sees('There are no shops here');
  await person.chooseEdition('E-commerce');
  const others = await device.rpc.shops.update.mutate({ type: 'refresh' });
  expect(others).toMatchObject({ shops: [], reward: null, resumeShopId: null });
  expect(readFileSync(accounts, 'utf8')).toContain('Lamp shop');
});
