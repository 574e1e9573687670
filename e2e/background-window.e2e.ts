import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import { startModelServer } from '#platform/agent-sdk/test/model-server.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { expectAccessible } from './accessibility.ts';
import { meetPerson } from './meet-person.ts';

const person = meetPerson();

async function check(name: string): Promise<void> {
  const folder = process.env.SCREENSHOTS;
  if (folder) await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
  await expectAccessible(person.page, name);
}

it.skipIf(await findConfinementObstacle())(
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
      { calls: [{ name: 'AskUserQuestion', input: { questions: [question] } }] },
      {
        calls: [
          {
            name: 'Bash',
            input: {
              command:
                'mkdir -p output && printf "Come on %s, %s" Friday "$(cat guest.txt)" > output/invitation.txt',
            },
          },
        ],
      },
      { text: 'The invitation is ready.' },
    ];
    const answer = ({ body }: { body: Record<string, unknown> }): Answer =>
      (body.tools ? answers.shift() : undefined) ?? { text: 'Invitation' };
    const server = await startModelServer(Array.from({ length: 30 }, () => answer));
    mkdirSync(path.join(device.home, '.zevudazevud'), { recursive: true });
    writeFileSync(
      path.join(device.home, '.zevudazevud', '.env'),
      `NUVIKWORK_MODEL_URL=${server.baseUrl}\nNUVIKWORK_MODEL_NAME=served\n`,
    );
    await device.rpc.settings.refreshModels.mutate();
    await person.page.reload();

    await person.button(/^Where the task runs/).click();
    await check('background-choice');
    await person.page.getByRole('menuitemcheckbox', { name: /^In the background/ }).click();
    const guest = { name: 'guest.txt', mimeType: 'text/plain', buffer: Buffer.from('Ann') };
    await person.page.locator('form input[type="file"]').setInputFiles(guest);
    await person.button('Remove guest.txt').waitFor();
    await person.say('Write the invitation to my party');
    await person.sees('On which day is the party?');
    await check('background-question');

    await device.quit();
    await device.startApplication();
    const sidebar = person.page.getByRole('navigation', { name: 'Sidebar' });
    await sidebar.getByRole('button', { name: /In the background.*needs your input/ }).click();
    await person.page.getByRole('radio', { name: 'Friday' }).check();
    await person.button('Answer').click();
    await person.sees('The invitation is ready.');
    await person.button('Files of this task').click();
    await check('background-files');
    await person.page.getByRole('button', { name: /^invitation\.txt/ }).click();
    await person.sees('Come on Friday, Ann');
    await check('background-result');

    answers.push(
      { calls: [{ name: 'Bash', input: { command: 'sleep 5' } }] },
      { text: 'It is shorter.' },
      { text: 'Venez vendredi.' },
    );
    await person.say('Make it shorter');
    await person.button('Stop').waitFor();
    await person.say('Translate it into French');
    const queue = person.page.getByRole('region', { name: 'Queued messages' });
    await queue.getByText('Translate it into French').waitFor();
    await check('background-queue');
    await person.sees('It is shorter.');
    await person.sees('Venez vendredi.');
    await queue.waitFor({ state: 'hidden' });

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
