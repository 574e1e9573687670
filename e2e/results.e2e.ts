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
  await person.say('Run pwd');
  await person.sees(/notes\s*$/m);
});

it('learns that a file is gone', async () => {
  const { home } = person.device;
  const files = readdirSync(home, { recursive: true, encoding: 'utf8' });
  rmSync(path.join(home, files.find((file) => file.endsWith('notes/practice-report.md'))!));
  await person.page.reload();
  await person.sees('This file is no longer there.');
});
