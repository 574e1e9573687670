import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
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
  await choose('Repeat', 'Other times');
  await field('Times (cron expression)').fill('0 9 30 2 *');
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

it.skipIf(await findConfinementObstacle())(
  'runs a task at its time while the application is closed',
  async () => {
    const { device } = person;
    const server = await startModelServer(
      Array.from({ length: 20 }, () => ({ text: 'All quiet today.' })),
    );
    mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
    writeFileSync(
      path.join(device.home, '.zevudazevud', '.env'),
      `NUVIKWORK_MODEL_URL=${server.baseUrl}\nNUVIKWORK_MODEL_NAME=served\n`,
    );
    await device.rpc.settings.refreshModels.mutate();
    await person.page.reload();
    await person.button('Scheduled tasks').click();
    await person.button('New scheduled task').click();
    await field('Name').fill('News');
    await field('Instructions').fill('Sum up the news');
    await person.page.getByText('More options').click();
    await choose('Runs', 'Also while the application is closed');
    await check('background-schedule-dialog');
    await person.button('Save').click();
    await person.sees(/Every day at 9:00.* · Also while the application is closed/);
    await person.button(/^News Every day/).click();
    await choose('Repeat', 'Every weekday');
    await check('background-schedule-edit');
    await person.button('Save').click();
    await person.sees(/Monday to Friday at 9:00/);
    const row = (name: string) => person.page.getByRole('listitem').filter({ hasText: name });
    await row('News').getByRole('button', { name: 'Pause' }).click();
    await row('News').getByText('Paused').waitFor();
    await check('background-schedule-list');

    const { scope } = await device.rpc.cloudTasks.cloudCapabilities.query();
    const notes = path.join(device.home, 'notes.txt');
    writeFileSync(notes, 'The key is under the mat');
    const context = { kind: 'create', draftId: 'night' } as const;
    const { cloudTasks } = device.rpc;
    const source = { files: [notes] };
    const [file] = await cloudTasks.addAttachment.mutate({ scope, context, source });
    await expect
      .poll(() => cloudTasks.listAttachments.query({ scope, context }))
      .toMatchObject([{ status: 'ready' }]);
    const files = { draftId: 'night', attachmentIds: [file!.id] };
    const operation = await device.rpc.cron.prepareCloudOperation.mutate({ scope, kind: 'create' });
    const fire = new Date(Date.now() + 8000).toJSON();
    const trigger = { kind: 'at', fire } as const;
    const definition = { name: 'Night watch', prompt: 'Watch the door', trigger };
    await device.rpc.cron.createCloudSchedule.mutate({ scope, ...operation, ...files, definition });
    await device.quit();
    await expect.poll(() => Date.now(), { timeout: 20_000 }).toBeGreaterThan(Date.parse(fire));
    await device.startApplication();
    await openRuns();
    await row('Night watch').getByText('Done').waitFor();
    await check('background-schedule-runs');
    await row('Night watch').getByRole('button', { name: 'View conversation' }).click();
    await person.sees('All quiet today.');
    const tasks = path.join(device.servicesFolder, 'tasks');
    const received = path.join(tasks, readdirSync(tasks)[0]!, 'work', 'notes.txt');
    expect(readFileSync(received, 'utf8')).toContain('under the mat');
  },
  180_000,
);

it('can be started from the applications menu, and at login', async () => {
  const { home } = person.device;
  const read = (file: string): string => readFileSync(path.join(home, file), 'utf8');
  expect(read('.local/share/applications/nuvikwork.desktop')).not.toContain('NoDisplay');
  await person.openSettings('General');
  await person.page.getByRole('switch', { name: 'Start at login', checked: false }).click();
  await person.page.getByRole('switch', { name: 'Start at login', checked: true }).waitFor();
  expect(read('.config/autostart/nuvikwork.desktop')).toContain('run.mjs');
});
