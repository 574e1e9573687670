import { copyFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Locator } from 'playwright-core';
import { expect, it } from 'vitest';
import { listFiles } from '../listed-files.ts';
import { meetPerson } from '../meet-person.ts';

// A user who relies on being asked before anything changes.

const person = meetPerson();
const { device } = person;

const callTool = (name: string, input: object) => ({ toolCalls: [{ name, input }] });
const card = (name?: string): Locator => person.page.getByRole('alertdialog', { name });
const inHome = (name: string): string => path.join(device.home, name);

async function lastModelRequests(): Promise<string> {
  return JSON.stringify(await device.control('requests', { path: '/v1/messages' }));
}

function findInHome(ending: string): string {
  return listFiles(device.home).find((file) => file.endsWith(ending))!;
}

it('denies with the typed words when Ctrl+Enter is pressed under an approval', async () => {
  const input = {
    command: 'sort -o ~/sorted.txt /etc/hostname',
    description: 'Save a sorted list',
  };
  await device.control('answers', [callTool('Bash', input), { text: 'Understood' }]);
  await person.startTask('Sort it');
  await card('Run a command on your computer').waitFor();
  await person.composer.fill('No, do not do that');
  await person.page.keyboard.press('Control+Enter');
  await person.sees('Understood');
  expect(existsSync(inHome('sorted.txt'))).toBe(false);
  expect(await lastModelRequests()).toContain('No, do not do that');
  expect(await person.composer.inputValue()).toBe('');
});

it('takes what is typed under a question as the answer', async () => {
  await person.startTask('Ask me something');
  await card().getByText('What shall we try next?').waitFor();
  await person.page.keyboard.type('A poem\n');
  await person.sees('Thank you. I was told:');
  expect(await person.reads()).toMatch(/I was told:[^]*A poem/);
});

it('says "Replace" and shows the difference before a file is overwritten', async () => {
  const file = inHome('prices.txt');
  writeFileSync(file, 'Tea 2\nCoffee 3\n');
  await device.control('answers', [
    callTool('Read', { file_path: file }),
    callTool('Write', { file_path: file, content: 'Tea 2\nCoffee 4\n' }),
    { text: 'Updated' },
  ]);
  await person.startTask('Raise the price');
  await person.button('Approve').click();
  const approval = card('Replace “prices.txt”');
  await approval.waitFor();
  expect(await approval.innerText()).toMatch(/-Coffee 3\s+\+Coffee 4[^]*in your home folder/);
  await person.button('Approve').click();
  await person.sees('Updated');
  expect(await person.reads()).toMatch(/Replaced\s+prices.txt/);
});

it('reads a workbook in the task folder without asking', async () => {
  await device.control('answers', [
    callTool('Write', { file_path: 'costs.csv', content: 'Item,Price\nStapler,12\n' }),
    { text: 'Saved' },
  ]);
  await person.startTask('Save the costs');
  await person.button('Approve').click();
  await person.sees('Saved');
  const runScript = (args: string) =>
    callTool('Bash', { command: `node ${findInHome('skills/xlsx/scripts/xlsx.mjs')} ${args}` });
  await device.control('answers', [
    runScript(`create costs.xlsx <<< '{"sheets":[{"name":"costs","csv":"costs.csv"}]}'`),
    runScript('read costs.xlsx'),
    { text: 'I have read it' },
  ]);
  await person.say('Convert and read it');
  await card().waitFor();
  await person.button('Approve').click();
  await person.sees('I have read it');
  expect(await lastModelRequests()).toContain('2,Stapler,12');
});

it('asks once for a letter, although the agent also corrects it and looks at its pages', async () => {
  // The first task installs the skills.
  await device.control('answers', [{ text: 'Good morning' }]);
  await person.startTask('Hello');
  await person.sees('Good morning');
  const script = `node ${findInHome('skills/docx/scripts/docx.mjs')}`;
  const runCommand = (command: string) => callTool('Bash', { command });
  await device.control('answers', [
    runCommand(`${script} create letter.docx --header Acme <<'END'\nDear **Ann**\nEND`),
    runCommand(`${script} edit letter.docx <<< '[{"op":"replace","find":"Ann","with":"Anne"}]'`),
    runCommand(`${script} read letter.docx`),
    runCommand(`${script} render letter.docx`),
    { text: 'The letter is ready' },
  ]);
  await person.say('Write to Ann');
  const approval = card('Create “letter.docx”');
  await approval.waitFor();
  expect(await approval.innerText()).toMatch(/Header: Acme\s+Dear Ann[^]*in the task folder/);
  expect(await approval.innerText()).not.toContain('docx.mjs');
  await person.button('Approve for this task').click();
  await person.page.getByText('The letter is ready').waitFor({ timeout: 60_000 });
  expect(await lastModelRequests()).toContain('[1] Dear Anne');
  const files = person.page.getByRole('list', { name: 'Files', exact: true });
  expect(await files.getByRole('listitem').allInnerTexts()).toEqual([
    expect.stringContaining('letter.docx'),
  ]);
});

