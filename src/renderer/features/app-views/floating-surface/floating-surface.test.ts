import { expect, it, onTestFinished, vi } from 'vitest';
import { validateTaskFileDrop } from './file-drop.ts';
import { FloatingTaskSubmission } from './task-submission.ts';
import { installFloatingTextSelection } from './text-selection.ts';

it('sends a floating task again under the same id until it has arrived or changed', async () => {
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
  expect(await submission.submit(task)).toBe(false);
  expect(await submission.submit({ ...task, prompt: 'Sort my mails' })).toBe(false);
  expect(ids[1]).toBe(ids[0]);
  expect(new Set(ids).size).toBe(3);
});

it('takes up to 20 local files for a task, each once', async () => {
  vi.stubGlobal('shell', { pathOf: async ({ name }: File) => (name ? `/home/${name}` : null) });
  onTestFinished(() => void vi.unstubAllGlobals());
  const files = Array.from({ length: 21 }, (_each, index) => new File(['x'], `${index}.png`));
  const taken = await validateTaskFileDrop([files[0]!, files[1]!, files[0]!]);
  expect(taken.map(({ path }) => path)).toEqual(['/home/0.png', '/home/1.png']);
  expect(await validateTaskFileDrop(files.slice(0, 20), taken)).toHaveLength(20);
  const wrongNumber = 'A task requires between 1 and 20 local files';
  await expect(validateTaskFileDrop([])).rejects.toThrow(wrongNumber);
  await expect(validateTaskFileDrop(files)).rejects.toThrow(wrongNumber);
  await expect(validateTaskFileDrop(files.slice(1), taken)).rejects.toThrow(wrongNumber);
  const fromWebsite = [new File(['x'], '')];
  await expect(validateTaskFileDrop(fromWebsite)).rejects.toThrow('requires a local file');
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
