import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

// A user who watches a sub-agent work, has the answer written again, and looks at the recording for support.

const person = meetPerson();
const { device } = person;

it("shows a sub-agent's steps, replays the turn, and records both without their text", async () => {
  const { page } = person;
  await person.openSettings('Troubleshooting');
  await person.sees('No recordings yet');
  await page.getByRole('switch', { name: 'Record how the agent works' }).click();
  await page.keyboard.press('Escape');

  const file = path.join(device.home, 'Elsewhere', 'ledger.txt');
  mkdirSync(path.dirname(file));
  writeFileSync(file, 'Balanced');
  await device.control('answers', [
    { toolCalls: [{ name: 'Agent', input: { description: 'Check the ledger', prompt: 'Check' } }] },
    { toolCalls: [{ name: 'Read', input: { file_path: file } }] },
    { text: 'It adds up.' },
    { text: 'The ledger is sound.' },
    { text: 'The ledger is in order.' },
  ]);
  await person.startTask('Audit the ledger');
  const subSteps = page.getByRole('group', { name: 'Steps of the sub-agent' });
  await subSteps.getByText('ledger.txt').waitFor();
  await person.button('Approve').click();
  await person.sees('The ledger is sound.');
  await page.getByRole('button', { name: /Check the ledger.*\d steps?/ }).click();
  await subSteps.getByText('ledger.txt').waitFor();

  await person.button('Try again').click();
  await person.sees('The ledger is in order.');
  await expect.poll(() => person.reads()).not.toContain('The ledger is sound.');

  await person.openSettings('Troubleshooting');
  const recordings = page.getByRole('button', { name: /Completed/ });
  await expect.poll(() => recordings.count()).toBe(2);
  await expectAccessible(page, 'recordings');
  await recordings.last().click();
  const events = await page.getByRole('dialog').getByRole('group').innerText();
  expect(events).toMatch(/turn\.completed.*answer-shown/s);
  expect(events).not.toContain('ledger');
  await expectAccessible(page, 'recording');
  await page.keyboard.press('Escape');

  await page
    .getByRole('button', { name: /^Export/ })
    .first()
    .click();
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
  await person.sees(/Saved as .*agent-loop-.*\.zip/);
}, 120_000);