it('reads an attached document unasked, and shows what a corrected copy changes', async () => {
  const letter = inHome('sent.docx');
  copyFileSync(findInHome('/letter.docx'), letter);
  const script = `node ${findInHome('skills/docx/scripts/docx.mjs')}`;
  const edit = '[{"op":"replace","find":"Anne","with":"Annette"}]';
  await device.control('answers', [
    callTool('Bash', { command: `${script} read ${letter}` }),
    callTool('Bash', { command: `${script} edit ${letter} --to corrected.docx <<< '${edit}'` }),
    { text: 'The name is right now' },
  ]);
  await person.button('New task').click();
  await person.page.locator('input[type=file]').setInputFiles(letter);
  await person.say('Her name is Annette');
  const approval = card('Create “corrected.docx”');
  await approval.waitFor();
  expect(await approval.innerText()).toMatch(/-Anne\s+\+Annette/);
  expect(await lastModelRequests()).toContain('[1] Dear Anne');
  await person.button('Approve').click();
  await person.sees('The name is right now');
});

it('asks once for changes of two letters in one command, and shows no code', async () => {
  await device.control('answers', [{ text: 'Good evening' }]);
  await person.startTask('Hello again');
  await person.sees('Good evening');
  const script = `node ${findInHome('skills/docx/scripts/docx.mjs')}`;
  const names = ['Jo', 'Kim'];
  const runAll = (write: (name: string) => string) =>
    callTool('Bash', { command: names.map((name) => `${script} ${write(name)}`).join('\n') });
  const change = JSON.stringify([{ op: 'replace', find: 'Dear', with: 'Hello' }]);
  await device.control('answers', [
    runAll((name) => `create "To ${name}.docx" <<'END'\nDear ${name}\nEND`),
    { text: 'Both are written' },
    runAll((name) => `edit "To ${name}.docx" <<< '${change}'`),
    runAll((name) => `read "To ${name}.docx"`),
    { text: 'Both are friendlier' },
  ]);
  const approval = card('Write 2 documents');
  await person.say('Write to Jo and Kim');
  await approval.waitFor();
  expect(await approval.innerText()).toMatch(/To Jo.docx\s+\+Dear Jo\s+To Kim.docx\s+\+Dear Kim/);
  await person.button('Approve').click();
  await person.sees('Both are written');
  await person.say('Make them friendlier');
  await approval.waitFor();
  expect(await approval.innerText()).not.toContain('docx.mjs');
  await person.button('Approve').click();
  await person.sees('Both are friendlier');
  expect(await lastModelRequests()).toMatch(/\[1\] Hello Jo[^]*\[1\] Hello Kim/);
});

it('asks once for eight letters from a template that was pasted', async () => {
  const buffer = readFileSync(findInHome('/letter.docx'));
  const names = ['Ann', 'Bob', 'Cem', 'Dana', 'Eva', 'Finn', 'Gül', 'Hana'];
  await person.button('New task').click();
  // Without a path of its own, the file is stored with the uploads of the task.
  const file = { name: 'template.docx', mimeType: 'application/octet-stream', buffer };
  await person.page.locator('input[type=file]').setInputFiles(file);
  const findUpload = () => listFiles(device.home).find((each) => /uploads\/.*template/.test(each));
  await expect.poll(findUpload).toBeDefined();
  const script = `node ${findInHome('skills/docx/scripts/docx.mjs')}`;
  const commands = [
    'date',
    `${script} read ${findUpload()}`,
    ...names.map((name) => {
      const edit = JSON.stringify([{ op: 'replace', find: 'Anne', with: name }]);
      return `${script} edit ${findUpload()} --to "Letter to ${name}.docx" <<< '${edit}'`;
    }),
  ];
  await device.control('answers', [
    ...commands.map((command) => callTool('Bash', { command })),
    { text: 'All are written' },
  ]);
  await person.say('Write to all eight');
  await card('Create “Letter to Ann.docx”').waitFor();
  await person.button('Approve for this task').click();
  await person.sees('All are written');
  expect(names.filter((name) => !findInHome(`/Letter to ${name}.docx`))).toEqual([]);
});

