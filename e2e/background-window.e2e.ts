import { randomBytes } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { expectAccessible } from './accessibility.ts';
import { connectModel, run } from './background-model.ts';
import { exitCode } from './device.ts';
import { meetPerson } from './meet-person.ts';
import { connectPhone, Tunnel } from './phone.ts';

const person = meetPerson();

async function check(name: string): Promise<void> {
  const folder = process.env.SCREENSHOTS;
  if (folder) await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
  await expectAccessible(person.page, name);
}

const obstacle = await findConfinementObstacle();

it.skipIf(obstacle)(
  'hands a task over, closes the application, and answers and reads the result later',
  async () => {
    const { device } = person;
    const question = {
      question: 'On which day is the party?',
      header: 'Day',
      options: ['Friday', 'Sunday'].map((label) => ({ label, description: '' })),
      multiSelect: false,
    };
    const answers: Answer[] = [
      run('until [ -e closed ]; do sleep 0.1; done'),
      { calls: [{ name: 'AskUserQuestion', input: { questions: [question] } }] },
      run(
        'mkdir output && cp map.bin output && printf "Come on Friday, %s" "$(cat invitation.txt)" > output/invitation.txt',
      ),
      { text: 'The invitation is ready.' },
    ];
    const requests = await connectModel(person, answers);

    await person.choose('Where the task runs', /^In the background/);
    await check('background-choice');
    const map = randomBytes(100_000);
    await person.page.locator('form input[type="file"]').setInputFiles([
      { name: 'invitation.txt', mimeType: 'text/plain', buffer: Buffer.from('Ann') },
      { name: 'map.bin', mimeType: 'application/octet-stream', buffer: map },
    ]);
    await person.button('Remove map.bin').waitFor();
    await person.say('Write the invitation to my party');
    await person.sees('Running a command');

    const gate = { namespace: 'feature', key: 'agent.prompt-suggestions.enabled', value: true };
    await device.control('configuration', gate);
    await device.quit();
    const tasks = path.join(device.servicesFolder, 'tasks');
    writeFileSync(path.join(tasks, readdirSync(tasks)[0]!, 'work/closed'), '');
    await expect.poll(() => answers.length).toBe(2);
    await device.startApplication();
    const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
    await sidebar.getByRole('button', { name: /In the background.*needs your input/ }).click();
    await person.sees('On which day is the party?');
    await check('background-question');
    await person.page.getByRole('radio', { name: 'Friday' }).check();
    await person.button('Answer').click();
    await person.sees('The invitation is ready.');
    await person.button('Files of this task').click();
    await check('background-files');
    await person.button('Save map.bin as…').click();
    await person.button('Save').click();
    const saved = path.join(device.home, 'map.bin');
    await expect.poll(() => existsSync(saved) && readFileSync(saved).equals(map)).toBe(true);
    await person.page.keyboard.press('Escape');
    await person.button('Show invitation.txt').click();
    await person.sees('Come on Friday, Ann');
    await check('background-result');

    answers.push({ text: 'I have seen your note.' });
    await person.page.getByText('Come on Friday, Ann').dblclick();
    await person.page.getByRole('textbox', { name: 'Comment' }).fill('Sunday is better');
    await person.button('Add to message').click();
    await person.say('Please change this');
    await person.sees('I have seen your note.');
    const messages = person.page.getByRole('list', { name: 'Messages' });
    await messages.getByText('Sunday is better').waitFor();
    expect(requests.at(-1)).toMatch(/output\/invitation\.txt[^]*Sunday is better/);

    answers.push(
      { calls: [{ name: 'Bash', input: { command: 'sleep 5' } }] },
      { text: 'It is shorter.' },
      { text: 'Venez vendredi.' },
    );
    await person.button('Use the suggestion: Make it shorter').click();
    await check('background-suggestion');
    await person.page.keyboard.press('Enter');
    await person.button('Stop').waitFor();
    await person.say('Translate it into French');
    const queue = person.page.getByRole('region', { name: 'Queued messages' });
    await queue.getByText('Translate it into French').waitFor();
    await check('background-queue');
    await person.sees('It is shorter.');
    await person.sees('Venez vendredi.');
    await queue.waitFor({ state: 'hidden' });

    await person.button('Files').click();
    // The user has attached an older file of that name.
    await person.button('Actions for invitation.txt').first().click();
    await person.page.getByRole('menuitem', { name: 'Go to task' }).click();
    await person.sees('Venez vendredi.');

    await device.quit();
    await device.startApplication();
    // The file is still open beside the conversation.
    await person.button('Search').click();
    await person.page.getByRole('combobox').fill('INVITATION');
    await person.page.getByRole('option', { name: 'Write the invitation' }).click();
    await person.sees('Come on Friday, Ann');
    expect(answers).toEqual([]);
  },
  240_000,
);

