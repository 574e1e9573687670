import { screen, waitFor, within } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { sourceOfAnswer } from '#renderer/platform/annotations/answer-source.ts';
import { toAnnotation } from '#renderer/platform/annotations/reference.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { CodedError } from '#shared/errors.ts';
import BackgroundTaskView from './background-task-view.tsx';
import { cloudTasksContribution } from './contribution.ts';
import { testScope as scope, testSnapshot, testTaskId as taskId } from './test-task.ts';

// The test DOM reports no drawing.
vi.mock('#renderer/platform/desktop/first-drawing.ts', () => ({
  afterFirstDrawing(work: () => void) {
    work();
    return () => {};
  },
}));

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
    'cloudTasks.createAttempts': () => ({ scope, items: [], nextCursor: null }),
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
  await commandRegistry.execute(RENDERER_COMMANDS.CONVERSATION_FIND);
  await user.type(await screen.findByRole('textbox', { name: 'Find in this task' }), 'report');
  await screen.findByText('2 of 2');
  await user.keyboard('{Escape}');
  screen.getByText('In the background');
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

it('lets the user choose another model when that of the task is gone', async () => {
  let modeId = 'gone';
  const act = vi.fn<(action: object) => object>((action) => {
    if ('modeId' in action) modeId = String(action.modeId);
    return { scope, delivery: 'accepted' };
  });
  const { user } = await open({
    'cloudTasks.task': () => ({ ...task, modeId }),
    'cloudTasks.openTask': () => testSnapshot([]),
    'cloudTasks.models': () => [
      { mode: 'large', name: 'Large', is_default: true, thinking_levels: [] },
      { mode: 'small', name: 'Small', is_default: false, thinking_levels: [] },
    ],
    'cloudTasks.sidebarAction': act,
  });
  await user.click(await screen.findByRole('button', { name: 'Model: No longer available' }));
  await user.click(await screen.findByRole('menuitemcheckbox', { name: 'Small' }));
  const choice = { kind: 'choose-model', scope, taskId, modeId: 'small' };
  await waitFor(() => expect(act.mock.lastCall?.[0]).toEqual(choice));
  await screen.findByRole('button', { name: 'Model: Small' });
});

it('offers a next message until the user writes one', async () => {
  const answer = [{ type: 'text' as const, partId: 'p', text: 'Here it is.' }];
  const dismiss = vi.fn<(input: object) => void>();
  const { user } = await open({
    'cloudTasks.openTask': () =>
      testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed', answer }]),
    'cloudTasks.suggestMessage': () => (dismiss.mock.lastCall ? null : 'Make it shorter'),
    'cloudTasks.dismissSuggestion': dismiss,
  });
  await user.click(await screen.findByRole('button', { name: /Make it shorter/ }));
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  expect(box.value).toBe('Make it shorter');
  await waitFor(() => expect(dismiss.mock.lastCall?.[0]).toEqual({ scope, taskId }));
  await user.clear(box);
  expect(screen.queryByRole('button', { name: /Make it shorter/ })).toBeNull();
});

it('saves a file that the conversation names, and lists the files if it could be another one', async () => {
  const file = { resourceId: 'f', actionCapabilityId: 'right', name: 'report.pdf', size: 2048 };
  const path = `/workspace/${taskId}/work/output/report.pdf`;
  const answer = [{ type: 'resource' as const, partId: 'r', resourceId: path, name: file.name }];
  const files = [file];
  const download = vi.fn<(input: object) => object>(() => ({ status: 'cancelled' }));
  const { user } = await open({
    'cloudTasks.openTask': () =>
      testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed', answer }]),
    'cloudTasks.listOutputs': () => files,
    'cloudTasks.downloadOutput': download,
  });
  const save = await screen.findByRole('button', { name: 'Save report.pdf as…' });
  await user.click(save);
  await waitFor(() =>
    expect(download.mock.lastCall?.[0]).toMatchObject({ taskId, actionCapabilityId: 'right' }),
  );
  files.push({ ...file, resourceId: 'other' });
  await user.click(save);
  await screen.findByRole('dialog', { name: 'Files of this task' });
  expect(download).toHaveBeenCalledOnce();
});

