import { screen, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { writePrivate } from '#renderer/platform/storage/private-storage.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { CloudTaskItem } from '#shared/cloud-tasks/task-list.ts';
import { CodedError } from '#shared/errors.ts';
import { SidebarList } from './sidebar-list.tsx';
import { testContent, testProject } from './test-content.ts';

// The test DOM reports no drawing.
vi.mock('#renderer/platform/desktop/first-drawing.ts', () => ({
  afterFirstDrawing(work: () => void) {
    work();
    return () => {};
  },
}));

const scope = { runtimeId: 'r', generation: 1 };

it('opens, renames, moves, pins and deletes a task in the background', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
  onTestFinished(() => void vi.restoreAllMocks());
  const views = { 'background-task': () => null, 'new-chat': () => null };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  onTestFinished(() => history.replaceState(null, '', '#'));
  let tasks: CloudTaskItem[] = [
    {
      ref: { id: 'a' },
      title: 'Report',
      status: 'idle' as const,
      isPinned: false,
      unreadCount: 1,
      createdAt: new Date().toISOString(),
    },
  ];
  const actions: object[] = [];
  let isReachable = true;
  const { user } = await renderScreen(<SidebarList />, {
    'chats.listSidebar': async function* () {
      yield { tasks: [], projects: [testProject('garden')], layout: testContent([]).layout };
    },
    'cloudTasks.contextChanges': async function* () {
      yield { ready: true, scope, place: { kind: 'this-computer' } };
    },
    'cloudTasks.directoryHead': async function* () {
      yield { scope, directoryGeneration: 1, items: [], updated: [], removedIds: [] };
    },
    'cloudTasks.sidebarFeed': (request) => ({
      ...request,
      items: tasks.filter(({ isPinned }) => isPinned === (request.section === 'pinned')),
      hasMore: false,
    }),
    'cloudTasks.sidebarAction': (action) => {
      if (!isReachable) return { scope, delivery: 'unknown' };
      actions.push(action);
      if (action.kind === 'rename') tasks = [{ ...tasks[0]!, title: action.title }];
      if (action.kind === 'move') tasks = [{ ...tasks[0]!, projectId: action.projectId! }];
      if (action.kind === 'pin') tasks = [{ ...tasks[0]!, isPinned: action.isPinned }];
      if (action.kind === 'delete-session') tasks = [];
      return { scope, delivery: 'accepted' };
    },
  });
  const row = (name: RegExp) => screen.findByRole('button', { name });
  await user.click(await row(/^Report.*In the background.*new result/));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'background-task', taskId: 'a' });

  await user.keyboard('{F2}{Control>}a{/Control}Summary{Enter}');
  const openMenu = async () =>
    user.click(await screen.findByRole('button', { name: /^More.*Summary/ }));
  await openMenu();
  (await screen.findByRole('menuitem', { name: 'Move to' })).focus();
  await user.keyboard('{ArrowRight}');
  (await screen.findByRole('menuitemcheckbox', { name: 'garden' })).focus();
  await user.keyboard('{Enter}');
  // It now stands under the project.
  await waitFor(() => expect(actions).toHaveLength(2));
  await screen.findByText(/Tasks without a project appear here/);
  await openMenu();
  await user.click(await screen.findByRole('menuitem', { name: 'Pin' }));
  await screen.findByRole('button', { name: 'Pinned' });

  const remove = async (): Promise<void> => {
    (await row(/^Summary/)).focus();
    await user.keyboard('{Delete}');
    await user.click(await screen.findByRole('button', { name: 'Delete' }));
  };
  isReachable = false;
  await remove();
  await screen.findByText(/^The task cannot be reached/);
  expect(mainNavigation.getCurrent().type).toBe('background-task');
  isReachable = true;
  await remove();
  await waitFor(() => expect(screen.queryByRole('button', { name: /Summary/ })).toBeNull());
  expect(mainNavigation.getCurrent().type).toBe('new-chat');
  expect(actions).toEqual([
    { kind: 'rename', taskId: 'a', title: 'Summary', scope },
    { kind: 'move', taskId: 'a', projectId: 'garden', scope },
    { kind: 'pin', taskId: 'a', isPinned: true, scope },
    { kind: 'delete-session', taskId: 'a', scope },
  ]);
});

