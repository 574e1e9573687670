import { expect, it } from 'vitest';
import { meetPerson } from '../meet-person.ts';
import { TaskFiles } from '../task-files.ts';

// What only a real browser does: its history for undoing, its clipboard, and closing a page.

const person = meetPerson();
const files = new TaskFiles(person);
const read = () => person.composer.inputValue();
const marks = () => person.page.locator('form mark').allInnerTexts();

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) await person.page.keyboard.press(key);
}

it('takes back what was typed, with its mentions', async () => {
  await person.startTask('Hello');
  await person.sees('I am the practice model');
  await files.write('report.md', '# Report');
  await person.composer.click();
  await person.page.keyboard.type('Compare @rep');
  await person.page.getByRole('option').filter({ hasText: 'report.md' }).waitFor();
  await press('Enter');
  await expect.poll(read).toBe('Compare @report.md ');
  await person.page.keyboard.type('with last year');
  await press('Control+z');
  expect(await read()).toBe('Compare @report.md ');
  await press('Control+z', 'Control+z', 'Control+z');
  expect(await read()).toBe('');
  await press(...Array.from({ length: 4 }, () => 'Control+Shift+z'));
  expect(await read()).toBe('Compare @report.md with last year');
  await press('Control+a', 'Control+x', 'Control+v');
  await expect.poll(marks).toEqual(['@report.md']);
});

it('keeps the last word when the page closes', async () => {
  await person.page.keyboard.type(', please');
  await person.page.reload();
  await expect.poll(read).toBe('Compare @report.md with last year, please');
  expect(await marks()).toEqual(['@report.md']);
});

it('writes Arabic from right to left', async () => {
  await person.composer.fill('هل يمكنك؟');
  await press('Enter');
  const question = person.page.getByRole('list', { name: 'Messages' }).getByText('هل يمكنك؟');
  const isMarkLast = await question.evaluate(({ firstChild: text }) => {
    const leftOf = (position: number): number => {
      const range = document.createRange();
      range.setStart(text!, position);
      range.setEnd(text!, position + 1);
      return range.getBoundingClientRect().left;
    };
    return leftOf(8) < leftOf(0);
  });
  expect(isMarkLast).toBe(true);
});