it('opens a file of another computer, and keeps the task’s name when it is deleted there', async () => {
  const computer = { deviceId: 'desk', name: 'Desk', isOnline: true };
  const directory = new Emitter<object[]>();
  let tasks: object[] = [{ ...task, computer }];
  const call = {
    type: 'tool-invocation' as const,
    partId: 'w',
    toolCallId: 'w',
    toolName: 'Write',
    state: 'success' as const,
    toolInputText: '{"file_path":"sub/the plan.md"}',
  };
  const resourceId = 'dovri-artifact://ws_1/sub/the%20plan.md';
  const link = { type: 'resource' as const, partId: 'r', resourceId, name: 'sub/the plan.md' };
  const findTask = vi.fn<() => never>(() => {
    throw new CodedError('NOT_FOUND');
  });
  const load = () =>
    testSnapshot([{ id: 'one', question: 'Plan', state: 'completed', answer: [call, link] }]);
  const copyFile = vi.fn<(input: object) => string>(() => {
    throw new CodedError('METADATA_COMPUTER_OFFLINE');
  });
  const saveAs = vi.fn<(file: object) => object>(() => {
    return { state: 'saved', filePath: '/home/the plan.md' };
  });
  const Viewer = ({ file }: FileViewerProps) => <p>Content of {file.path}</p>;
  const title = 'viewer.source' as const;
  const fileViewers = [{ id: 'test', title, extensions: [], fallback: true, component: Viewer }];
  onTestFinished(contributionRegistry.register(cloudTasksContribution));
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', fileViewers }));
  const { user } = await open({
    'cloudTasks.openTask': load,
    'cloudTasks.refreshTask': load,
    'cloudTasks.task': findTask,
    'desktopMetadata.changes': async function* () {
      yield { contextId: 'one', computers: [computer] };
      for await (tasks of eventStream(directory.on)) {
        yield { contextId: 'one', computers: [computer] };
      }
    },
    'desktopMetadata.page': ({ query }) => {
      const isListed = query.kind === 'sessions' && !query.pinned;
      return { tasks: isListed ? tasks : [], projects: [], hasMore: false };
    },
    'desktopMetadata.copyFile': copyFile,
    'files.saveAs': saveAs,
    async *'files.watch'() {
      yield { state: 'ready', version: '1', size: 1, isOversizedPicture: false };
    },
  });
  await screen.findByText('On Desk');
  await user.click(await screen.findByRole('button', { name: 'Show the plan.md' }));
  await screen.findByText(/^This file is on another computer that is off/);
  copyFile.mockReturnValue('/copies/1/the plan.md');
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByText('Content of /copies/1/the plan.md');
  expect(copyFile.mock.lastCall?.[0]).toEqual({ taskId, path: 'sub/the plan.md' });
  await user.click(screen.getByRole('button', { name: 'Save the plan.md as…' }));
  await screen.findByText('Saved to /home/the plan.md');
  expect(saveAs.mock.lastCall?.[0]).toMatchObject({ path: '/copies/1/the plan.md' });

  directory.emit([{ ...task, computer: { ...computer, isOnline: false } }]);
  await screen.findByText('Desk is off. Turn it on to continue this task.');
  screen.getByText('Content of /copies/1/the plan.md');
  await user.type(screen.getByRole('textbox', { name: 'Message' }), 'Go on{Enter}');
  await screen.findByText(/^This task is on another computer that is off/);
  copyFile.mockReturnValue('/copies/2/the plan.md');
  directory.emit([{ ...task, computer }]);
  await screen.findByText('Content of /copies/2/the plan.md');
  copyFile.mockImplementation(() => {
    throw new CodedError('FILE_NOT_FOUND');
  });
  directory.emit([{ ...task, computer: { ...computer, isOnline: false } }]);
  await screen.findByText('Desk is off');
  directory.emit([{ ...task, computer }]);
  await screen.findByText('This file no longer exists.');
  screen.getByText('Content of /copies/2/the plan.md');

  findTask.mockClear();
  directory.emit([]);
  // It is not listed any more.
  await waitFor(() => expect(findTask).toHaveBeenCalled());
  screen.getByRole('heading', { name: 'Report' });
  screen.getByText('On Desk');
});

