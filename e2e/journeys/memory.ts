import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { useOpenCode } from '../opencode.ts';
import { suggestSkill } from '../suggest-skill.ts';

const person = meetPerson();
const { device } = person;
const { awareness, chats, engines } = device.rpc;

const fact = '我喜欢喝绿茶';
const remember = { action: 'add', target: 'user', content: fact };
const gatewayTool = (name: string): string => `mcp__nk-builtin__${name}`;

/** Returns the id of the open task. */
function readTaskId(): string {
  return new URLSearchParams(person.page.url().split('?').at(-1)).get('chatId')!;
}

async function readRequests(): Promise<string[]> {
  const requests = await device.control('requests', { path: '/v1/messages' });
  return (requests as { body: { tools?: unknown } }[])
    .filter(({ body }) => body.tools)
    .map(({ body }) => JSON.stringify(body));
}

it('remembers in one task what the user has said in another', async () => {
  await device.control('answers', [
    { toolCalls: [{ name: gatewayTool('memory'), input: remember }] },
    { text: 'I will remember it.' },
  ]);
  await person.startTask(`你好！${fact}`);
  await person.sees('I will remember it.');
  await person.button(`Remembered ${fact}`).waitFor();
  await person.button('View memory').waitFor();
  expect(await awareness.listEntries.query()).toMatchObject([
    { text: fact, source: { name: expect.any(String) } },
  ]);

  await device.control('answers', [
    { toolCalls: [{ name: gatewayTool('memory_search'), input: { query: '绿茶' } }] },
    { text: 'Green tea, of course.' },
  ]);
  await person.startTask('What do I drink?');
  await person.sees('Green tea, of course.');
  const [question, answer] = (await readRequests()).slice(-2);
  expect(question).toContain(fact);
  expect(answer).toMatch(/USER\.md.{1,100}绿茶/);
});

it('tells the agent once that the user has edited a file by hand', async () => {
  const [, directory] = /Contents of (\S+)SOUL\.md/.exec((await readRequests()).at(-1)!)!;
  writeFileSync(path.join(directory!, 'AGENTS.md'), 'Answer in rhymes');
  for (const answer of ['Tea for me', 'And for thee']) {
    await device.control('answers', [{ text: answer }]);
    await person.say('Tea or coffee?');
    await person.sees(answer);
    expect((await readRequests()).at(-1)!.split('Answer in rhymes')).toHaveLength(2);
  }
});

it('offers the same memory on another engine', async (context) => {
  const modelKey = await useOpenCode(person, context);
  const input = { action: 'add', target: 'memory', content: 'Meetings end at five' };
  await device.control('answers', [
    { toolCalls: [{ name: 'nk-builtin_memory', input }] },
    { text: 'Noted for later.' },
  ]);
  await person.startTask('Our meetings end at five');
  await person.page.getByText('Noted for later.').last().waitFor({ timeout: 90_000 });
  expect((await readRequests()).some((request) => request.includes(fact))).toBe(true);
  expect(await awareness.listEntries.query()).toHaveLength(2);
  await engines.choose.mutate({ modelKey, engine: 'dovri-cli' });
}, 180_000);

it('shows the user what is remembered, who remembered it, and lets them correct it', async () => {
  const { page } = person;
  await person.openSettings('Memory');
  const about = page.getByRole('list', { name: 'About you' });
  await about.getByText(fact, { exact: true }).waitFor();
  await about.getByRole('button', { name: /^From “/ }).waitFor();
  await person.button(`Edit “${fact}”`).click();
  await page.getByRole('textbox', { name: /remember/ }).fill('我只喝绿茶');
  await person.button('Save').click();
  await about.getByText('我只喝绿茶').waitFor();
  await person.button('Add').click();
  await page.getByRole('textbox', { name: /remember/ }).fill('Lives in Lima');
  await person.button('Save').click();
  await person.button('Delete “Lives in Lima”').click();
  await person.button('Delete').click();
  await about.getByText('Lives in Lima').waitFor({ state: 'hidden' });
  await person.button('More options').click();
  await page.getByRole('menuitem', { name: 'Export…' }).click();
  await person.button('Save').click();
  await person.sees('Memory exported');

  await page.getByRole('tab', { name: 'Instructions' }).click();
  const instructions = page.getByRole('textbox', { name: 'Always follow these instructions' });
  expect(await instructions.inputValue()).toBe('Answer in rhymes');
  await instructions.fill('Answer in one sentence');
  await person.button('Save').click();
  await person.sees(/^Saved\./);
  await device.control('answers', [{ text: 'Noted.' }]);
  await person.startTask('Anything new?');
  await person.sees('Noted.');
  const request = (await readRequests()).at(-1)!;
  expect(request).toContain('Answer in one sentence');
  expect(request).toContain('我只喝绿茶');
  expect(request).not.toContain('Lives in Lima');
});

it('writes a suggested skill in a copy of the task that it comes from', async () => {
  const { subChats } = (await chats.get.query({ id: readTaskId() }))!;
  suggestSkill(device, subChats[0]!.id, 'short-answers');
  await person.page.reload();
  await person.sees(/It could become the skill “short-answers”/);
  await person.button('1 skill suggestion').click();
  await device.control('answers', [{ text: 'The skill is written.' }]);
  await person.button('Create the skill').click();
  await person.sees('The skill is written.');
  const request = (await readRequests()).at(-1);
  expect(request).toContain('Anything new?');
  expect(request).toContain('short-answers');
  await person.page.goBack();
  await person.sees('Started in a task');
  await person.button('1 skill suggestion').waitFor({ state: 'hidden' });
});

it('tells another identity nothing of it', async () => {
  await person.workAs('Harbour Studio');
  await person.button(/^Account:.*Harbour Studio/).waitFor();
  await device.control('answers', [{ text: 'I do not know yet.' }]);
  await person.startTask('What do I drink?');
  await person.sees('I do not know yet.');
  expect((await readRequests()).at(-1)).not.toContain('绿茶');
  expect(await awareness.listEntries.query()).toEqual([]);
});
