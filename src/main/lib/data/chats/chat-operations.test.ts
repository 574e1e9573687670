import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { scheduledTasks, taskRunLogs } from '../scheduled-tasks/schema.ts';
import { searchChatsByContent } from '../sidebar/operations/search-chats.ts';
import { clearChatGroup, setChatGroupColor } from './chat-groups.ts';
import { listRecentChats } from './chat-lists.ts';
import { getChatRow } from './read-chats.ts';
import { renameSubChat } from './update-chats.ts';

it('dissolves a group among the active chats and keeps the rest of their ext', () => {
  openTestDatabase();
  const plain = createTestConversation().chatId;
  const legacy = createTestConversation({ ext: '{"sidebarGroupColor":"red","a":1}' }).chatId;
  const archived = createTestConversation({ archivedAt: new Date() }).chatId;
  runWithTestIdentity(() => {
    for (const id of [plain, archived]) setChatGroupColor({ id, groupColor: 'red' });
    expect(clearChatGroup('red')).toEqual({ success: true, clearedCount: 2 });
    expect([plain, legacy, archived].map((id) => getChatRow(id)?.ext)).toEqual([
      null,
      '{"a":1}',
      '{"sidebarGroupId":"red","sidebarGroupColor":"red"}',
    ]);
    expect(listRecentChats({ limit: 9 })).toHaveLength(2);
    expect(() => setChatGroupColor({ id: 'missing' })).toThrow('Chat not found');
  });
});

it.each([
  ['user', true, true],
  ['title', true, false],
  ['user', false, false],
])('a rename by %s, customer profile %s, locks an IM name: %s', (source, isCustomer, isLocked) => {
  openTestDatabase();
  const { chatId, subChatId: id } = createTestConversation({ chatType: 'im' });
  runWithTestIdentity(() => {
    expect(renameSubChat({ id, name: 'Team', source }, isCustomer)?.name).toBe('Team');
    expect(getChatRow(chatId)?.ext).toBe(isLocked ? '{"nameLockedByUser":true}' : null);
  });
});

it('finds a scheduled task by name through the chat of its latest remaining run', () => {
  openTestDatabase();
  const runs = [{}, {}, { deletedAt: new Date() }].map((chat) => createTestConversation(chat));
  runWithTestIdentity(() => {
    const { identityKey } = getChatRow(runs[0]!.chatId)!;
    const task = { id: 't', name: 'Weekly Digest', schedule: '{}', payload: '{}', identityKey };
    getDatabase().insert(scheduledTasks).values(task).run();
    const logs = runs.map(({ chatId }, runAt) => ({
      taskId: 't',
      chatId,
      runAt,
      status: 'ok' as const,
    }));
    getDatabase().insert(taskRunLogs).values(logs).run();
    const search = { query: 'digest', limit: 5 };
    expect(searchChatsByContent(search)).toEqual([]);
    expect(searchChatsByContent({ ...search, includeCronTasks: true })).toEqual([
      { id: runs[1]!.chatId, name: 'Weekly Digest', messages: [] },
    ]);
  });
});
