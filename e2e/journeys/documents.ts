import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { expectScreenOf, wide } from '../screen-check.ts';
import { TaskFiles } from '../task-files.ts';

// A user who has the built-in skills make documents, looks at them, and finds them again the next day.

const person = meetPerson();
const { device } = person;
const files = new TaskFiles(person);
const expectScreen = expectScreenOf(person);
const names = ['report.docx', 'budget.xlsx', 'slides.pptx', 'terms.pdf'];
const cards = () => person.page.getByRole('list', { name: 'Files', exact: true }).first();
const card = (name: string) => cards().getByRole('listitem').filter({ hasText: name });

function runSkill(verb: string, file: string, input: string | object) {
  const skill = path.extname(file).slice(1);
  const script = path.resolve(`dist/skills/${skill}/scripts/${skill}.mjs`);
  const text = typeof input === 'string' ? input : JSON.stringify(input);
  const command = `node ${script} ${verb} ${file} <<'END'\n${text}\nEND`;
  return { toolCalls: [{ name: 'Bash', input: { command } }] };
}

/** Marks a word as people do: from the blank space before it to the blank space after it. */
async function dragAcross(word: string): Promise<void> {
  await files.panel.locator('iframe[aria-busy=false]').waitFor();
  const { x, y, width, height } = (await files.frame.getByText(word).boundingBox())!;
  const { mouse } = person.page;
  await mouse.move(x - 20, y + height / 2);
  await mouse.down();
  await mouse.move(x + width + 20, y + height / 2, { steps: 5 });
  await mouse.up();
}

it('makes documents, shows them beside the conversation, and follows a change', async () => {
  await person.page.setViewportSize(wide);
  const rows = [
    ['Item', 'Cost'],
    ['Rent', 1200],
    ['Total', '=SUM(B2:B2)'],
  ];
  await device.control('answers', [
    runSkill('create', 'report.docx', '# Sales\n\nUnremarkable'),
    runSkill('create', 'budget.xlsx', { sheets: [{ name: 'Budget', rows }] }),
    runSkill('create', 'slides.pptx', '# Plan for spring\n\n## Next steps\n\n- Hire'),
    runSkill('create', 'legal/terms.pdf', '# Terms'),
    { text: 'All four are ready.' },
    runSkill('edit', 'report.docx', [{ op: 'replace', find: 'Unremarkable', with: 'Excellent' }]),
    { text: 'It sounds better now.' },
  ]);
  await person.startTask('Write a report, a budget, slides and the terms');
  await person.approveUntil('All four are ready.');
  await expect.poll(() => cards().locator('.font-medium').allInnerTexts()).toEqual(names);
  await card('terms.pdf').locator('img').waitFor();

  await card('slides.pptx').getByRole('button').first().click();
  await files.frame.getByText('Plan for spring').waitFor();
  await card('budget.xlsx').getByRole('button').first().click();
  await files.panel.locator('iframe[title="budget.xlsx"][aria-busy=false]').waitFor();
  expect(await files.panel.innerText()).not.toContain('saved without their results');
  await card('report.docx').getByRole('button').first().click();
  await dragAcross('Unremarkable');
  await files.panel.getByText(/Page 1 · Unremarkable$/).waitFor();
  await files.panel.getByLabel('Comment', { exact: true }).fill('Sound more hopeful');
  await person.button('Add to message').click();
  await person.say('Please change this');
  await person.approveUntil('It sounds better now.');
  await files.frame.getByText('Excellent').waitFor();
  const requests = await device.control('requests', { path: '/v1/messages' });
  expect(JSON.stringify(requests)).toContain('Sound more hopeful');
});

it('saves a copy of the changed report', async () => {
  await person.button('Save as').click();
  await person.button('Save').click();
  await person.sees('Saved to');
  const folder = await person.button(/^Open .*folder/).getAttribute('title');
  const copy = readFileSync(path.join(device.home, 'Documents/report.docx'));
  expect(copy.equals(readFileSync(path.join(folder!, 'report.docx')))).toBe(true);
});

it('leads from a card to the file’s place in the tree', async () => {
  await card('terms.pdf').getByRole('button').last().click();
  await person.page.getByRole('menuitem', { name: 'Show in the task’s files' }).click();
  const selected = person.page.getByRole('treeitem', { selected: true });
  expect(await selected.innerText()).toBe('terms.pdf');
  await expectScreen('documents-in-tree');
});

it('lists the documents in the artifact space after a restart', async () => {
  await device.quit();
  await device.startApplication();
  await person.button('Files').click();
  const list = person.page.getByRole('list', { name: 'Files', exact: true });
  await expect
    .poll(async () => (await list.locator('button .font-medium').allInnerTexts()).toSorted())
    .toEqual(names.toSorted());
});
