import { screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { CodedError } from '#shared/errors.ts';
import BackgroundTaskView from './background-task-view.tsx';
import { testScope as scope, testSnapshot, testTaskId as taskId } from './test-task.ts';

const task = {
  ref: { id: taskId },
  title: 'Report',
  status: 'idle' as const,
  isPinned: false,
  unreadCount: 2,
  createdAt: new Date().toISOString(),
};

async function open(procedures: TestProcedures) {
  localStorage.clear();
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(400);
  vi.spyOn(document, 'hasFocus').mockReturnValue(true);
  onTestFinished(() => void vi.restoreAllMocks());
  return renderScreen(<BackgroundTaskView view={{ type: 'background-task', taskId }} />, {
    'cloudTasks.contextChanges': async function* () {
      yield { ready: true, scope, place: { kind: 'this-computer' } };
    },
    'cloudTasks.task': () => task,
    'cloudTasks.closeTask': () => {},
    ...procedures,
  });
}

it('shows a task with its files, and continues it', async () => {
  const markRead = vi.fn<(input: object) => void>();
  const continueTask = vi.fn<(input: object) => object>(() => ({ state: 'accepted' }));
  const openOutput = vi.fn<(input: object) => object>(() => ({}));
  const file = { resourceId: 'f', actionCapabilityId: 'right', name: 'report.pdf', size: 2048 };
  const answer = [{ type: 'text' as const, partId: 'p', text: 'The report is ready.' }];
  const { user } = await open({
    'cloudTasks.openTask': () =>
      testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed', answer }]),
    'cloudTasks.markRead': markRead,
    'cloudTasks.continueTask': continueTask,
    'cloudTasks.listOutputs': () => [file],
    'cloudTasks.openOutput': openOutput,
  });
  await screen.findByRole('heading', { name: 'Report' });
  await screen.findByText('The report is ready.');
  screen.getByText('In the background on this computer');
  await waitFor(() => expect(markRead).toHaveBeenCalledOnce());

  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Shorter{Enter}');
  await waitFor(() =>
    expect(continueTask.mock.lastCall?.[0]).toMatchObject({ scope, taskId, text: 'Shorter' }),
  );
  await user.click(screen.getByRole('button', { name: 'Files of this task' }));
  await user.click(await screen.findByRole('button', { name: /^Open report\.pdf/ }));
  const { name: _name, size: _size, ...named } = file;
  await waitFor(() => expect(openOutput.mock.lastCall?.[0]).toEqual({ scope, taskId, ...named }));
});

it('says why a task cannot be shown, and tries again', async () => {
  let isThere = false;
  const load = () => {
    if (!isThere) throw new CodedError('NOT_FOUND', { details: { cloudErrorCode: 'NOT_FOUND' } });
    return testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed' }]);
  };
  const { user } = await open({ 'cloudTasks.openTask': load, 'cloudTasks.refreshTask': load });
  await screen.findByText('This task no longer exists.');
  isThere = true;
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  expect(await screen.findByText('Write a report')).toBeDefined();
});
