import { expect, it, onTestFinished } from 'vitest';
import {
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { archiveChatsBatch } from '../chats/archive-chats.ts';
import { deleteChat } from '../chats/delete-chats.ts';
import { getDatabase } from '../db/database.ts';
import { appendMessage } from '../messages/message-writes.ts';
import { createLocalProject, deleteLocalProject } from '../projects/local-projects.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { moveCronGroup, reorderCronGroup } from './operations/group-moves.ts';
import {
  onSidebarPinnedChanged,
  type SidebarPinnedChange,
  withSidebarTaskLayoutTransaction,
} from './pinned-changes.ts';
import { searchChatsByContent } from './operations/search-chats.ts';
import { importLegacySidebarTaskLayout, readSidebarLayout } from './sidebar-layout.ts';
import { moveTask, setSidebarSort } from './operations/sidebar-moves.ts';
import { listActiveTasks, listOrdinaryTasks } from './sidebar-tasks.ts';
import { moveTaskToLocalProject } from './operations/task-moves.ts';

const project = { name: 'Taxes', icon: 'folder', iconColor: 'gray', rootPaths: [] } as const;

let day = 30;
/** Creates a task that was last used earlier than all previous ones. */
const createTask = (more: Parameters<typeof createTestConversation>[0] = {}): string =>
  createTestConversation({ lastRoundStartedAt: new Date(Date.UTC(2026, 0, day--)), ...more })
    .chatId;

function createRuns(id: string, count: number): string[] {
  const { identityKey } = testIdentityScope();
  const task = { id, identityKey, name: 'Backup', schedule: '{}', payload: '{}' };
  getDatabase().insert(scheduledTasks).values(task).run();
  return Array.from({ length: count }, () => {
    const chatId = createTask({ ext: '{"isCronChat":true}' });
    // A manual retry adds a second run to the same chat.
    const run = { taskId: id, chatId, runAt: 1, status: 'ok' } as const;
    getDatabase().insert(taskRunLogs).values([run, run]).run();
    return chatId;
  });
}

function move(taskId: string, container: TaskMove['container'], position?: TaskMove['position']) {
  const expectedRevision = readSidebarLayout().revision;
  return moveTask({ taskId, container, position, expectedRevision });
}

const listProjects = () =>
  Object.fromEntries(listActiveTasks(99).map(({ id, localProjectId }) => [id, localProjectId]));

it('moves the runs of a scheduled task and of an automation rule as one row', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const first = createTask();
    const runs = createRuns('backup:1', 3);
    const origin = { executionId: crypto.randomUUID(), ruleId: 'rule', ruleName: 'Every morning' };
    const ext = JSON.stringify({ automationExecutionOrigin: origin });
    const executions = [createTask({ ext }), createTask({ ext })];
    const last = createTask();
    const backup = toSidebarCronGroupTaskId('backup:1', null);
    const morning = toSidebarAutomationGroupTaskId('rule', null);
    expect(listActiveTasks(99).map(({ group }) => group?.id)).toEqual([
      undefined,
      ...runs.map(() => backup),
      ...executions.map(() => morning),
      undefined,
    ]);

    const preferences = { pinned: 'recency', projects: 'manual', recent: 'manual' } as const;
    setSidebarSort({ preferences, expectedRevision: 0 });
    const recent = { type: 'recent' } as const;
    expect(move(last, recent, { edge: 'before', anchorId: morning }).orders.recent).toEqual([
      first,
      backup,
      last,
      morning,
    ]);
    expect(move(backup, { type: 'pinned' }).pinnedTaskIds).toEqual([backup]);

    const { id: projectId } = createLocalProject({ ...project, rootPaths: [] }).project;
    const container = { type: 'project', projectId } as const;
    expect(move(backup, container)).toMatchObject({
      pinnedTaskIds: [],
      orders: { tasks: { [projectId]: [toSidebarCronGroupTaskId('backup:1', projectId)] } },
    });
    move(morning, container);
    expect(listProjects()).toEqual({
      [first]: null,
      [last]: null,
      ...Object.fromEntries([...runs, ...executions].map((id) => [id, projectId])),
    });
    expect(() => move(backup, container)).toThrow(
      expect.objectContaining({ code: 'CHAT_NOT_FOUND' }),
    );
    const task = () => getDatabase().select().from(scheduledTasks).get();
    getDatabase().update(scheduledTasks).set({ localProjectId: projectId }).run();
    move(toSidebarCronGroupTaskId('backup:1', projectId), { type: 'pinned' });
    deleteLocalProject(projectId);
    expect(readSidebarLayout().pinnedTaskIds).toEqual([backup]);
    expect(task()).toMatchObject({ localProjectId: null, taskRevision: 1 });
  });
});

