import { expect, it } from 'vitest';
import { findConfinementObstacle } from '#platform/confined-worker/confined-worker.ts';
import type { Answer } from '#platform/agent-sdk/test/scripted-answer.ts';
import { connectModel } from './background-model.ts';
import { meetPerson } from './meet-person.ts';
import { expectScreenOf } from './screen-check.ts';

const person = meetPerson();
const expectScreen = expectScreenOf(person);
const obstacle = await findConfinementObstacle();

it.skipIf(obstacle)(
  'hands a task to the assistant by mentioning it, and takes it back',
  async () => {
    const { device } = person;
    const answers: Answer[] = [{ text: 'Plant tulips.' }];
    const requests = await connectModel(person, answers);
    await person.startTask('Plan the garden');
    await person.sees('Plant tulips.');
    await person.openSettings('Phone');
    await person.page.getByRole('switch', { name: 'Remote access' }).click();

    await person.openView('Assistant');
    await person.page.getByLabel('What should it be called?').fill('Robin');
    await person.button('Get started').click();
    await person.sees('Hello, I am Robin');
    const [task] = await device.rpc.chats.listForMention.query();
    const { id: task_id, name } = task!;
    const call = (tool: string, input: object): Answer => ({
      calls: [{ name: `mcp__tasks__${tool}`, input: { task_id, ...input } }],
    });
    // The agents of the assistant and of the task ask at the same time.
    const last = { text: 'I have taken care of it.' };
    answers.push(
      call('read_task', {}),
      call('continue_task', { message: 'Add roses' }),
      last,
      last,
    );
    await person.composer.pressSequentially('Add roses to @Plan');
    await person.page.getByRole('option', { name: name! }).first().click();
    await person.page.keyboard.press('Enter');
    await person.sees(last.text);
    expect(requests.join()).toContain('Plant tulips.');

    await person.page.getByRole('button', { name: name! }).first().click();
    await person.sees('Your assistant');
    await person.sees('Add roses');
    await person.sees(last.text);
    await expectScreen('task-of-assistant');
    await person.button('Take back').click();
    await person.button('Take back').waitFor({ state: 'detached' });
  },
  240_000,
);
