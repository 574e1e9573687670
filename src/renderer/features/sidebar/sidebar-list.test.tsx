import { act, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { OneShot } from '#shared/async/one-shot.ts';
import { CodedError } from '#shared/errors.ts';
import { toSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import type { SidebarChange, SidebarTask } from '#shared/sidebar/sidebar-records.ts';
import { RenameField } from '#renderer/platform/tasks/rename-field.tsx';
import { SidebarList } from './sidebar-list.tsx';
import { TaskStatisticsHost } from './task-statistics-host.tsx';
import { testContent, testProject, testTask } from './test-content.ts';

beforeEach(() => {
  // The test DOM has no layout, so the list would treat every row as invisible.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
  onTestFinished(() => void vi.restoreAllMocks());
});

/** Renders the sidebar against a fake main process that applies every change. */
async function openSidebar(tasks: readonly SidebarTask[], procedures: TestProcedures = {}) {
  const changes = new Emitter<SidebarChange>();
  const content = testContent(tasks, [testProject('Taxes')]);
  const { projects, layout } = content;
  const taskOf = (id: string): SidebarTask => tasks.find((task) => task.id === id)!;
  const calls: [string, unknown][] = [];
  const does =
    <Input, Output>(name: string, work: (input: Input) => Output) =>
    (input: Input): Output => {
      calls.push([name, input]);
      return work(input);
    };
  const screenWithDialogs = (
    <>
      <SidebarList />
      <TaskStatisticsHost />
    </>
  );
  const page = await renderScreen(screenWithDialogs, {
    'chats.listSidebar': async function* () {
      yield { tasks, projects, layout };
      yield* eventStream(changes.on);
    },
    'chats.get': ({ id }: { id: string }) => ({ id, subChats: [{ id: `${id}-talk` }] }),
    'chats.rename': does('rename', () => {}),
    'chats.moveToTrash': does('moveToTrash', ({ ids }: { ids: string[] }) => {
      changes.emit({ removedTaskIds: ids });
      return { localModelEndPending: [] };
    }),
    'chats.restoreFromTrash': does('restoreFromTrash', ({ ids }: { ids: string[] }) =>
      changes.emit({ tasks: ids.map(taskOf) }),
    ),
    'chats.setSidebarSort': does('setSidebarSort', ({ preferences }) => {
      return { ...layout, sort: preferences, revision: 2 };
    }),
    'chats.moveTask': does('moveTask', () => ({ ...layout, revision: 3 })),
    ...procedures,
  });
  return { ...page, calls };
}

it('renames a task in its place', async () => {
  const { user, calls } = await openSidebar([testTask('Letter'), testTask('Invoice', 1)]);
  (await screen.findByRole('button', { name: 'Letter' })).focus();
  await user.keyboard('{F2}{Control>}a{/Control}Letter to the bank{Enter}');
  await screen.findByRole('button', { name: 'Letter to the bank' });
  expect(calls).toEqual([['rename', { subChatId: 'Letter-talk', name: 'Letter to the bank' }]]);

  await user.keyboard('{ArrowDown}{F2}Something else{Escape}');
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Invoice' }));
  expect(calls).toHaveLength(1);
});

it('scrolls to the task that is shown', async () => {
  const views = { 'new-chat': () => null, chat: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const tasks = Array.from({ length: 60 }, (_, index) => testTask(`Task ${index}`, index));
  await openSidebar(tasks);
  await screen.findByRole('list', { name: 'Tasks' });
  const scroll = vi.spyOn(HTMLElement.prototype, 'scrollTo');
  const hidden = tasks.filter(({ name }) => !screen.queryByRole('button', { name: name! }));
  expect(hidden.length).toBeGreaterThan(10);
  act(() => void mainNavigation.navigate({ type: 'chat', chatId: hidden.at(-1)!.id }));
  await waitFor(() => expect(scroll).toHaveBeenCalled());
});

it.each([
  ['opens the task that was pressed, though the list has moved below the pointer', 0, 'chat'],
  ['opens nothing if the pointer has left the task', 40, 'new-chat'],
])('%s', async (_what, clientY, type) => {
  const views = { 'new-chat': () => null, chat: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  await openSidebar([testTask('Letter')]);
  fireEvent.mouseDown(await screen.findByRole('button', { name: 'Letter' }), { clientY: 0 });
  fireEvent.click(screen.getByRole('list', { name: 'Tasks' }), { clientY });
  expect(mainNavigation.getCurrent().type).toBe(type);
});

it('opens the trash beside the list of tasks', async () => {
  contributionRegistry.register({ id: 'workbench.contrib.test', views: { trash: () => null } });
  const { user } = await openSidebar([testTask('Letter')]);
  await user.click(await screen.findByRole('button', { name: 'Trash' }));
  expect(mainNavigation.getCurrent().type).toBe('trash');
});

it('keeps the name that a task is given while its name field is open', () => {
  const onEnd = vi.fn<(name: string | undefined) => void>();
  const page = render(<RenameField task={testTask('Write a letter to…')} onEnd={onEnd} />);
  page.rerender(<RenameField task={testTask('Letter to the bank')} onEnd={onEnd} />);
  fireEvent.blur(page.getByRole('textbox'));
  expect(onEnd).toHaveBeenCalledWith(undefined, false);
  page.unmount();
});

it('does not bring a deleted task back when its new name is refused', async () => {
  let refuse = (): void => {};
  const { user } = await openSidebar([testTask('Letter'), testTask('Invoice', 1)], {
    'chats.rename': () =>
      new Promise((_resolve, reject) => {
        refuse = () => reject(new CodedError('CHAT_NOT_FOUND'));
      }),
  });
  (await screen.findByRole('button', { name: 'Letter' })).focus();
  await user.keyboard('{F2}{Control>}a{/Control}Note{Enter}');
  await screen.findByRole('button', { name: 'Note' });
  await user.keyboard('{Delete}');
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Note' })).toBeNull());
  refuse();
  await screen.findByText(t('sidebar.taskGone'));
  expect(screen.queryByRole('button', { name: 'Letter' })).toBeNull();
});

it('deletes a task and brings it back', async () => {
  const { user } = await openSidebar([testTask('Letter')]);
  (await screen.findByRole('button', { name: 'Letter' })).focus();
  await user.keyboard('{Delete}');
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Letter' })).toBeNull());
  await user.click(await screen.findByRole('button', { name: 'Undo' }));
  await screen.findByRole('button', { name: 'Letter' });
});

it('says that a deleted task has not released the model of this computer', async () => {
  const released: unknown[] = [];
  const { user } = await openSidebar([testTask('Letter')], {
    'chats.moveToTrash': () => ({ localModelEndPending: ['Letter-talk'] }),
    'localModelSessions.end': (input) => void released.push(input),
  });
  (await screen.findByRole('button', { name: 'Letter' })).focus();
  await user.keyboard('{Delete}');
  await screen.findByText(t('localModel.session.notReleased'));
  await user.click(screen.getByRole('button', { name: t('localModel.session.retry') }));
  await waitFor(() => expect(released).toEqual([{ subChatId: 'Letter-talk' }]));
});

it('deletes one task while the key is held down', async () => {
  const tasks = ['Letter', 'Invoice', 'Report'].map((name, index) => testTask(name, index));
  const { calls } = await openSidebar(tasks);
  const press = (name: string, repeat: boolean): boolean =>
    fireEvent.keyDown(screen.getByRole('button', { name }), { key: 'Delete', repeat });
  const letter = await screen.findByRole('button', { name: 'Letter' });
  press('Letter', false);
  press('Invoice', true);
  press('Report', false);
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Report' })).toBeNull());
  expect(letter.isConnected).toBe(false);
  expect(calls.map(([, input]) => input)).toEqual([{ ids: ['Letter'] }, { ids: ['Report'] }]);
});

it('stays where the user has gone while a task is being deleted', async () => {
  const views = { 'new-chat': () => null, chat: () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  const deletion = new OneShot<object>();
  const { user } = await openSidebar([testTask('Letter'), testTask('Invoice', 1)], {
    'chats.moveToTrash': () => deletion.promise,
  });
  await user.click(await screen.findByRole('button', { name: 'Letter' }));
  await user.keyboard('{Delete}');
  await user.click(screen.getByRole('button', { name: 'Invoice' }));
  deletion.resolve({ localModelEndPending: [] });
  await screen.findByRole('button', { name: 'Undo' });
  expect(mainNavigation.getCurrent()).toEqual({ type: 'chat', chatId: 'Invoice' });
});

it('keeps a dragged task where it was dropped', async () => {
  const inTaxes = { localProjectId: 'Taxes' };
  const { calls } = await openSidebar([testTask('Letter'), testTask('Invoice', 1, inTaxes)]);
  const dataTransfer = { setData() {} };
  const over = await screen.findByRole('button', { name: 'Invoice' });
  fireEvent.dragStart(screen.getByRole('button', { name: 'Letter' }), { dataTransfer });
  fireEvent.dragOver(over, { dataTransfer, clientY: 10 });
  fireEvent.drop(over, { dataTransfer });
  await waitFor(() => expect(calls).toHaveLength(2));
  expect(calls).toMatchObject([
    ['setSidebarSort', { preferences: { projects: 'manual' }, expectedRevision: 1 }],
    [
      'moveTask',
      {
        taskId: 'Letter',
        container: { type: 'project', projectId: 'Taxes' },
        position: { edge: 'after', anchorId: 'Invoice' },
        expectedRevision: 2,
      },
    ],
  ]);
});

it('shows how often a task has used which tool', async () => {
  const { user } = await openSidebar([testTask('Letter')], {
    'files.chatStats': () => ({
      messageCount: 5,
      userMessageCount: 2,
      assistantMessageCount: 3,
      toolCalls: 12,
      toolUsage: { Read: 1, mcp__mail__search_messages: 11 },
    }),
  });
  await user.click(await screen.findByRole('button', { name: 'More options for Letter' }));
  await user.click(await screen.findByRole('menuitem', { name: 'Statistics' }));
  const dialog = await screen.findByRole('dialog', { name: 'Statistics' });
  await within(dialog).findByText('12');
  expect(dialog.textContent).toContain('Search messages11Read1');
  await user.click(within(dialog).getByRole('button', { name: 'Close' }));
  expect(screen.queryByRole('dialog')).toBeNull();
});

/** The sidebar shows the dates of earlier years as numbers. */
const latestRun = /^(May 20|5\/20\/26), 12:00/;
const earlierRun = /^(May 18|5\/18\/26), 12:00/;

it('creates a project for a task, and tells the runs of a schedule apart', async () => {
  const group = { id: 'cron', name: 'Weekly report' };
  const runs = [0, 48].map((hoursAgo) =>
    testTask(`run-${hoursAgo}`, hoursAgo, { name: group.name, group }),
  );
  const { user, calls } = await openSidebar([testTask('Letter'), ...runs]);
  expect(await screen.findByRole('button', { name: latestRun })).toBeTruthy();
  expect(screen.getByRole('button', { name: earlierRun })).toBeTruthy();

  const create = (_project?: unknown, onCreated?: (id: string) => void) => onCreated?.('Spring');
  onTestFinished(commandRegistry.register(RENDERER_COMMANDS.PROJECT_EDIT, create));
  await user.click(screen.getByRole('button', { name: 'More options for Letter' }));
  (await screen.findByRole('menuitem', { name: 'Move to' })).focus();
  await user.keyboard('{ArrowRight}');
  (await screen.findByRole('menuitem', { name: 'New project' })).focus();
  await user.keyboard('{Enter}');
  await waitFor(() =>
    expect(calls).toMatchObject([
      ['moveTask', { taskId: 'Letter', container: { type: 'project', projectId: 'Spring' } }],
    ]),
  );
});

it('reports what the user does with the runs of a schedule', async () => {
  const group = { id: toSidebarCronGroupTaskId('weekly', null), name: 'Weekly report' };
  const runs = [0, 48].map((hoursAgo) =>
    testTask(`run-${hoursAgo}`, hoursAgo, { name: group.name, group }),
  );
  const tracked: unknown[] = [];
  const { user } = await openSidebar(runs, {
    'app.trackPageEvent': (event) => void tracked.push(event),
    'cron.archiveExecutions': () => ({}),
  });
  await user.click(await screen.findByRole('button', { name: latestRun }));
  await user.click(screen.getByRole('button', { name: 'More options for Weekly report' }));
  await user.click(await screen.findByRole('menuitem', { name: t('cron.archiveRuns') }));
  await user.click(screen.getByRole('button', { name: /^Weekly report/ }));
  await waitFor(() =>
    expect(tracked).toEqual([
      { event_type: 'cron_group_item_click', task_id: 'weekly' },
      { event_type: 'cron_group_archive_all', task_id: 'weekly' },
      { event_type: 'cron_group_toggle', task_id: 'weekly', enabled: false },
    ]),
  );
});

it('moves a task again before the first move has been answered', async () => {
  const inTaxes = { localProjectId: 'Taxes' };
  const tasks = ['Letter', 'Invoice', 'Report'].map((name, i) => testTask(name, i, inTaxes));
  const { layout } = testContent([]);
  const sort = { ...layout.sort, projects: 'manual' as const };
  let revision = 1;
  const change = ({ expectedRevision }: { expectedRevision: number }) => {
    if (expectedRevision !== revision) throw new CodedError('SIDEBAR_LAYOUT_CHANGED');
    revision += 1;
    return { ...layout, sort, revision };
  };
  await openSidebar(tasks, { 'chats.setSidebarSort': change, 'chats.moveTask': change });
  const letter = await screen.findByRole('button', { name: 'Letter' });
  fireEvent.keyDown(letter, { key: 'ArrowDown', altKey: true });
  fireEvent.keyDown(letter, { key: 'ArrowDown', altKey: true });
  // The order becomes manual once, and then both moves follow.
  await waitFor(() => expect(revision).toBe(4));
});

it('says that a chat app is not connected, and why', async () => {
  const chatIn = (channelPlatform: string) => ({
    chatId: channelPlatform,
    chatName: 'Ann',
    channelPlatform,
    sourceChatId: null,
    boundTo: null,
    task: testTask(channelPlatform),
  });
  const error = 'The token was revoked.';
  await openSidebar([], {
    'industryEditions.getWindowLayout': () => ({ hiddenIds: [], order: [] }),
    'chats.listImChannelSidebar': () => [chatIn('slack'), chatIn('weixin')],
    'channels.getStatusesInUse': () => ({
      slack: { status: 'failed', error },
      weixin: { status: 'connected' },
    }),
  });
  await screen.findByTitle(`Slack is not connected. ${error}`);
  expect(screen.getByRole('button', { name: 'WeChat' })).toBeTruthy();
});

it('opens the conversations of an application’s agent, and starts new ones', async () => {
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.test', views: { chat: () => null } }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const app = { appId: 'notes', name: 'Notes', available: true, application: null };
  const displayName = { en: 'My notes', zh: '笔记' };
  const { user } = await openSidebar([], {
    'chats.agentTasks': async function* () {
      yield [{ ...app, displayName, tasks: [testTask('Reminder')] }];
    },
    'chats.startAgentTask': ({ appId }: { appId: string }) => ({ chatId: `new in ${appId}` }),
  });
  await user.click(await screen.findByRole('button', { name: 'Reminder' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'chat', chatId: 'Reminder' });
  await user.click(screen.getByRole('button', { name: 'New task in My notes' }));
  await waitFor(() =>
    expect(mainNavigation.getCurrent()).toEqual({ type: 'chat', chatId: 'new in notes' }),
  );
});

it('shows an application’s page at the first click on its name, and folds its conversations at the next', async () => {
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.test', views: { nkapp: () => null } }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const app = { appId: 'notes', name: 'Notes', available: true, application: {} };
  const { user } = await openSidebar([], {
    'chats.agentTasks': async function* () {
      yield [{ ...app, tasks: [testTask('Reminder')] }];
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Notes' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'nkapp', appId: 'notes' });
  screen.getByRole('button', { name: 'Reminder' });
  await user.click(screen.getByRole('button', { name: 'Notes' }));
  expect(screen.queryByRole('button', { name: 'Reminder' })).toBeNull();
});
