import { readdirSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from './meet-person.ts';

// Somebody who wants the result of a task, and to find it again.

const person = meetPerson();

it('opens a report from its card, and the next command still stands in its folder', async () => {
  await person.startTask('Write a report into the folder notes');
  await person.button('Approve').click();
  await person.button('Show practice-report.md').click();
  await person.page.getByRole('dialog').getByText('Report about this folder').waitFor();
  await person.button('Close').click();
  expect(await person.button('Approve').count()).toBe(0);

  await person.say('Run cd notes');
  await person.sees('The next command starts in');
  await person.say('Run echo I am in $(basename $PWD)');
  await person.button('Approve').click();
  await person.sees('I am in notes');
});

it('learns that a file is gone', async () => {
  const { home } = person.device;
  const files = readdirSync(home, { recursive: true, encoding: 'utf8' });
  const report = files.find((file) => file.endsWith('notes/practice-report.md'));
  rmSync(path.join(home, report!));
  await person.page.reload();
  await person.sees('This file is no longer there.');
  expect(await person.button('Show practice-report.md').count()).toBe(1);
});
