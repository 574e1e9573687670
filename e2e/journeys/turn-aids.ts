import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it } from 'vitest';
import { builtinToolPrefix } from '#shared/mcp/tool-names.ts';
import { holdCommand } from '#test/held-command.ts';
import { expectAccessible } from '../accessibility.ts';
import { meetPerson } from '../meet-person.ts';

const person = meetPerson();
const { device } = person;

const arrange = (...answers: object[]) => device.control('answers', answers);
const call = (name: string, input: object) => ({
  toolCalls: [{ name: `${builtinToolPrefix}nuvikwork_${name}`, input }],
});

/** A widget is in a frame of its own inside the titled one. */
const findWidget = (title: string) =>
  person.page.frameLocator(`iframe[title="${title}"]`).frameLocator('iframe');

async function readLastRequest(): Promise<string> {
  const requests = (await device.control('requests', { path: '/v1/messages' })) as {
    body: { tools?: unknown };
  }[];
  return JSON.stringify(requests.findLast(({ body }) => body.tools)?.body);
}

async function check(name: string): Promise<void> {
  const folder = process.env.SCREENSHOTS;
  if (folder) await person.page.screenshot({ path: path.join(folder, `${name}.png`) });
  await expectAccessible(person.page, name);
}

beforeAll(() => device.rpc.agent.setMode.mutate({ mode: 'full_access' }));

it('keeps the plan in view while work runs, and then shows the use of the context', async () => {
  const held = holdCommand();
  const todos = [
    { content: 'Collect figures', activeForm: 'Collecting', status: 'completed' },
    { content: 'Build the report', activeForm: 'Building', status: 'in_progress' },
  ];
  await arrange(
    { toolCalls: [{ name: 'TodoWrite', input: { todos } }] },
    { toolCalls: [{ name: 'Bash', input: { command: held.command } }] },
    { text: 'Revenue rose by four percent.' },
  );
  await person.startTask('Report');
  const plan = person.page.getByRole('region', { name: 'Plan' });
  await plan.getByRole('button', { name: /1 \/ 2.*Build the report/ }).waitFor();
  held.end();
  await plan.waitFor({ state: 'hidden' });

  await person.page.getByRole('button', { name: /^Context: \d+% used/ }).click();
  expect(await person.page.getByRole('dialog').innerText()).toMatch(/[1-9][\d,]* of [\d,]+ tokens/);
  await check('context-meter');
  await person.page.keyboard.press('Escape');
});

it('sends a quote from an answer with its comment', async () => {
  const { page } = person;
  await page.locator('[data-answer]').getByText('Revenue rose').selectText();
  await person.button('Quote').click();
  const chip = page.getByRole('form', { name: /message/i }).getByRole('listitem');
  await chip.getByRole('textbox').fill('Compared to when?');
  await check('answer-quote');
  await arrange({ text: 'Compared to last year.' });
  await person.say('See my note');
  await person.sees('Compared to last year.');
  expect(await readLastRequest()).toMatch(/earlier answers.*Revenue rose.*Compared to when/);

  await page.getByRole('button', { name: /Earlier answer/ }).click();
  await page.waitForFunction(`CSS.highlights.get('search-match')?.size > 0`);
});

it('runs a widget without the bridge, and lets it fill the message box', async () => {
  const code = `<button onclick="suggestPrompt('Take ' + widgetData.pick)">Choose</button>
    <input aria-label="Name" oninput="if (value === 'Ann') suggestPrompt('Ask Ben')">
    <p id="bridge"></p><script>bridge.textContent = 'Bridge: ' + typeof desktopApi + ', ' + origin</script>`;
  await arrange(
    call('widget_guidelines', { sections: ['form'] }),
    call('show_widget', { title: 'Options', widget_code: code, data: { pick: 'B' } }),
    { text: 'Pick one.' },
  );
  await person.startTask('Show options');
  await person.sees('Pick one.');
  expect(await readLastRequest()).toContain('Give every control');
  const widget = findWidget('Options');
  await widget.getByText('Bridge: undefined, null').waitFor();
  await widget.getByRole('button', { name: 'Choose' }).click();
  await expect.poll(() => person.composer.inputValue()).toBe('Take B');
  await check('widget');
  // The user goes on typing in the widget, so their next key must not send its text.
  await widget.getByRole('textbox', { name: 'Name' }).click();
  await person.page.keyboard.type('Ann');
  await expect.poll(() => person.composer.inputValue()).toBe('Take B\nAsk Ben');
  await person.page.keyboard.press('Enter');
  await widget.getByRole('button', { name: 'Choose' }).click();
  await expect.poll(() => person.composer.inputValue()).toBe('Take B\nAsk Ben\nTake B');

  const chatId = /[0-9a-f-]{36}/.exec(person.page.url())?.[0] ?? '';
  const chat = await device.rpc.chats.get.query({ id: chatId });
  const template = path.join(chat?.worktreePath ?? '', 'card.html');
  writeFileSync(template, '<p>From a template</p>');
  await arrange(call('show_widget', { title: 'Card', template_path: template }), { text: 'Here.' });
  await person.say('Use the template');
  await findWidget('Card').getByText('From a template').waitFor();

  // A drawing is as high as its frame is wide, and must not get a scroll bar that it does not need.
  const chart = '<svg id="chart" viewBox="0 0 100 40" style="display: block; width: 100%"></svg>';
  await arrange(call('show_widget', { title: 'Chart', widget_code: chart }), { text: 'Drawn.' });
  await person.say('Draw it');
  await person.sees('Drawn.');
  const drawing = findWidget('Chart').locator('#chart');
  await expect.poll(async () => (await drawing.boundingBox())?.height).toBeGreaterThan(200);
  const measure = (): Promise<number> =>
    drawing.evaluate(() => innerWidth - document.documentElement.clientWidth);
  await expect.poll(measure).toBe(0);
});

it('lets the agent create a skill', async () => {
  const skill = {
    name: 'weekly',
    description: 'Writes the weekly report',
    instructions: 'Be brief.',
  };
  await arrange(call('skill_manage', { action: 'create', ...skill }), { text: 'It is saved.' });
  await person.startTask('Make a skill');
  await person.sees('It is saved.');
  expect(await device.rpc.skills.list.query()).toContainEqual(
    expect.objectContaining({ name: 'weekly', source: 'user' }),
  );
});

it('suggests a next message, which goes for good when typing starts', async () => {
  const { page } = person;
  const key = 'agent.prompt-suggestions.enabled';
  await device.control('configuration', { namespace: 'feature', key, value: true });
  await expect
    .poll(() => device.rpc.promptSuggestions.getSettings.query())
    .toMatchObject({ isAvailable: true });
  const suggest = (suggestion: string) => ({
    match: 'You predict the user',
    text: JSON.stringify({ suggestion }),
  });
  const offer = page.getByRole('button', { name: /^Use the suggestion/ });

  await arrange({ text: 'The draft is ready.' }, suggest('Make it shorter'));
  await person.startTask('Draft a letter');
  await offer.waitFor();
  await check('suggestion');
  await offer.click();
  expect(await person.composer.inputValue()).toBe('Make it shorter');

  await arrange({ text: 'It is shorter.' }, suggest('Translate it'));
  await page.keyboard.press('Enter');
  await offer.getByText('Translate it').waitFor();
  await page.reload();
  await offer.getByText('Translate it').waitFor();
  await person.composer.fill('N');
  await offer.waitFor({ state: 'hidden' });
  await person.composer.fill('');
  await page.reload();
  await page.getByRole('button', { name: /^Context:/ }).waitFor();
  expect(await offer.count()).toBe(0);
});
