import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import Database from '#platform/system/sqlite.ts';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();

it('says what happened to damaged data and shows what is left', async () => {
  const { device } = person;
  await person.startTask(`My plums are ripe. ${'They are blue. '.repeat(5000)}`);
  await person.sees('I am the practice model');
  expect(await device.quit()).toBe(0);
  const file = path.join(device.userData, 'data/agents.identity-v2.db');
  const offset = findMessagePage(file);
  writeFileSync(file, readFileSync(file).fill('?', offset, offset + 100));

  await device.startApplication();
  await person.sees('Some of your data was damaged');
  await person.button('Close').click();
  await person.page.getByText('My plums are ripe').first().click();
  await person.composer.waitFor();
});

/** Returns the offset of a page that holds message text. An arbitrary offset could hit a free page. */
function findMessagePage(file: string): number {
  const database = new Database(file);
  const query = `SELECT pgoffset FROM dbstat WHERE name = 'messages' AND pagetype = 'overflow'`;
  const offset = database.prepare<[], number>(query).pluck().get()!;
  database.close();
  return offset;
}
