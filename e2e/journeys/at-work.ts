import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { createPicture } from '../sample-documents.ts';
import { TaskFiles } from '../task-files.ts';

// A user who works with the agent all day.

const person = meetPerson();
const { device } = person;

/** Returns a slowly streaming answer whose words identify it. */
function slowAnswer(name: string, count = 60) {
  const words = Array.from({ length: count }, (_, index) => `${name}${index} `);
  return { text: [...words, `${name}-end`], pause: 25 };
}

it('does not run a denied command, and passes on the reason', async () => {
  const file = path.join(device.home, 'list.txt');
  await person.startTask(`Run touch ${file}`);
  const approval = person.page.getByRole('alertdialog').getByText(`touch ${file}`).first();
  await approval.waitFor();
  await person.page.reload();
  await approval.waitFor();
  await person.button('Deny').click();
  await person.sees('You said no, so I have not done it.');
  expect(existsSync(file)).toBe(false);

  await person.say(`Run touch ${file}`);
  await approval.waitFor();
  await person.say('Ask Ada');
  await person.page.getByText('You said no, so I have not done it.').nth(1).waitFor();
  const requests = await device.control('requests', { path: '/v1/messages' });
  expect(JSON.stringify(requests)).toContain('Ask Ada');
  expect(existsSync(file)).toBe(false);

  await person.say(`Run touch ${file}`);
  await person.button('Approve').click();
  await person.sees('The command ran');
  expect(existsSync(file)).toBe(true);
});

it('answers what the agent asks', async () => {
  await person.startTask('Ask me something');
  const question = person.page.getByRole('alertdialog');
  await question.getByText('What shall we try next?').waitFor();
  await question.getByRole('radio', { name: 'A report' }).check();
  await question.getByRole('button', { name: 'Answer' }).click();
  await person.sees('Thank you. I was told:');
  expect(await person.reads()).toMatch(/I was told:[^]*A report/);
});

it('keeps the order of messages that are typed in quick succession', async () => {
  await device.control('answers', [{ text: 'One' }, { text: 'Two' }, { text: 'Three' }]);
  await person.button('New task').click();
  await person.page.keyboard.type('First\nSecond\nThird\n', { delay: 30 });
  await person.sees('Three');
  const words = (await person.reads()).match(/\b(?:First|Second|Third)\b/g);
  expect(words).toEqual(['First', 'Second', 'Third']);
  expect(await person.composer.inputValue()).toBe('');
});

it('stops an answer, and the task goes on from there', async () => {
  await device.control('answers', [slowAnswer('long', 10_000)]);
  await person.startTask('Tell me everything');
  await person.sees('long5 ');
  await person.button('Stop').click();
  await person.button('Stop').waitFor({ state: 'hidden' });
  await person.sees('Stopped');
  // The focus returns to the message box without a click.
  await person.page.getByRole('button', { name: /^Permissions/ }).click();
  await person.page.getByRole('menuitemcheckbox', { name: 'Ask first' }).click();
  await person.page.getByRole('menu').waitFor({ state: 'hidden' });
  await person.page.keyboard.type('Think about it\n');
  await person.sees('Thought');
  expect(await person.reads()).toContain('long5 ');
});