it('warns before "Try again" repeats a change, and keeps the record of the first run', async () => {
  const file = inHome('log.txt');
  await person.startTask(`Run echo x >> ${file}`);
  await person.button('Approve').click();
  await person.sees('The command ran');
  await person.button('Try again').click();
  await card('Repeat these changes?').waitFor();
  await person.button('Cancel').click();
  expect(await person.reads()).toContain('The command ran');
  expect(readFileSync(file, 'utf8')).toBe('x\n');

  await person.button('Try again').click();
  await person.button('Try again anyway').click();
  await person.button('Approve').click();
  await expect.poll(() => person.reads()).toMatch(/The command ran[^]*The command ran/);
  expect(readFileSync(file, 'utf8')).toBe('x\nx\n');
});

it('turns full access on only with "Allow full access"', async () => {
  const menu = person.page.getByRole('button', { name: /^Permissions/ });
  const choose = async (name: string): Promise<void> => {
    await menu.click();
    await person.page.getByRole('menuitemcheckbox', { name }).click();
  };
  await choose('Full access');
  await card().getByText('all tasks, including those that are running').waitFor();
  await person.button('Cancel').click();
  expect((await device.rpc.agent.getMode.query()).mode).toBe('request_approval');

  await choose('Full access');
  await person.button('Allow full access').click();
  await menu.getByText('Full access').waitFor();
  expect((await device.rpc.agent.getMode.query()).mode).toBe('full_access');
  await choose('Ask first');
  await menu.getByText('Ask first').waitFor();
});

it('keeps the plan in view, and stops the turn with Esc', async () => {
  const todos = [
    { content: 'Collect the figures', activeForm: 'Collecting', status: 'completed' },
    { content: 'Write the report', activeForm: 'Writing', status: 'in_progress' },
  ];
  const lines = Array.from({ length: 10_000 }, (_, index) => `- [ ] Item ${index}\n`);
  await device.control('answers', [callTool('TodoWrite', { todos }), { text: lines, pause: 25 }]);
  await person.startTask('Make a long list');
  await person.sees(/Item [6-9]\d/);
  const plan = person.page.getByRole('region', { name: 'Plan' });
  await plan.getByText('Write the report').waitFor();
  await person.page.keyboard.press('Escape');
  await person.button('Stop').waitFor({ state: 'hidden' });
  await person.sees('Stopped');
  expect(await plan.count()).toBe(0);
});

it.each([170, 365])('opens a search result at paragraph %i of a long answer', async (index) => {
  const word = `walnut${index}`;
  const paragraphs = Array.from({ length: 600 }, (_, each) => `Paragraph ${each}.`);
  const text = paragraphs.with(index, `The **${word}** is [here](https://a.example).`).join('\n\n');
  await device.control('answers', [{ text }]);
  await person.startTask('Count');
  await person.sees('Paragraph 599.');
  await person.button('Stop').waitFor({ state: 'hidden' });
  await person.button('New task').click();
  await person.page.keyboard.press('Control+k');
  await person.page.getByRole('combobox').fill(word);
  await person.page.getByRole('option', { name: `The ${word} is here.` }).click();
  const readVisibleHighlights = (): string[] =>
    [...(CSS.highlights.get('search-match') ?? [])].flatMap((range) => {
      const { top } = (range as Range).getBoundingClientRect();
      return top > 100 && top < window.innerHeight - 150 ? [(range as Range).toString()] : [];
    });
  await expect.poll(() => person.page.evaluate(readVisibleHighlights)).toEqual([word]);
});

it('shows that a command did not run when the task was stopped at its approval', async () => {
  await device.control('answers', [callTool('Bash', { command: 'touch never.txt' })]);
  await person.startTask('Make a file that I do not want');
  await person.button('Approve').waitFor();
  await person.button('Stop').click();
  await person.sees('Not run');
  expect(await person.reads()).not.toContain('Running a command');
});
