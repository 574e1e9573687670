import { expect, it, onTestFinished } from 'vitest';
import type { SidebarChange, SidebarLayout } from '#shared/sidebar/sidebar-records.ts';
import type { EntryMove, TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { archiveChatsBatch } from '../chats/archive-chats.ts';
import { updateChatTaskStatus } from '../chats/chat-records.ts';
import { notifyManagedConversationChanged } from '../chats/core/conversation-changes.ts';
import { closeDatabase, getDatabase, initDatabase, writeTransaction } from '../db/database.ts';
import { connectDatabase } from '../db/open-database.ts';
import { appendMessage } from '../messages/message-writes.ts';
import {
  createLocalProject,
  deleteLocalProject,
  listLocalProjects,
} from '../projects/local-projects.ts';
import { onTasksWritten, projectSettingPrefix } from '../db/metadata-write.ts';
import { identitySettingKey } from '../settings/setting-keys.ts';
import { readStoredSetting, writeStoredSetting } from '../settings/settings.ts';
import {
  placeCreatedTaskInSidebarInTransaction,
  removeSidebarTaskPermanentlyInTransaction,
} from './layout-upkeep.ts';
import { searchChatsByContent } from './operations/search-chats.ts';
import { readSidebarLayout } from './sidebar-layout.ts';
import { setProjectPin } from './operations/project-moves.ts';
import { moveEntry, moveProject, moveTask, setSidebarSort } from './operations/sidebar-moves.ts';
import { listActiveTasks } from './sidebar-tasks.ts';
import type { TaskStateSources } from './task-states.ts';
import { watchSidebar } from './operations/watch-sidebar.ts';

const start = { edge: 'start' } as const;
const newProject = {
  name: 'Taxes',
  icon: 'folder',
  iconColor: 'gray',
  rootPaths: ['/home/ann/taxes/'],
} as const;

/** Creates tasks in order of activity, the most recently used first. */
function createTasks(count: number): string[] {
  return Array.from({ length: count }, (_, index) => {
    const lastRoundStartedAt = new Date(Date.UTC(2024, 0, 31 - index));
    return createTestConversation({ name: `Task ${index}`, lastRoundStartedAt }).chatId;
  });
}

function move(
  taskId: string,
  container: TaskMove['container'],
  position: TaskMove['position'] = start,
) {
  const expectedRevision = readSidebarLayout().revision;
  return moveTask({ taskId, container, position, expectedRevision });
}

function sortManually(): SidebarLayout {
  const preferences = { pinned: 'manual', projects: 'manual', recent: 'manual' } as const;
  const expectedRevision = readSidebarLayout().revision;
  return setSidebarSort({ preferences, expectedRevision });
}

it('places tasks among those that only the page knows', () => {
  openTestDatabase();
  const [report, notes] = createTasks(2) as [string, string];
  const { orders, projectId } = runWithTestIdentity(() => {
    sortManually();
    const { id: projectId } = createLocalProject({ ...newProject, rootPaths: [] }).project;
    const place = (list: EntryMove['list'], shownIds: string[], anchorId: string) =>
      moveEntry({
        list,
        entryId: shownIds.at(-1)!,
        shownIds,
        position: { edge: 'before', anchorId },
        expectedRevision: readSidebarLayout().revision,
      });
    place({ type: 'recent' }, [report, 'remote', notes], 'remote');
    place({ type: 'project', projectId: 'prj_garden' }, ['a', 'b'], 'a');
    place({ type: 'pinned' }, ['task:a', 'project:prj_garden'], 'task:a');
    const layout = place({ type: 'projects' }, [projectId, 'prj_garden'], projectId);
    // A later change of the projects keeps the places of the others.
    setProjectPin({ projectId, pinned: true });
    expect(readSidebarLayout().orders.projects).toEqual(layout.orders.projects);
    return { ...layout, projectId };
  });
  expect(orders).toEqual({
    recent: [report, notes, 'remote'],
    tasks: { prj_garden: ['b', 'a'] },
    pinned: ['project:prj_garden', 'task:a'],
    projects: ['prj_garden', projectId],
  });
});

it('restores the sidebar after a restart and hides it from other identities', () => {
  openTestDatabase();
  const [report, notes] = createTasks(2) as [string, string];
  const before = runWithTestIdentity(() => {
    const { id: projectId } = createLocalProject({
      ...newProject,
      rootPaths: [...newProject.rootPaths],
    }).project;
    move(report, { type: 'project', projectId });
    move(report, { type: 'pinned' });
    return {
      layout: readSidebarLayout(),
      projects: listLocalProjects().items,
      tasks: listActiveTasks(9),
    };
  });
  const [project] = before.projects;
  expect(project).toMatchObject({ name: 'Taxes', rootPaths: ['/home/ann/taxes'] });
  expect(before.layout.pinnedTaskIds).toEqual([report]);
  expect(before.tasks).toMatchObject([
    { id: report, localProjectId: project?.id },
    { id: notes, localProjectId: null },
  ]);

  const file = getDatabase().$client.name;
  closeDatabase();
  initDatabase({ consume: () => connectDatabase(file) });
  runWithTestIdentity(() => {
    expect(readSidebarLayout()).toEqual(before.layout);
    expect(listLocalProjects().items).toEqual(before.projects);
    expect(listActiveTasks(9)).toEqual(before.tasks);
  });
  runWithTestIdentity(() => {
    expect(readSidebarLayout()).toMatchObject({ revision: 0, pinnedTaskIds: [] });
    expect([
      ...listLocalProjects().items,
      ...listActiveTasks(9),
      ...searchChatsByContent({ query: 'task', limit: 9 }),
    ]).toEqual([]);
    expect(() => move(notes, { type: 'pinned' })).toThrow('CHAT_NOT_FOUND');
    expect(() => deleteLocalProject(project!.id)).toThrow(
      expect.objectContaining({ code: 'PROJECT_NOT_FOUND' }),
    );
    const own = createTestConversation({ owner: 'bob' }).chatId;
    expect(() => move(own, { type: 'project', projectId: project!.id })).toThrow(
      expect.objectContaining({ code: 'PROJECT_NOT_FOUND' }),
    );
  }, 'bob');
});

it('refuses moves with a stale revision and changes nothing', () => {
  openTestDatabase();
  const [task, other] = createTasks(2) as [string, string];
  runWithTestIdentity(() => {
    const { id: projectId } = createLocalProject({ ...newProject, rootPaths: [] }).project;
    const { revision: expectedRevision } = readSidebarLayout();
    const container = { type: 'project', projectId } as const;
    const toProject = { taskId: task, container, expectedRevision };
    moveTask(toProject);
    move(task, { type: 'recent' });
    const now = [readSidebarLayout(), listActiveTasks(9), listLocalProjects().items];
    const late = [
      () => moveTask(toProject),
      () => moveTask({ taskId: other, container: { type: 'pinned' }, expectedRevision }),
      () => moveProject({ projectId, section: 'pinned', expectedRevision }),
    ];
    for (const change of late) expect(change).toThrow('SIDEBAR_LAYOUT_CHANGED');
    expect([readSidebarLayout(), listActiveTasks(9), listLocalProjects().items]).toEqual(now);
  });
});

it('keeps the manual order when tasks move between sections', () => {
  openTestDatabase();
  const [a, b, c, d] = createTasks(4) as [string, string, string, string];
  runWithTestIdentity(() => {
    const { id: projectId } = createLocalProject({ ...newProject, rootPaths: [] }).project;
    const project = { type: 'project', projectId } as const;
    const recent = { type: 'recent' } as const;
    sortManually();
    expect(move(c, recent, { edge: 'before', anchorId: a }).orders.recent).toEqual([c, a, b]);
    // A task that enters a section stays where it was dropped.
    move(d, project);
    expect(move(a, project, { edge: 'after', anchorId: d }).orders).toMatchObject({
      recent: [c, b],
      tasks: { [projectId]: [d, a] },
    });
    // A pinned task keeps its project and its position in it.
    const pinned = move(d, { type: 'pinned' });
    expect(pinned).toMatchObject({
      pinnedTaskIds: [d],
      orders: { tasks: { [projectId]: [d, a] } },
    });
    const { revision } = pinned;
    const drop = {
      projectId,
      section: 'pinned',
      position: start,
      expectedRevision: revision,
    } as const;
    const { orders, pinnedProjectIds } = moveProject(drop);
    expect(pinnedProjectIds).toEqual([projectId]);
    expect(orders.pinned).toEqual([`project:${projectId}`, `task:${d}`]);

    expect(move(d, recent, { edge: 'end' })).toMatchObject({
      pinnedTaskIds: [],
      orders: { pinned: [`project:${projectId}`], recent: [c, b, d], tasks: { [projectId]: [a] } },
    });
    placeCreatedTaskInSidebarInTransaction({ taskId: 'new', localProjectId: null });
    removeSidebarTaskPermanentlyInTransaction(b);
    expect(readSidebarLayout().orders.recent).toEqual(['new', c, d]);

    deleteLocalProject(projectId);
    expect(readSidebarLayout()).toMatchObject({
      pinnedProjectIds: [],
      orders: { pinned: [], tasks: {} },
    });
    expect(listActiveTasks(9).every((task) => task.localProjectId === null)).toBe(true);
  });
});

it('reads older layout formats and never overwrites a newer one', () => {
  openTestDatabase();
  const [task] = createTasks(1) as [string];
  const keyOf = (key: string) =>
    identitySettingKey(projectSettingPrefix, testIdentityScope().identityKey, key);
  runWithTestIdentity(() => {
    const scope = (...ids: string[]) => ({ pinnedTaskIds: ids, order: ids, entryOrder: [] });
    writeStoredSetting(keyOf('sidebarTaskLayout'), {
      schemaVersion: 1,
      revision: 7,
      preferences: { tasks: 'name' },
      orders: { recent: ['x', 3, 'x'] },
      pinnedByScope: {
        default: scope('p'),
        window2: scope('r', 'p'),
        window1: scope('q'),
        damaged: 5,
      },
    });
    writeStoredSetting(keyOf('sidebarProjectOrder'), {
      schemaVersion: 1,
      revision: 2,
      projectIds: ['m'],
    });
    expect(readSidebarLayout()).toEqual({
      revision: 7,
      projectOrderRevision: 2,
      sort: { pinned: 'recency', projects: 'name', recent: 'name' },
      pinnedTaskIds: ['p', 'q', 'r'],
      pinnedProjectIds: [],
      orders: { pinned: ['task:p', 'task:q', 'task:r'], projects: ['m'], recent: ['x'], tasks: {} },
    });
    expect(move(task, { type: 'pinned' }).pinnedTaskIds).toEqual(['p', 'q', 'r', task]);

    writeStoredSetting(keyOf('sidebarTaskLayout'), 42);
    expect(readSidebarLayout()).toMatchObject({ revision: 0, pinnedTaskIds: [] });

    const newer = { schemaVersion: 3, revision: 40, pins: ['p'] };
    writeStoredSetting(keyOf('sidebarTaskLayout'), newer);
    expect(() => move(task, { type: 'pinned' })).toThrow('SIDEBAR_LAYOUT_NEWER');
    const { id } = createLocalProject({ ...newProject, rootPaths: [] }).project;
    deleteLocalProject(id);
    removeSidebarTaskPermanentlyInTransaction(task);
    expect(readStoredSetting(keyOf('sidebarTaskLayout'))).toEqual(newer);
  });
});

it('streams only what has changed', async () => {
  openTestDatabase();
  const [task, other] = createTasks(502) as [string, string];
  const running = new Map([['turn', task]]);
  const asked = new Set<string>();
  const unread: string[] = [];
  const states: TaskStateSources = {
    sessions: {
      getRunningTaskIds: () => [...running.keys()],
      getRunningTurn: (id) => ({ chatId: running.get(id)! }),
    },
    interactions: { snapshot: (id) => [...asked].filter((each) => each === id) },
    unread: { getUnreadChatIds: () => new Set(unread) },
  };
  await runWithTestIdentity(async () => {
    const stop = new AbortController();
    onTestFinished(() => stop.abort());
    const sidebar = watchSidebar(states, stop.signal);
    const next = async (): Promise<SidebarChange> => (await sidebar.next()).value!;
    const first = await next();
    expect(first).toMatchObject({ layout: { revision: 0 }, projects: [] });
    expect(first.tasks?.slice(0, 2)).toMatchObject([
      { id: task, state: 'working', isUnread: false },
      { id: other, state: 'idle' },
    ]);
    const rest = await next();
    expect(first.tasks!.length + rest.tasks!.length).toBe(502);

    asked.add('turn');
    notifyManagedConversationChanged(task, 'updated');
    archiveChatsBatch([other]);
    expect(await next()).toMatchObject({
      tasks: [{ id: task, state: 'waiting' }],
      removedTaskIds: [other],
    });

    running.clear();
    unread.push(task);
    updateChatTaskStatus(task, 'failed');
    notifyManagedConversationChanged(task, 'updated');
    const change = await next();
    expect(change).toMatchObject({ tasks: [{ id: task, state: 'failed', isUnread: true }] });
    expect(change).not.toHaveProperty('layout');

    const { id } = createLocalProject({ ...newProject, rootPaths: [] }).project;
    expect(await next()).toMatchObject({ tasks: [], projects: [{ id }] });
    move(task, { type: 'project', projectId: id });
    const moved = await next();
    expect(moved).toMatchObject({ tasks: [{ id: task, localProjectId: id }] });
    // The move itself counts as activity in the project.
    expect(+moved.projects![0]!.activityAt).toBeGreaterThan(+moved.tasks![0]!.activityAt);
  });
});

it('moves a task to the top when the user writes in it, and finds it by name and message', () => {
  openTestDatabase();
  const { chatId, subChatId } = createTestConversation({
    name: 'Überweisung',
    lastRoundStartedAt: new Date(1000),
  });
  const { chatId: other } = createTestConversation();
  runWithTestIdentity(() => {
    expect(listActiveTasks(2)).toMatchObject([{ id: other }, { id: chatId }]);
    const message = {
      id: 'm',
      createdAt: new Date(Date.now() + 60_000),
      role: 'user',
      parts: [{ type: 'text', text: 'Pay the invoice', literal: true }],
    } as const;
    appendMessage({ chatId, subChatId, message });
    expect(listActiveTasks(1)).toMatchObject([{ id: chatId }]);
    const search = (query: string) => searchChatsByContent({ query, limit: 5 });
    expect(search('über')).toEqual([{ id: chatId, name: 'Überweisung', messages: [] }]);
    expect(search('invoice')).toMatchObject([
      { id: chatId, messages: [{ messageId: 'm', subChatId }] },
    ]);
    expect(search('')).toEqual([]);
  });
});

it('learns of stored changes by itself, once for each commit', async () => {
  openTestDatabase();
  const [task = ''] = createTasks(2);
  await runWithTestIdentity(async () => {
    const written: (readonly string[])[] = [];
    onTestFinished(onTasksWritten((ids) => written.push(ids)));
    const write = (): void => {
      updateChatTaskStatus(task, 'failed');
      updateChatTaskStatus(task, 'completed');
    };
    writeTransaction(write);
    write();
    expect(written).toEqual([]);
    await Promise.resolve();
    expect(written).toEqual([[task]]);
  });
});