it('leads from a quotation to the answer', async () => {
  const views = { 'background-task': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const answer = [{ type: 'text' as const, partId: 'p', text: 'Come on Friday.' }];
  const snapshot = testSnapshot([{ id: 'one', question: 'When?', state: 'completed', answer }]);
  const data = toAnnotation({
    id: 'mark',
    source: sourceOfAnswer({ subChatId: taskId, messageId: 'answer' }),
    target: { kind: 'text', referenceSpace: 'rendered-text', quote: 'Friday' },
    comment: 'Sunday is better',
  });
  const [question] = snapshot.view.projection.messages;
  question!.parts.push({ type: 'annotation', partId: 'a', data });
  const { user } = await open({ 'cloudTasks.openTask': () => snapshot });
  await user.click(await screen.findByRole('button', { name: /Friday/ }));
  const place = { taskId, messageId: 'answer', match: 'Friday' };
  expect(mainNavigation.getCurrent()).toEqual({ type: 'background-task', ...place });
});

it('lets the user write a message again whose files the task already has', async () => {
  const snapshot = testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed' }]);
  snapshot.view.projection.messages[0]!.parts.push({
    type: 'resource',
    partId: 'f',
    resourceId: '/Uploads/guests.txt',
    name: 'guests.txt',
  });
  const { user } = await open({ 'cloudTasks.openTask': () => snapshot });
  await screen.findByText('guests.txt');
  expect(screen.queryByText('0 bytes')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Edit as a new message' }));
  const box = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' });
  await waitFor(() => expect(box.value).toBe('Write a report'));
  expect(screen.queryByRole('button', { name: 'Remove guests.txt' })).toBeNull();
});

it('says why a task cannot be shown, and tries again', async () => {
  let isThere = false;
  const load = () => {
    if (!isThere) throw new CodedError('NOT_FOUND', { details: { cloudErrorCode: 'NOT_FOUND' } });
    return testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed' }]);
  };
  const { user } = await open({ 'cloudTasks.openTask': load, 'cloudTasks.refreshTask': load });
  await screen.findByText('This task was deleted or archived.');
  isThere = true;
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  expect(await screen.findByText('Write a report')).toBeDefined();
});

it('says that a task was deleted elsewhere in place of connecting for ever', async () => {
  const snapshot = testSnapshot([{ id: 'one', question: 'Write a report', state: 'completed' }]);
  const gone = { ...snapshot, state: 'disconnected' as const, errorCode: 'NOT_FOUND' as const };
  await open({ 'cloudTasks.openTask': () => gone });
  await screen.findByText('Write a report');
  screen.getByText('This task was deleted or archived.');
  expect(screen.queryByText(/Connecting again/)).toBeNull();
});

it('lists the messages that wait, and gives one back that is refused in the end', async () => {
  const snapshot = testSnapshot([{ id: 'one', question: 'Write a report', state: 'running' }]);
  const message = { fileCount: 0, registeredAt: 0, isHeld: false, canWithdraw: true };
  const waiting = [
    { ...message, attemptId: 'a', text: 'Shorter' },
    { ...message, attemptId: 'b', text: 'In French' },
  ];
  const withdraw = vi.fn<(input: object) => void>();
  const refused = new Emitter();
  let items: object[] = [];
  const { user } = await open({
    'cloudTasks.openTask': () => ({ ...snapshot, waiting }),
    'cloudTasks.withdrawMessage': withdraw,
    'cloudTasks.createAttempts': () => ({ scope, items }),
    'cloudTasks.deliveryChanges': async function* () {
      for await (const _refusal of eventStream(refused.on)) yield { state: 'failed', taskId };
    },
  });
  const queue = within(await screen.findByRole('region', { name: 'Queued messages' }));
  const names = queue.getAllByRole('button').map((button) => button.getAttribute('aria-label'));
  expect(names).toEqual(['Remove', 'Remove']);
  await user.click(queue.getAllByRole('button')[1]!);
  await waitFor(() =>
    expect(withdraw.mock.lastCall?.[0]).toEqual({ scope, taskId, attemptId: 'b' }),
  );
  const delivery = { state: 'failed', operation: 'continue' };
  const draft = { text: 'Shorter', draftRevision: 0 };
  items = [
    { attemptId: 'x', draft, delivery: { ...delivery, taskId: 'another' } },
    { attemptId: 'a', draft, delivery: { ...delivery, taskId } },
  ];
  refused.emit();
  await user.click(await screen.findByRole('button', { name: 'Edit the message' }));
  expect(screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Message' }).value).toBe(
    'Shorter',
  );
});
