import { afterAll, expect, it } from 'vitest';
import { readSamplePackage } from '#main/lib/apps/test/packages.ts';
import { SlackStandIn } from '#main/lib/im-channels/slack/test/slack-stand-in.ts';
import { endlessDrawing, endlessIcon } from '#test/hostile-pictures.ts';
import { meetPerson } from './meet-person.ts';
import { TaskFiles } from './task-files.ts';

// Pictures and code that would freeze the window or the application. Each ends in a sentence, a symbol or plain text, and
// work goes on.

const slack = await SlackStandIn.start();
const person = meetPerson();
const { device } = person;
Object.assign(device.variables, { NUVIKWORK_SLACK_ORIGIN: slack.origin });
afterAll(() => slack.close());
const { 'manifest.json': manifest, ...rest } = await readSamplePackage('com.example.clock');
device.writeServiceFiles('apps/clock', {
  ...rest,
  'manifest.json': String(manifest).replaceAll('Follow-ups', 'Clock'),
  'icon.svg': endlessDrawing,
});

it('an answer and the viewer say that a drawing cannot be shown', async () => {
  await device.control('answers', [
    { text: 'Hello' },
    { text: '![Sales](sales.svg) ![Plan](plan.svg)' },
  ]);
  await person.startTask('Good morning');
  await person.sees('Hello');
  const files = new TaskFiles(person);
  await files.write('sales.svg', endlessDrawing);
  await files.write(
    'plan.svg',
    '<svg xmlns="http://www.w3.org/2000/svg" width="120" height="80"><rect width="9" height="9"/></svg>',
  );
  await person.say('Show me the sales');
  await person.sees('The picture “Sales” cannot be shown.');
  const plan = person.page.getByRole('img', { name: 'Plan' });
  expect(
    await plan.evaluate((image: HTMLImageElement) => image.decode().then(() => image.naturalWidth)),
  ).toBe(120);
  const fetchText = (image: HTMLImageElement): Promise<string> =>
    fetch(image.src).then((answer) => answer.text());
  expect(await plan.evaluate(fetchText)).toContain('<rect');

  await files.open('sales.svg');
  await person.sees('This file cannot be shown here');
});

it('the market shows its own symbol in place of a crafted icon', async () => {
  await person.openView('Apps');
  const app = person.page.getByRole('listitem').filter({ hasText: 'Clock' });
  await app.waitFor();
  await expect.poll(() => app.locator('img').count()).toBe(0);
});

it('a colleague’s picture without end gets an answer like any other', async () => {
  await person.openSettings('Chat apps');
  await person.button('Set up Slack').click();
  await person.page.getByLabel('Bot User OAuth Token').fill(slack.botToken);
  await person.page.getByLabel('App-Level Token').fill(slack.appToken);
  await person.button('Connect').click();
  await person.sees('Connected to Office');
  await expect.poll(() => slack.connections).toBe(1);
  await slack.say('ann', 'hello');
  await device.control('answers', [{ text: 'Good morning' }, { text: 'I cannot see it' }]);
  await person.button('Approve ann').click();
  const lastAnswer = () => slack.shown().at(-1)?.text;
  await expect.poll(lastAnswer).toContain('Good morning');
  const content = endlessIcon.toString('latin1');
  await slack.say('ann', 'Who is this?', { files: [{ name: 'photo.png', content }] });
  await expect.poll(lastAnswer).toContain('I cannot see it');
});

it('a diagram that cannot be drawn stays text, and the next one is drawn', async () => {
  const answer = (code: string) => ({ text: `\`\`\`mermaid\n${code}\n\`\`\`` });
  await device.control('answers', [
    answer('flowchart LR\nPlan --'),
    answer('flowchart LR\nPlan --> Work'),
  ]);
  await person.startTask('Plan the year');
  await person.sees(/Plan --$/);
  await person.say('Plan the day');
  const diagram = person.page.getByRole('img', { name: 'Diagram' });
  await diagram.waitFor();
  expect(await diagram.count()).toBe(1);
  await person.sees(/Plan --$/);
});

it('a diagram without end stays text, the window goes on, and the next diagram is drawn', async () => {
  const { page } = person;
  const findFrame = () => page.frames().find((frame) => frame.url().includes('diagram-frame'));
  await device.control(
    'answers',
    ['Morning', 'Noon', 'Evening'].map((time) => ({
      text: `${time}\n\n\`\`\`mermaid\nflowchart LR\n${time} --> Rest\n\`\`\``,
    })),
  );
  const diagrams = page.getByRole('img', { name: 'Diagram' });
  await person.startTask('Plan the morning');
  await diagrams.waitFor();
  const endless = findFrame()!;
  await endless.evaluate(() => {
    addEventListener('message', () => {
      for (;;);
    });
  });
  await person.say('Plan noon');
  await person.sees('Noon --> Rest');
  // The window would not take text if the diagram kept it busy.
  await person.composer.fill('Plan the evening');
  await expect.poll(() => endless.isDetached()).toBe(true);
  expect(await diagrams.count()).toBe(1);
  await page.keyboard.press('Enter');
  await expect.poll(() => diagrams.count()).toBe(2);
  await person.sees('Noon --> Rest');
});

it('code that nobody can highlight stays plain, the window goes on, and other code is highlighted', async () => {
  const endless = 'a a a a a\n'.repeat(19_000);
  await device.control('answers', [
    { text: `\`\`\`csharp\n${endless}\`\`\`\n\nThat is all.` },
    { text: '```csharp\nreturn plum;\n```' },
  ]);
  await person.startTask('Write a program');
  await person.sees('That is all.');
  await person.say('Write a shorter one');
  const keywords = person.page.locator('.hljs-keyword');
  await keywords.waitFor();
  expect(await keywords.allTextContents()).toEqual(['return']);
});
