import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { testIdentityScope } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { localProjects } from '../projects/schema.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { readChatLifecyclePage, readChatPresence, readChatPresences } from './chat-presence.ts';
import { readLocalProjectPage, readLocalProjectPresence } from './project-presence.ts';

const { identityKey } = testIdentityScope();
const scope = { identityKey, namespace: 'standard' };

it('syncs the tasks of the identity, but no automated runs', () => {
  openTestDatabase();
  createTestConversation({ id: 'a' });
  createTestConversation({ id: 'b', archivedAt: new Date() });
  createTestConversation({ id: 'c', owner: 'stranger' });
  createTestConversation({ id: 'd', sessionNamespace: 'shop' });
  createTestConversation({ id: 'e', deletedAt: new Date() });
  createTestConversation({ id: 'f', ext: '{"agentExecutionOwner":{}}' });
  const origin = { executionId: crypto.randomUUID(), ruleId: 'rule', ruleName: 'Morning' };
  createTestConversation({ id: 'g', ext: JSON.stringify({ automationExecutionOrigin: origin }) });
  createTestConversation({ id: 'h' });
  const task = { id: 'backup', identityKey, name: 'Backup', schedule: '{}', payload: '{}' };
  getDatabase().insert(scheduledTasks).values(task).run();
  const run = { taskId: 'backup', chatId: 'h', runAt: 1, status: 'ok' } as const;
  getDatabase().insert(taskRunLogs).values(run).run();
  createTestConversation({ id: 'i', ext: 'damaged' });
  createTestConversation({ id: 'k', ext: '{"isCronChat":true}' });
  createTestConversation({ id: 'l', chatType: 'im' });

  const ids = ['a', ...'abcdefghijkl'.split('')];
  const presences = [...readChatPresences(scope, ids)].map(([id, { kind }]) => `${id} ${kind}`);
  expect(presences).toEqual([
    'a visible',
    'b visible',
    ...['c', 'd', 'e', 'f', 'g', 'h'].map((id) => `${id} excluded`),
    'i visible',
    'j missing',
    'k excluded',
    'l excluded',
  ]);
  expect(readChatPresence(scope, 'a')).toMatchObject({ kind: 'visible', row: { id: 'a' } });

  const seen: string[] = [];
  for (let after: string | null = ''; after !== null;) {
    const page = readChatLifecyclePage(scope, { after, limit: 2 });
    seen.push(...page.rows.map(({ id }) => id));
    after = page.next;
  }
  expect(seen).toEqual(['a', 'b', 'i']);
});

it('syncs projects, including deleted ones', () => {
  openTestDatabase();
  const look = { icon: 'folder', iconColor: 'gray', identityKey };
  getDatabase()
    .insert(localProjects)
    .values([
      { ...look, id: 'a', name: 'Taxes' },
      { ...look, id: 'b', name: 'Old', deletedAt: new Date() },
      { ...look, id: 'c', name: 'Shop', sessionNamespace: 'shop' },
    ])
    .run();
  const kinds = ['a', 'b', 'c', 'd'].map((id) => readLocalProjectPresence(scope, id).kind);
  expect(kinds).toEqual(['visible', 'visible', 'excluded', 'missing']);
  const first = readLocalProjectPage(scope, { limit: 1 });
  expect(first).toMatchObject({ rows: [{ id: 'a' }], next: 'a' });
  expect(readLocalProjectPage(scope, { after: 'a', limit: 2 })).toMatchObject({
    rows: [{ id: 'b' }],
    next: null,
  });
});
