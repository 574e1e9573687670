import { expect, it, onTestFinished } from 'vitest';
import { silentLogger as log } from '#shared/logger.ts';
import { eventually } from '#test/eventually.ts';
import { FloatingTaskSubmission } from './floating-surface/task-submission.ts';
import { installFloatingTextSelection } from './floating-surface/text-selection.ts';
import { pollArtifactSnapshot } from './lower-half/artifact-snapshot-poller.ts';
import { seedLowerHalfLayout } from './lower-half/layout-seeding.ts';
import { appSurfaceKeysOf } from './lower-half/surface-keys.ts';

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

it('adds new modules to a stored layout and leaves a complete one alone', () => {
  const one = seedLowerHalfLayout(undefined, [{ id: 'a' }]);
  expect(one).toMatchObject({ root: { activeModuleId: 'a' }, chrome: { showTabBar: false } });
  expect(seedLowerHalfLayout(one, [{ id: 'a' }])).toBe(one);
  const two = seedLowerHalfLayout(one, [{ id: 'b' }, { id: 'a' }]);
  expect(two.root?.moduleIds).toEqual(['a', 'b']);
  expect(seedLowerHalfLayout(undefined, []).root?.activeModuleId).toBeNull();
});

it('names the views of an application by their module', () => {
  const config = { appId: 'notes', sessionId: '' };
  expect(appSurfaceKeysOf('scope', { id: 'm', config })).toMatchObject({
    viewId: 'scope:m:view',
    sessionId: 'scope:m:session',
  });
  expect(appSurfaceKeysOf('scope', { id: 'm' })).toBeUndefined();
});

it('keeps polling after a failure, and drops an answer for an earlier identity', async () => {
  let calls = 0;
  let isCurrent = true;
  const seen: number[] = [];
  const stop = pollArtifactSnapshot({
    chatId: 'chat',
    subChatId: 'sub',
    async query() {
      calls += 1;
      if (calls === 1) throw new Error('busy');
      if (calls === 3) isCurrent = false;
      return { files: [calls], presentedPaths: [] };
    },
    isCurrent: () => isCurrent,
    onSnapshot: ({ files }) => seen.push(...files),
    log,
    intervalMs: 1,
  });
  await eventually(() => calls).toBe(3);
  expect(seen).toEqual([2]);
  stop();
});
