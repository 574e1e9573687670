import { randomUUID } from 'node:crypto';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, it } from 'vitest';
import { readFormPackage } from '#main/lib/embedded/forms/test/form-package.ts';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf } from '../screen-check.ts';

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);
const appId = 'com.example.trips';

/** Offers an application in the market whose tool answers with a form. */
async function offerTrips(): Promise<void> {
  const files = await readFormPackage(appId);
  const manifest = JSON.parse(String(files['manifest.json'])) as object;
  files['manifest.json'] = JSON.stringify({ ...manifest, name: 'Trips', displayName: undefined });
  device.writeServiceFiles('apps/trips', files);
}

function readStoredMetadata(): string {
  const database = new Database(path.join(device.userData, 'data/agents.identity-v2.db'));
  const metadata = database.prepare('SELECT metadata FROM messages').pluck().all();
  database.close();
  return metadata.join('\n');
}

it('a form that is filled in half is still so after a restart, and can be sent', async () => {
  await offerTrips();
  await person.openView('Apps');
  await person.button('Install Trips').click();
  await person.page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees('“Trips” is installed');
  await device.rpc.chats.startAgentTask.mutate({ appId, requestId: randomUUID() });
  await person.button('New task').last().click();
  await person.page.getByPlaceholder('Write a message').waitFor();

  const call = { name: 'mcp__nk-builtin__Trips__ask_for_trip', input: { place: 'Oslo' } };
  await device.control('answers', [{ toolCalls: [call] }, { text: 'Please fill in the form' }]);
  await person.say('I want to travel');
  await person.sees('Please fill in the form');
  const destination = () => person.page.getByLabel('Where to?');
  await expect.poll(() => destination().inputValue()).toBe('Oslo');
  await destination().fill('Bergen');
  await person.page.getByLabel('With a hotel').check();
  await expect.poll(readStoredMetadata).toContain('"/trip/hotel","value":true');

  expect(await device.quit()).toBe(0);
  await device.startApplication();
  await person.page.getByText('I want to travel').first().click();
  await expect.poll(() => destination().inputValue()).toBe('Bergen');
  await expect.poll(() => destination().isEnabled()).toBe(true);
  await expectScreen('form');
  await person.button('Send the request').click();
  await person.sees('Sent: Bergen');
  await person.sees('Trips has received it');
});
