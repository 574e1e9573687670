import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';

const person = meetPerson();

it('says what happened to damaged data and shows what is left', async () => {
  const { device } = person;
  await person.startTask(`My plums are ripe. ${'They are blue. '.repeat(5000)}`);
  await person.sees('I am the practice model');
  expect(await device.quit()).toBe(0);
  const file = path.join(device.userData, 'data/agents.identity-v2.db');
  const data = readFileSync(file);
  writeFileSync(file, data.fill('?', data.length / 2, data.length / 2 + 10_000));

  await device.startApplication();
  await person.sees('Some of your data was damaged');
  await person.button('Close').click();
  await person.page.getByText('My plums are ripe').first().click();
  await person.composer.waitFor();
});
