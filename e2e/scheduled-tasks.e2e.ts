import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { expectAccessible } from './accessibility.ts';
import { meetPerson } from './meet-person.ts';

const person = meetPerson();
const field = (name: string) => person.page.getByRole('dialog').getByLabel(name, { exact: true });
const inSeconds = (seconds: number) =>
  ({ kind: 'at', at: new Date(Date.now() + seconds * 1000).toJSON() }) as const;

async function choose(name: string, option: string): Promise<void> {
  await person.page.getByRole('combobox', { name }).click();
  await person.page.getByRole('option', { name: option, exact: true }).click();
}

async function openRuns(): Promise<void> {
  await person.button('Scheduled tasks').click();
  await person.page.getByRole('tab', { name: 'Runs' }).click();
}

async function check(name: string): Promise<void> {
  await expectAccessible(person.page, name);
  const folder = process.env.SCREENSHOTS;
  if (folder) await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
}

it('creates a task in plain words, runs it by hand and finds the answer from the run log', async () => {
  await person.button('Scheduled tasks').click();
  await person.button('New scheduled task').click();
  await field('Name').fill('Weekly report');
  await field('Instructions').fill('Sum up the week');
  await choose('Repeat', 'Custom (cron)');
  await field('Cron expression').fill('0 9 30 2 *');
  await person.sees('This time has passed or never comes');
  await choose('Repeat', 'Every week');
  await person.sees(/Next runs: .* · .* · /);
  await check('schedule-dialog');
  await person.button('Save').click();
  await person.sees(/Every Monday at 9:00/);

  await person.device.control('answers', [{ text: ['A quiet week.'] }]);
  await person.button('Run now').click();
  await person.button('Pause').click();
  await person.sees('Paused');
  await check('schedule-list');
  await openRuns();
  await person.sees('Done');
  await check('schedule-runs');
  await person.button('View conversation').click();
  await person.sees('A quiet week.');
  const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
  const group = sidebar.getByRole('button', { name: 'Weekly report', expanded: true });
  await expect.poll(() => group.count()).toBe(1);
});

it('does unasked what the user has agreed to in the dialog, and no more', async () => {
  const { device } = person;
  await person.button('Scheduled tasks').click();
  await person.button('New scheduled task').click();
  await field('Name').fill('Evening note');
  await field('Instructions').fill('Write down how the day was');
  await person.sees('While the sandbox is off, most commands and web pages wait for you.');
  await person.button('Save').click();
  await person.sees('Evening note');
  const write = (file: string) => ({ name: 'Write', input: { file_path: file, content: 'Good' } });
  const outside = path.join(device.home, 'elsewhere.txt');
  await device.control('answers', [
    { toolCalls: [write('day.txt')] },
    { toolCalls: [write(outside)] },
    { text: ['Both are written.'] },
  ]);
  const [task] = await device.rpc.cron.list.query();
  await device.rpc.cron.runNow.mutate({ id: task!.id });
  await openRuns();
  await person.sees('Waiting for you');
  await person.button('View conversation').first().click();
  await person.page.getByRole('alertdialog').getByText('elsewhere.txt').first().waitFor();
  await person.button('Approve').click();
  await person.sees('Both are written.');
  expect(readFileSync(outside, 'utf8')).toBe('Good');
});

it('runs at its time, shows that it waits for an approval, and explains a folder that is gone', async () => {
  const { device } = person;
  const cwd = path.join(device.home, 'reports');
  mkdirSync(cwd);
  const call = {
    name: 'Write',
    input: { file_path: path.join(device.home, 'note.txt'), content: 'Hi' },
  };
  await device.control('answers', [{ toolCalls: [call] }, { text: ['The note is written.'] }]);
  const payload = { message: 'Write a note', cwd };
  const { id } = await device.rpc.cron.create.mutate({
    name: 'Note',
    schedule: inSeconds(4),
    payload,
  });
  await openRuns();
  await person.sees('Waiting for you');
  await person.button('View conversation').first().click();
  await person.button('Approve for this task').click();
  await person.sees('The note is written.');

  rmSync(cwd, { recursive: true });
  await expect.poll(() => device.rpc.cron.runNow.mutate({ id })).toEqual({ success: true });
  await openRuns();
  await person.sees('The task’s folder or project is gone');
});

it('shows an occurrence that passed while the application was closed as missed', async () => {
  const { device } = person;
  const schedule = inSeconds(8);
  await device.rpc.cron.create.mutate({
    name: 'Overnight',
    schedule,
    payload: { message: 'Tidy up' },
  });
  await device.quit();
  await expect.poll(() => Date.now()).toBeGreaterThan(Date.parse(schedule.at));
  await device.startApplication();
  await person.button('Scheduled tasks').click();
  await person.sees('The last run was missed');
  await openRuns();
  await person.sees('The application was closed');
}, 90_000);

it('can be started from the applications menu, and at login', async () => {
  const { home } = person.device;
  const read = (file: string): string => readFileSync(path.join(home, file), 'utf8');
  expect(read('.local/share/applications/nuvikwork.desktop')).not.toContain('NoDisplay');
  await person.openSettings('General');
  await person.page.getByRole('switch', { name: 'Start at login', checked: false }).click();
  await person.page.getByRole('switch', { name: 'Start at login', checked: true }).waitFor();
  expect(read('.config/autostart/nuvikwork.desktop')).toContain('run.mjs');
});