it('moves a single ordinary task for a caller without a layout', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { id: targetProjectId } = createLocalProject({ ...project, rootPaths: [] }).project;
    const chatId = createTask();
    moveTaskToLocalProject({ chatId, targetProjectId, expectedProjectId: null });
    expect(listProjects()).toEqual({ [chatId]: targetProjectId });
    const back = { chatId, targetProjectId: null };
    expect(() => moveTaskToLocalProject({ ...back, expectedProjectId: null })).toThrow(
      'PROJECT_CHANGED',
    );
    moveTaskToLocalProject(back);
    expect(listProjects()).toEqual({ [chatId]: null });

    const { chatId: channel } = createTestConversation({ chatType: 'im' });
    const refused = [
      channel,
      createRuns('backup', 3)[0]!,
      createTask({ ext: '{"isCronChat":true}' }),
      createTask({ ext: '{"agentExecutionOwner":{}}' }),
      createTask({ sourceChatId: channel }),
      createTask({ archivedAt: new Date() }),
    ];
    for (const id of refused) {
      expect(() => moveTaskToLocalProject({ chatId: id, targetProjectId })).toThrow(
        'CHAT_NOT_MOVABLE',
      );
    }
    expect(() => moveTaskToLocalProject({ chatId: 'gone', targetProjectId })).toThrow(
      expect.objectContaining({ code: 'CHAT_NOT_FOUND' }),
    );
  });
});

const executionExt = (more = {}) =>
  JSON.stringify({ automationExecutionOrigin: { ruleId: 'rule', ruleName: 'Mornings' }, ...more });
const morningGroup = toSidebarAutomationGroupTaskId('rule', null);

it('keeps application chats, runs and channel tasks out of the lists they do not belong in', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const channel = (archivedAt?: Date) =>
      createTestConversation({ chatType: 'im', archivedAt }).chatId;
    const ordinary = [
      createTask({ ext: 'not JSON' }),
      createTask({ sourceChatId: channel(new Date()) }),
      createTask({ ext: executionExt({ sidebarGroupId: 'blue' }) }),
    ];
    const runs = createRuns('backup', 1);
    createTask({ ext: '{"isCronChat":true}' });
    createTask({ sourceChatId: channel() });
    const owned = createTestConversation({ name: 'Zanzibar', ext: '{"agentExecutionOwner":{}}' });
    const parts = [{ type: 'text', text: 'Zanzibar' }] as const;
    appendMessage({ ...owned, message: { id: 'm', role: 'user', parts } });

    expect(listActiveTasks(99).map(({ id }) => id)).toEqual([...ordinary, ...runs]);
    expect(listOrdinaryTasks(99).map(({ id, group }) => group?.id ?? id)).toEqual(ordinary);
    expect(searchChatsByContent({ query: 'zanzibar', limit: 9 })).toEqual([]);
  });
});

