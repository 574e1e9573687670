import { existsSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { createPdf, createPicture } from '../sample-documents.ts';
import { expectScreenOf, wide } from '../screen-check.ts';

// A user who finds yesterday's documents, uploads more, and starts new tasks from them.

const person = meetPerson();
const { device } = person;
const expectScreen = expectScreenOf(person);
const list = () => person.page.getByRole('list', { name: 'Files', exact: true });
const row = (name: string) =>
  list()
    .getByRole('listitem')
    .filter({ has: person.page.getByText(name, { exact: true }) });
const readNames = () => list().locator('button .font-medium').allInnerTexts();
const openSpace = () => person.button('Files').click();
const write = (name: string, content: string) => ({
  toolCalls: [{ name: 'Write', input: { file_path: name, content } }],
});

async function choose(name: string, action: string): Promise<void> {
  await person.button(`Actions for ${name}`).click();
  await person.page.getByRole('menuitem', { name: action }).click();
}

async function upload(name: string, content: string | Uint8Array): Promise<void> {
  const file = path.join(device.home, name);
  writeFileSync(file, content);
  await person.page.locator('input[type=file]').first().setInputFiles(file);
}

it('finds what the agent made, and the favourites, after a restart', async () => {
  await person.page.setViewportSize(wide);
  await openSpace();
  await person.sees('No files yet');
  await device.control('answers', [
    write('report.md', '# Sales rose\n'),
    write('budget.csv', 'item,cost\nrent,900\n'),
    { text: 'Both are ready.' },
  ]);
  await person.startTask('Write a report and a budget');
  await person.button('Approve for this task').click();
  await person.sees('Both are ready.');
  await openSpace();
  await row('report.md').getByRole('button', { name: 'Add to favourites' }).click();
  await person.button('Remove from favourites').waitFor();

  await device.quit();
  await device.startApplication();
  await person.page.setViewportSize(wide);
  await openSpace();
  await expect.poll(readNames).toEqual(['budget.csv', 'report.md']);
  await person.button('Favourites').click();
  await expect.poll(readNames).toEqual(['report.md']);
  await person.button('My files').click();
  await person.page.getByRole('searchbox', { name: 'Search by name' }).fill('BUDG');
  await expect.poll(readNames).toEqual(['budget.csv']);
  await person.page.getByRole('searchbox', { name: 'Search by name' }).fill('');
});

it('uploads files without overwriting, and shows them with thumbnails', async () => {
  await upload('notes.md', '# First notes');
  await row('notes.md').waitFor();
  await upload('notes.md', '# Second notes');
  await upload('photo.png', await createPicture());
  await upload('terms.pdf', await createPdf({ pages: 1 }));
  await row('photo.png').locator('img').waitFor();
  await expect
    .poll(readNames)
    .toEqual(expect.arrayContaining(['terms.pdf', 'notes.md', 'notes (2).md']));
  await person.page.getByRole('checkbox', { name: 'Select photo.png' }).check();
  await expectScreen('artifact-space');
  await person.button('Clear selection').click();

  await row('notes (2).md').getByText('notes (2).md').click();
  await person.page.getByRole('heading', { name: 'Second notes' }).waitFor();
  await expectScreen('artifact-detail');
});

it('starts a task from an open file, and from a selection', async () => {
  await device.control('answers', [{ text: 'The notes are short.' }]);
  await person.say('Summarise this');
  await person.sees('The notes are short.');
  await person.page.getByRole('list', { name: 'Messages' }).getByText('notes (2).md').waitFor();

  await openSpace();
  await person.page.getByRole('checkbox', { name: 'Select report.md' }).check();
  await person.page.getByRole('checkbox', { name: 'Select notes.md' }).check();
  await person.button('Use in a new task').click();
  await person.page.getByRole('form').getByText('report.md').waitFor();
  await device.control('answers', [{ text: 'They agree.' }]);
  await person.say('Compare these');
  await person.sees('They agree.');
  expect(await person.page.getByRole('list', { name: 'Messages' }).innerText()).toMatch(
    /notes\.md[^]*report\.md/,
  );
});

it('uploads a copy of a local file, deletes the original, and goes to a source task', async () => {
  const { items } = await device.rpc.artifactSpace.listLocal.query({
    request: { query: 'budget' },
  });
  await openSpace();
  await choose('budget.csv', 'Upload a copy to your account');
  await expect.poll(() => row('budget.csv').count()).toBe(2);
  await row('budget.csv').filter({ hasText: 'On this computer' }).getByRole('checkbox').check();
  await person.button('Delete').click();
  await expectScreen('artifact-removal', { isPopup: true });
  await person.page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect
    .poll(() => row('budget.csv').allInnerTexts())
    .toEqual([expect.stringContaining('In your account')]);
  expect(existsSync(items[0]!.localPath!)).toBe(false);
  expect(existsSync(path.join(device.home, '.local/share/Trash/files/budget.csv'))).toBe(true);

  await choose('report.md', 'Go to task');
  await person.sees('Both are ready.');
});

it('uploads a copy of the file that a viewer shows', async () => {
  await openSpace();
  await row('report.md').getByText('report.md').click();
  await person.button('Upload a copy to your account').click();
  await person.button('Show progress').click();
  await expect.poll(() => row('report.md').filter({ hasText: 'In your account' }).count()).toBe(1);
});
