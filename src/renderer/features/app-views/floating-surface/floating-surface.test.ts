import { expect, it, onTestFinished } from 'vitest';
import { FloatingTaskSubmission } from './task-submission.ts';
import { installFloatingTextSelection } from './text-selection.ts';

it('sends a floating task again under the same id until its content changes', async () => {
  const ids: string[] = [];
  const answers = [{ ok: false }, { ok: true }, { ok: true }, { ok: true }, { ok: false }];
  const submission = new FloatingTaskSubmission({
    async invoke(operation, payload) {
      if (operation === 'submitTask')
        ids.push((payload as { clientRequestId: string }).clientRequestId);
      return answers.shift();
    },
  });
  const task = { prompt: 'Sort my mail', attachments: [], materialIds: [] };
  expect(await submission.submit(task)).toBe(false);
  expect(await submission.submit(task)).toBe(true);
  expect(await submission.submit({ ...task, prompt: 'Sort my mails' })).toBe(false);
  expect([ids[0] === ids[1], ids[1] === ids[2]]).toEqual([true, false]);
});

it('lets the text of a floating surface be selected only in fields and quotes', () => {
  // The test files share one document.
  onTestFinished(() => document.body.replaceChildren());
  document.body.innerHTML =
    '<main><p>Drag me</p><p class="floating-task-quote">Quote</p><input></main>';
  const stop = installFloatingTextSelection(document, () => document.querySelector('main'));
  const mayselect = (selector: string): boolean =>
    document
      .querySelector(selector)!
      .dispatchEvent(new Event('selectstart', { bubbles: true, cancelable: true }));
  expect(['p', '.floating-task-quote', 'input'].map(mayselect)).toEqual([false, true, true]);
  stop();
  expect(mayselect('p')).toBe(true);
});
