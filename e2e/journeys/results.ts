import { rmSync } from 'node:fs';
import { expect, it } from 'vitest';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// A user who opens the results of a task.

const person = meetPerson();

it('opens a report from its card, and keeps the working directory between commands', async () => {
  await person.startTask('Write a report into the folder notes');
  await person.button('Approve').click();
  await person.button('Show practice-report.md').click();
  await person.page.getByRole('tabpanel').getByText('Report about this folder').waitFor();
  await person.button('Hide the panel').click();
  expect(await person.button('Approve').count()).toBe(0);

  await person.say('Run cd notes');
  await person.sees('The next command starts in');
  await person.say('Run echo I am in $(basename $PWD)');
  await person.button('Approve').click();
  await person.sees('I am in notes');
});

it('shows that a result was deleted', async () => {
  const files = listFiles(person.device.home);
  rmSync(files.find((file) => file.endsWith('notes/practice-report.md'))!);
  await person.page.reload();
  await person.sees('This file was moved or deleted.');
  expect(await person.button('Show practice-report.md').count()).toBe(1);
});
