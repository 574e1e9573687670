import { expect, it } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { connectModel, run } from './background-model.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const person = meetPerson();
const expectScreen = expectScreenOf(person);
const obstacle = await findConfinementObstacle();

it.skipIf(obstacle)(
  'creates an assistant, and goes on the next day in the same conversation, with the file it made',
  async () => {
    const { device } = person;
    const question = {
      question: 'Who comes along?',
      header: 'Guests',
      options: ['Family', 'Friends'].map((label) => ({ label, description: '' })),
      multiSelect: false,
    };
    const answers: Answer[] = [
      { calls: [{ name: 'AskUserQuestion', input: { questions: [question] } }] },
      run('mkdir -p output && printf "Tent, lamp, %s" tea > output/packing.txt'),
      { text: 'The packing list is ready.' },
    ];
    const requests = await connectModel(person, answers);

    await person.openView('Assistant');
    await person.page.getByLabel('What should it be called?').fill('Robin');
    await person.button('Get started').click();
    await person.sees('Hello, I am Robin');

    await person.say('Make a packing list for the lake');
    await person.sees('Who comes along?');
    await expectScreen('assistant-question');
    await person.page.getByRole('radio', { name: 'Family' }).check();
    await person.button('Answer').click();
    await person.sees('The packing list is ready.');
    await person.button('Show packing.txt').waitFor();
    await expectScreen('assistant-answer');

    await device.quit();
    await device.startApplication();
    await person.openView('Assistant');
    await person.sees('The packing list is ready.');
    await person.button('Show packing.txt').click();
    await person.sees('Tent, lamp, tea');
    await expectScreen('assistant-file');

    answers.push({ text: 'I have added matches.' });
    await person.say('Add matches');
    await person.sees('I have added matches.');
    // The assistant remembers what was said before.
    expect(requests.at(-1)).toMatch(/packing list for the lake[^]*Add matches/);

    await person.page
      .getByRole('main')
      .getByRole('button', { name: 'Files of this conversation' })
      .click();
    await person.page
      .getByRole('region', { name: 'Panel' })
      .getByText('packing.txt')
      .first()
      .waitFor();
    await expectScreen('assistant-files');

    const schedule = { kind: 'cron', expr: '0 9 * * 5' };
    const reminder = { name: 'Pack', instructions: 'Say: pack for the lake', schedule };
    answers.push(
      { calls: [{ name: 'mcp__tasks__schedule_task', input: reminder }] },
      { text: 'You will hear from me on Fridays.' },
    );
    await person.say('Remind me every Friday to pack');
    await person.sees('Create the scheduled task “Pack”?');
    await person.sees(/^Every Friday at 9:00/);
    await expectScreen('assistant-schedule');
    await person.button('Approve').click();
    await person.sees('You will hear from me on Fridays.');
    await person.openView('Scheduled tasks');
    await person.sees(/^Every Friday at 9:00/);
  },
  240_000,
);
