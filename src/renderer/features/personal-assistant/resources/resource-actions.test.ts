import { expect, it, vi } from 'vitest';
import { ResourceActions } from './resource-actions.ts';

function setUp() {
  const events: string[] = [];
  let isCurrent = true;
  const actions = new ResourceActions({
    track: (_event, { action, result = 'clicked' }) => events.push(`${action} ${result}`),
    isCurrent: () => isCurrent,
  });
  return { actions, events, leave: () => void (isCurrent = false) };
}

const removal = { key: 'task:1', action: 'task_remove' };

it('runs one action for each resource, and succeeds only if the change can be seen', async () => {
  const { actions, events } = setUp();
  const perform = vi.fn<() => Promise<void>>(() => Promise.resolve());
  const verify = vi.fn<() => Promise<void>>(() => Promise.resolve());
  const run = () => actions.runAssistantResourceAction({ ...removal, perform, verify });
  expect(await Promise.all([run(), run()])).toEqual([true, false]);
  expect(perform).toHaveBeenCalledOnce();

  verify.mockRejectedValueOnce(new Error('Assistant task is still present'));
  expect(await run()).toBe(false);
  expect(actions.getState()).toEqual({ running: new Set(), hasFailed: true });
  // The list is read once more, so that it shows what is really there.
  expect(verify).toHaveBeenCalledTimes(3);
  expect(events).toEqual([
    'task_remove clicked',
    'task_remove success',
    'task_remove clicked',
    'task_remove failed',
  ]);
});

it('drops the result after a switch of the account', async () => {
  const { actions, events, leave } = setUp();
  const verify = vi.fn<() => Promise<void>>();
  const perform = () => Promise.resolve(leave());
  expect(await actions.runAssistantResourceAction({ ...removal, perform, verify })).toBe(false);
  expect(verify).not.toHaveBeenCalled();
  expect(events).toEqual(['task_remove clicked']);
});