it('lists the tasks and projects of other computers, which carry out what the user changes', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
  onTestFinished(() => void vi.restoreAllMocks());
  onTestFinished(() => history.replaceState(null, '', '#'));
  const createdAt = new Date().toISOString();
  const computer = { deviceId: 'desk', name: 'Desk', isOnline: true };
  const task = {
    ref: { id: 'a' },
    title: 'Taxes',
    status: 'idle' as const,
    isPinned: false,
    unreadCount: 0,
    createdAt,
    computer,
    projectId: 'home',
  };
  const project = {
    id: 'home',
    deviceId: 'desk',
    isPinned: false,
    createdAt,
    activityAt: createdAt,
  };
  const commands: object[] = [];
  let isOffline = false;
  const { user } = await renderScreen(<SidebarList />, {
    'chats.listSidebar': async function* () {
      yield { tasks: [], projects: [], layout: testContent([]).layout };
    },
    'desktopMetadata.changes': async function* () {
      yield { contextId: 'one', computers: [computer] };
    },
    'desktopMetadata.page': ({ query: { kind, pinned } }) => ({
      tasks: kind === 'sessions' && !pinned ? [task] : [],
      projects: kind === 'projects' ? [{ ...project, name: 'Home' }] : [],
      hasMore: false,
    }),
    'desktopMetadata.command': ({ command: { remote, ...command } }) => {
      if (isOffline) throw new CodedError('METADATA_COMPUTER_OFFLINE');
      expect(remote).toMatchObject({ deviceId: 'desk' });
      commands.push(command);
    },
  });
  const row = (name: RegExp) => screen.findByRole('button', { name });
  const choose = async (name: string) => user.click(await screen.findByRole('menuitem', { name }));
  (await row(/^Home.*On Desk/)).focus();
  await user.keyboard('{F2}{Control>}a{/Control}House{Enter}');
  await row(/^House.*On Desk/);

  await user.click(await row(/^More.*Taxes/));
  await choose('Pin');
  await row(/^Pinned/);
  await user.click(await row(/^More.*Taxes/));
  (await screen.findByRole('menuitem', { name: 'Move to' })).focus();
  await user.keyboard('{ArrowRight}');
  (await screen.findByRole('menuitemcheckbox', { name: 'No project' })).focus();
  await user.keyboard('{Enter}');
  await waitFor(() =>
    expect(commands).toEqual([
      { kind: 'update-project', id: 'home', name: 'House' },
      { kind: 'pin-session', id: 'a', pinned: true },
      { kind: 'move-session', id: 'a', projectId: null, expectedProjectId: 'home' },
    ]),
  );

  await user.click(await row(/^More.*House/));
  await choose('Archive all tasks');
  await user.click(await screen.findByRole('button', { name: 'Archive' }));
  await waitFor(() =>
    expect(commands.at(-1)).toEqual({ kind: 'archive-project-sessions', id: 'home' }),
  );

  isOffline = true;
  (await row(/^Taxes.*On Desk/)).focus();
  await user.keyboard('{F2}{Control>}a{/Control}Late{Enter}');
  await screen.findByText(/on another computer that is off/);
  await row(/^Taxes.*On Desk/);

  isOffline = false;
  await user.click(await row(/^More.*Taxes/));
  await choose('Archive');
  await screen.findByText('Archived “Taxes”.');
  expect(commands.at(-1)).toEqual({ kind: 'archive-session', id: 'a' });
  await waitFor(() => expect(screen.queryByRole('button', { name: /^Taxes/ })).toBeNull());
});

it('lists the last known tasks in the background until the service tells of them', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(800);
  onTestFinished(() => void vi.restoreAllMocks());
  const createdAt = new Date().toISOString();
  const task = { ref: { id: 'a' }, title: 'Report', status: 'idle', isPinned: false, createdAt };
  writePrivate('sidebar-background-tasks', [task]);
  onTestFinished(() => writePrivate('sidebar-background-tasks', undefined));
  await renderScreen(<SidebarList />, {
    'chats.listSidebar': async function* () {
      yield { tasks: [], projects: [], layout: testContent([]).layout };
    },
  });
  expect(await screen.findAllByText('Report')).toHaveLength(1);
});