it('scrolls to the answer when a message is sent from far above the end', async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index}`);
  await device.control('answers', [{ text: lines.join('\n\n') }, { text: 'Down here' }]);
  await person.startTask('Count');
  await person.sees('Line 299');
  const messages = person.page.getByRole('list', { name: 'Messages' });
  await messages.hover();
  await person.page.mouse.wheel(0, -20_000);
  await messages.getByText('Line 0', { exact: true }).waitFor();
  await person.say('Where are you?');
  const answer = messages.getByText('Down here');
  await answer.waitFor();
  const isInWindow = (element: Element): boolean =>
    element.getBoundingClientRect().bottom < window.innerHeight;
  await expect.poll(() => answer.evaluate(isInWindow)).toBe(true);
});

it('keeps the text in its place while the pictures above it load', async () => {
  const files = new TaskFiles(person);
  const picture = await createPicture();
  const names = Array.from({ length: 30 }, (_, index) => `Picture ${index}`);
  const answers = Array.from({ length: 6 }, () =>
    names.splice(0, 5).map((name) => `${name}\n\n![${name}](${name.replace(' ', '')}.png)`),
  );
  await device.control('answers', [
    { text: 'Ready' },
    ...answers.map((parts) => ({ text: parts.join('\n\n') })),
  ]);
  await person.startTask('Show me the pictures');
  await person.sees('Ready');
  for (let index = 0; index < 30; index += 1) await files.write(`Picture${index}.png`, picture);
  for (const [index] of answers.entries()) {
    await person.say('More');
    await person.sees(`Picture ${index * 5 + 4}`);
  }
  await person.button('Stop').waitFor({ state: 'hidden' });
  await person.page.reload();
  await person.sees('Picture 29');
  const moves = await person.page.getByRole('list', { name: 'Messages' }).evaluate(async (list) => {
    const frame = list.parentElement!;
    const nextFrame = () => new Promise(requestAnimationFrame);
    const findTexts = () =>
      Array.from(list.querySelectorAll('p')).filter((text) => text.innerText.startsWith('Picture'));
    const topOf = (element?: Element) => element?.getBoundingClientRect().top ?? NaN;
    const hasLoaded = () => {
      const loaded = Array.from(list.querySelectorAll('img')).filter((image) => image.complete);
      return loaded.length === findTexts().length;
    };
    const untilLoaded = async () => {
      do await nextFrame();
      while (!hasLoaded());
      await nextFrame();
    };
    const found: number[] = [];
    await untilLoaded();
    while (frame.scrollTop > 0) {
      frame.scrollBy(0, -300);
      const text = findTexts().find((each) => topOf(each) > topOf(frame));
      const before = topOf(text);
      await untilLoaded();
      found.push(Math.round(topOf(text) - before));
    }
    return found;
  });
  expect(new Set(moves)).toEqual(new Set([0]));
});

it('queues and reorders messages, and keeps them across a reload', async () => {
  // The first answer must outlast the steps below.
  const answers = [slowAnswer('one', 400), slowAnswer('two'), slowAnswer('three')];
  await device.control('answers', answers);
  await person.startTask('First');
  await person.sees('one5 ');
  await person.say('Third');
  await person.say('Second');
  const waiting = person.page.getByRole('region', { name: 'Queued messages' });
  await waiting.getByText('Second').hover();
  await waiting.getByRole('button', { name: 'Move up' }).click();
  await person.page.reload();

  await person.sees('three-end');
  await person.button('Stop').waitFor({ state: 'hidden' });
  const words = (await person.reads()).match(/First|Second|Third|\w+-end|(?:one|two|three)30 /g);
  expect(words?.map((word) => word.trim())).toEqual(
    [
      ['First', 'one30', 'one-end'],
      ['Second', 'two30', 'two-end'],
      ['Third', 'three30', 'three-end'],
    ].flat(),
  );
});

it('steers the running turn with a queued message', async () => {
  const steps = [{ name: 'Bash', input: { command: 'sleep 3; pwd' } }];
  await device.control('answers', [{ text: 'Working', toolCalls: steps }, { text: 'In German' }]);
  await device.rpc.agent.setMode.mutate({ mode: 'full_access' });
  await person.startTask('Write a letter');
  await person.sees('Working');
  await person.say('In German, please');
  const waiting = person.page.getByRole('region', { name: 'Queued messages' });
  await waiting.getByText('In German, please').hover();
  await waiting.getByRole('button', { name: 'Send to the agent now' }).click();
  await person.button('Stop').waitFor({ state: 'hidden' });
  const said = (await person.reads()).match(/Write a letter|Working|In German(?:, please)?/g);
  expect(said).toEqual(['Write a letter', 'Working', 'In German, please', 'In German']);
  await device.rpc.agent.setMode.mutate({ mode: 'request_approval' });
});

it('tries again after a failure', async () => {
  const error = { status: 400, message: 'Out of order' };
  await device.control('answers', [{ error }, { text: 'All is well' }]);
  await person.startTask('How are you?');
  await person.page.getByRole('alert').getByRole('button', { name: 'Try again' }).click();
  await person.sees('All is well');
  expect((await person.reads()).match(/How are you/g)).toHaveLength(1);
});

it('chooses theme and language', async () => {
  const choose = async (name: string, value: string): Promise<void> => {
    await person.page.getByRole('combobox', { name }).click();
    await person.page.getByRole('option', { name: value }).click();
  };
  await person.page.getByRole('button', { name: /^Account/ }).click();
  await person.page.getByRole('menuitem', { name: 'Settings' }).click();
  const background = () =>
    person.page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  const light = await background();
  await choose('Theme', 'Dark');
  expect(await background()).not.toBe(light);
  await choose('Language', '中文');
  await person.button('新任务').click();
  await person.page.getByRole('textbox', { name: '消息' }).waitFor();
  await person.page.reload();
  await person.page.getByRole('textbox', { name: '消息' }).waitFor();
  expect(await background()).not.toBe(light);
});