it('reorders a cron group only as the caller saw it, and reports what a move changed', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const runs = createRuns('backup', 2);
    const { id: projectId } = createLocalProject({ ...project, rootPaths: [] }).project;
    const group = { cronTaskId: 'backup', sourceProjectId: null };
    const reorder = (container: TaskMove['container'], chatIds: string[]) => () =>
      reorderCronGroup({
        group: { ...group, chatIds },
        container,
        expectedRevision: 0,
        requireExactMembership: true,
      });
    const refused = [
      reorder({ type: 'pinned' }, runs.slice(1)),
      reorder({ type: 'pinned' }, [runs[0]!, 'gone']),
      reorder({ type: 'project', projectId }, runs),
    ];
    for (const change of refused) expect(change).toThrow('Cron task group membership has changed');
    expect(reorder({ type: 'pinned' }, runs)).not.toThrow();

    const moveTo = (targetProjectId: string, expectedRevision: number) =>
      moveCronGroup({ ...group, targetProjectId, taskOrder: { expectedRevision } });
    expect(() => moveTo(projectId, 0)).toThrow('SIDEBAR_LAYOUT_CHANGED');
    expect(() => moveTo('gone', 1)).toThrow('Project was not found');
    const moved = moveTo(projectId, 1);
    expect(moved.chatIds.toSorted()).toEqual(runs.toSorted());
    expect(moved).toMatchObject({
      sourceGroupId: toSidebarCronGroupTaskId('backup', null),
      targetGroupId: toSidebarCronGroupTaskId('backup', projectId),
    });
    expect(() => moveTo(projectId, 2)).toThrow('Cron task group was not found');
  });
});

it('leaves an automation group in place when one execution moves out of it', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const [chatId, other] = [
      createTask({ ext: executionExt() }),
      createTask({ ext: executionExt() }),
    ];
    const { id: targetProjectId } = createLocalProject({ ...project, rootPaths: [] }).project;
    move(chatId, { type: 'pinned' });
    moveTaskToLocalProject({ chatId, targetProjectId });
    expect(listProjects()).toEqual({ [chatId]: targetProjectId, [other]: null });
    expect(readSidebarLayout().pinnedTaskIds).toEqual([morningGroup]);
  });
});

it('announces pin changes once per transaction, and not after a rollback', () => {
  openTestDatabase();
  const events: SidebarPinnedChange[] = [];
  onTestFinished(onSidebarPinnedChanged((change) => events.push(change)));
  runWithTestIdentity(() => {
    const [task, execution] = [createTask(), createTask({ ext: executionExt() })];
    const pinAll = (ids: string[]) =>
      withSidebarTaskLayoutTransaction(() => ids.map((id) => move(id, { type: 'pinned' })));
    expect(() => pinAll([task, 'gone'])).toThrow('CHAT_NOT_FOUND');
    pinAll([task, execution]);
    pinAll([task]);
    move(task, { type: 'recent' });
    expect(events).toEqual([
      { taskIds: [task, morningGroup], affectedChatIds: [execution] },
      { taskIds: [task] },
    ]);
  });
});

it.each(['cron', 'automation'])(
  'removes a %s group from the layout with its last task',
  async (kind) => {
    openTestDatabase();
    await runWithTestIdentity(async () => {
      const [first, last] =
        kind === 'cron'
          ? createRuns('backup', 2)
          : [1, 2].map(() => createTask({ ext: executionExt() }));
      const groupId = listActiveTasks(1)[0]!.group!.id;
      move(groupId, { type: 'pinned' });
      archiveChatsBatch([last!]);
      await deleteChat(first!);
      expect(readSidebarLayout().pinnedTaskIds).toEqual([groupId]);
      await deleteChat(last!);
      expect(readSidebarLayout().pinnedTaskIds).toEqual([]);
    });
  },
);

it('initialises pins once, and refuses legacy pins that belong to no identity', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const importPins = (...pinnedTaskIds: string[]) =>
      importLegacySidebarTaskLayout({ pinnedTaskIds, legacySortMode: 'recency' });
    expect(() => importPins('task')).toThrow('IDENTITY_ACCESS_DENIED');
    expect([importPins(), importPins()]).toMatchObject([
      { imported: true, layout: { revision: 1 } },
      { imported: false, layout: { revision: 1 } },
    ]);
  });
});
