import { expect, it } from 'vitest';
import {
  toSidebarAutomationGroupTaskId,
  toSidebarCronGroupTaskId,
} from '#shared/sidebar/group-ids.ts';
import type { TaskMove } from '#shared/sidebar/sidebar-requests.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { createLocalProject, deleteLocalProject } from '../projects/local-projects.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { readSidebarLayout } from './sidebar-layout.ts';
import {
  moveTask,
  moveTaskToLocalProject,
  setSidebarTaskSortPreferences,
} from './sidebar-moves.ts';
import { listActiveTasks } from './sidebar-tasks.ts';

const project = { name: 'Taxes', icon: 'folder', iconColor: 'gray', rootPaths: [] } as const;

let day = 30;
/** Each was used before the one that was made before it. */
const createTask = (more: Parameters<typeof createTestConversation>[0] = {}): string =>
  createTestConversation({ lastRoundStartedAt: new Date(Date.UTC(2026, 0, day--)), ...more })
    .chatId;

function createRuns(id: string, count: number): string[] {
  const { identityKey } = testIdentityScope();
  const task = { id, identityKey, name: 'Backup', schedule: '{}', payload: '{}' };
  getDatabase().insert(scheduledTasks).values(task).run();
  return Array.from({ length: count }, () => {
    const chatId = createTask({ ext: '{"isCronChat":true}' });
    // Started again by hand, so that there are two rows for one chat.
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
    setSidebarTaskSortPreferences({ preferences, expectedRevision: 0 });
    const recent = { type: 'recent' } as const;
    expect(move(last, recent, { edge: 'before', anchorId: morning }).orders.recent).toEqual([
      first,
      backup,
      last,
      morning,
    ]);
    expect(move(runs[1]!, { type: 'pinned' }).pinnedTaskIds).toEqual([backup]);

    const { id: projectId } = createLocalProject({ ...project, rootPaths: [] });
    const container = { type: 'project', projectId } as const;
    expect(move(backup, container)).toMatchObject({
      pinnedTaskIds: [],
      orders: { tasks: { [projectId]: [toSidebarCronGroupTaskId('backup:1', projectId)] } },
    });
    move(executions[0]!, container);
    expect(listProjects()).toEqual({
      [first]: null,
      [last]: null,
      ...Object.fromEntries([...runs, ...executions].map((id) => [id, projectId])),
    });
    expect(() => move(backup, container)).toThrow('CHAT_NOT_FOUND');
    const task = () => getDatabase().select().from(scheduledTasks).get();
    getDatabase().update(scheduledTasks).set({ localProjectId: projectId }).run();
    deleteLocalProject(projectId);
    expect(task()).toMatchObject({ localProjectId: null, taskRevision: 1 });
  });
});

it('moves a task for somebody who sees no sidebar, from where they have seen it', () => {
  openTestDatabase();
  runWithTestIdentity(() => {
    const { id: targetProjectId } = createLocalProject({ ...project, rootPaths: [] });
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
      createTask({ sourceChatId: channel }),
      createTask({ archivedAt: new Date() }),
    ];
    for (const id of refused) {
      expect(() => moveTaskToLocalProject({ chatId: id, targetProjectId })).toThrow(
        'CHAT_NOT_MOVABLE',
      );
    }
    expect(() => moveTaskToLocalProject({ chatId: 'gone', targetProjectId })).toThrow(
      'CHAT_NOT_FOUND',
    );
  });
});
