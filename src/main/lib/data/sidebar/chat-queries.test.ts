import { beforeEach, expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { localProjects } from '../projects/schema.ts';
import { updateCronGroupProjectMembership } from '../projects/task-memberships.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { readActiveChatRows, readHistoricalChatRows } from './chat-queries.ts';

const { identityKey } = testIdentityScope();
const at = (seconds: number) => new Date(seconds * 1000);
const idsOf = (rows: { id: string }[]) => rows.map(({ id }) => id);
const origin = { ruleId: 'rule' };

beforeEach(() => {
  const database = openTestDatabase();
  database
    .insert(localProjects)
    .values({ id: 'p', identityKey, name: 'P', icon: 'folder', iconColor: 'gray' })
    .run();
  const task = { identityKey, schedule: '{}', payload: '{}' };
  database
    .insert(scheduledTasks)
    .values([
      { ...task, id: 'backup', name: 'Backup' },
      { ...task, id: 'report', name: 'Report' },
    ])
    .run();
  const times = (seconds: number) => ({
    createdAt: at(seconds),
    updatedAt: at(seconds),
    lastRoundStartedAt: at(seconds),
  });
  const chats = [
    { id: 'plain', localProjectId: 'p', ...times(20) },
    { id: 'execution', ext: JSON.stringify({ automationExecutionOrigin: origin }), ...times(10) },
    {
      id: 'grouped',
      ext: JSON.stringify({ automationExecutionOrigin: origin, sidebarGroupId: 'x' }),
      ...times(10),
    },
    { id: 'run1', ...times(30) },
    { id: 'run2', ...times(40) },
    { id: 'owned', localProjectId: 'p', ext: '{"agentExecutionOwner":{}}', ...times(50) },
    { id: 'archived', localProjectId: 'p', archivedAt: at(70), ...times(60) },
    { id: 'older', archivedAt: at(65) },
    { id: 'trashed', localProjectId: 'p', archivedAt: at(70), deletedAt: at(80) },
  ];
  for (const chat of chats) createTestConversation(chat);
  const runs = [
    ['backup', 'run1', 100],
    ['backup', 'run2', 200],
    ['backup', 'archived', 400],
    ['report', 'archived', 300],
  ] as const;
  for (const [taskId, chatId, runAt] of runs) {
    getDatabase().insert(taskRunLogs).values({ taskId, chatId, runAt, status: 'ok' }).run();
  }
});

it('pages active chats across equal times, and lists each hidden chat once with its scheduled task', () => {
  expect(idsOf(readActiveChatRows([]))).toEqual(['run2', 'run1', 'plain', 'grouped', 'execution']);
  expect(idsOf(readActiveChatRows([], { limit: 4 })).at(-1)).toBe('execution');
  const after = { updatedAt: at(10), id: 'execution' };
  expect(idsOf(readActiveChatRows([], { limit: 4, after }))).toEqual(['grouped']);

  expect(readHistoricalChatRows('archived', [], { limit: 1 })).toMatchObject([
    { id: 'archived', cronTaskName: 'Report', cronRunAt: 400 },
  ]);
  const page = { limit: 9, after: { updatedAt: at(70), id: 'archived' } };
  expect(readHistoricalChatRows('archived', [], page)).toMatchObject([
    { id: 'older', cronTaskName: null, cronRunAt: null },
  ]);
  expect(idsOf(readHistoricalChatRows('deleted', []))).toEqual(['trashed']);
});

it('moves part of a cron group, but nothing if one of the chats is not a member', () => {
  runWithTestIdentity(() => {
    const move = { taskId: 'backup', sourceProjectId: null, targetProjectId: 'p' };
    expect(updateCronGroupProjectMembership({ ...move, chatIds: ['run1', 'execution'] })).toEqual(
      [],
    );
    expect(updateCronGroupProjectMembership({ ...move, chatIds: ['run1'] })).toEqual(['run1']);
    expect(updateCronGroupProjectMembership(move)).toEqual(['run2']);
  });
});