it.skipIf(obstacle)(
  'publishes a page for the readers that the user has agreed to, in the window or on the phone',
  async () => {
    const publish = (access: string): Answer => ({
      calls: [
        { name: 'mcp__pages__publish_page', input: { name: 'Garden party', path: 'site', access } },
      ],
    });
    await connectModel(person, [
      run('mkdir site && echo "<h1>Tulips</h1>" > site/index.html'),
      publish('anyone'),
      publish('only_me'),
      publish('anyone'),
      { text: 'The page is there.' },
    ]);
    const tunnel = await new Tunnel().open();
    const phone = await connectPhone(person, tunnel);
    await person.button('New project').click();
    await person.page.getByRole('textbox', { name: 'Name' }).fill('Garden');
    await person.button('Create').click();
    await person.choose('Where the task runs', /^In the background/);
    await person.button(/^Project: Garden/).waitFor();
    await person.say('Make a page for the party and publish it');

    const card = person.page.getByRole('alertdialog');
    await card.getByText('Anyone, without signing in').waitFor();
    await check('background-publishing');
    await card.getByRole('button', { name: 'Deny', exact: true }).click();
    await card.getByText('Only me').waitFor();
    await card.getByRole('button', { name: 'Approve', exact: true }).click();

    await phone.getByRole('link', { name: /^Make a page/ }).tap();
    await phone.getByText('Anyone, without signing in').waitFor();
    await phone.getByText('Garden party').last().waitFor();
    await expectAccessible(phone, 'phone-publishing');
    await phone.getByRole('button', { name: 'Approve', exact: true }).tap();
    await person.sees('The page is there.');

    await person.openView('Published pages');
    await person.sees(/Anyone, without signing in/);
    const [url = ''] = /http:\/\/\S+/.exec(await person.page.getByRole('main').innerText()) ?? [];
    const visitor = await person.page.context().newPage();
    await visitor.goto(url);
    expect(await visitor.getByRole('heading').innerText()).toBe('Tulips');
    await visitor.close();

    // The task stays in its project.
    await person.device.quit();
    await person.device.startApplication();
    const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
    await sidebar.getByRole('button', { name: /^Make a page/ }).waitFor();
    expect(await sidebar.innerText()).toMatch(/Garden\s+Make a page[^]*\nTasks\n/);
  },
  240_000,
);

it.skipIf(obstacle)(
  'the tasks of one identity go on while another works, which does not see them',
  async () => {
    await connectModel(person, [run('sleep 600')]);
    const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
    const task = sidebar.getByRole('button', { name: /^Count the guests/ });
    await person.button('New task').click();
    await person.choose('Where the task runs', /^In the background/);
    await person.say('Count the guests');
    await person.sees('Running a command');

    await person.workAs('Harbour Studio');
    await person.sees('Your tasks will appear here.');
    await person.sees(/^What can I do for you/);
    expect(await task.count()).toBe(0);

    await person.workAs('Personal');
    await task.click();
    await person.sees('Running a command');
    await person.button('Stop').click();
    await person.page
      .getByRole('list', { name: 'Messages' })
      .getByText('Stopped')
      .first()
      .waitFor();
  },
);

it.skipIf(obstacle)('shows which runs were missed while the computer was off', async () => {
  const { device } = person;
  await connectModel(person, []);
  await person.button('Scheduled tasks').click();
  await person.button('New scheduled task').click();
  await person.page.getByLabel('Name', { exact: true }).fill('Morning news');
  await person.page.getByLabel('Instructions', { exact: true }).fill('Sum up the news');
  await person.page.getByText('More options').click();
  await person.page.getByRole('combobox', { name: 'Runs' }).click();
  await person.page.getByRole('option', { name: 'Also while the application is closed' }).click();
  await person.button('Save').click();
  await person.sees(/Every day at 9:00/);

  await device.quit();
  device.services.kill('SIGKILL');
  await exitCode(device.services);
  const schedules = path.join(device.servicesFolder, 'schedules');
  const file = path.join(schedules, readdirSync(schedules)[0]!);
  const schedule = JSON.parse(readFileSync(file, 'utf8')) as { handledThrough: number };
  const threeDaysMs = 3 * 24 * 3600_000;
  schedule.handledThrough -= threeDaysMs;
  writeFileSync(file, JSON.stringify(schedule));
  await device.startServices();
  await device.startApplication();
  await person.button('Scheduled tasks').click();
  await person.page.getByRole('tab', { name: 'Runs' }).click();
  const runs = person.page.getByRole('tabpanel', { name: 'Runs' });
  await expect.poll(() => runs.innerText()).toMatch(/Missed[^]*3 runs were missed/);
  await check('background-missed');
});
