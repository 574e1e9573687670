import { expect, it, onTestFinished, vi } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { projects } from '../projects/schema.ts';
import {
  archiveChatsBatch,
  markChatsDeleted,
  restoreChatsBatch,
  restoreDeletedChatsBatch,
  setSessionArchived,
} from './archive-chats.ts';
import {
  onConversationChanged,
  onManagedConversationChanged,
} from './core/conversation-changes.ts';
import { getForkedChatName } from './copy-conversation.ts';
import { deleteChat } from './delete-chats.ts';
import { getSubChatRecord } from './page-records.ts';
import {
  getChatWithDetails,
  getSubChatById,
  listArchivedChats,
  listDeletedChats,
} from './read-chats.ts';
import { addChatDirectories, renameSubChat, updateSubChatMessageFeedback } from './update-chats.ts';

it('archives, deletes and restores a selection of tasks atomically', () => {
  openTestDatabase();
  const chat = createTestConversation({ name: 'Report' });
  const shop = createTestConversation({ sessionNamespace: 'shop' });
  const changes: string[] = [];
  const stop = onConversationChanged(({ type }) => changes.push(type));
  runWithTestIdentity(() => {
    const ids = [chat.chatId];
    expect(() => archiveChatsBatch([...ids, shop.chatId])).toThrow('CHAT_MODE_CONFLICT');
    expect(listArchivedChats()).toEqual([]);
    archiveChatsBatch(ids);
    archiveChatsBatch(ids);
    expect(listArchivedChats()).toMatchObject([{ name: 'Report', since: expect.any(Date) }]);
    restoreChatsBatch(ids);
    archiveChatsBatch(ids);
    markChatsDeleted(ids);
    expect([listArchivedChats().length, listDeletedChats().length]).toEqual([0, 1]);
    restoreDeletedChatsBatch(ids);
    expect(getChatWithDetails(chat.chatId)).toMatchObject({ archivedAt: null, deletedAt: null });
  });
  stop();
  expect(changes).toEqual(['archived', 'unarchived', 'archived', 'deleted', 'unarchived']);
});

it('changes a task for its owner only', async () => {
  openTestDatabase();
  const { chatId, subChatId } = createTestConversation({ additionalDirectories: '["/a"]' });
  const give = (feedback: string) =>
    updateSubChatMessageFeedback({ subChatId, messageId: 'm', feedback });
  runWithTestIdentity(() => {
    renameSubChat({ id: subChatId, name: 'Report' });
    give('up');
    expect(addChatDirectories(chatId, ['/a', '/b/', '/b'])).toEqual(['/b']);
    expect(getSubChatRecord(subChatId)).toMatchObject({
      name: 'Report',
      messageFeedbacks: { m: 'up' },
      chat: { name: 'Report', additionalDirectories: ['/a', '/b'], hasPrivateWorkspace: true },
    });
    give('none');
    expect(getSubChatRecord(subChatId)?.messageFeedbacks).toEqual({});
    expect([getChatWithDetails('missing'), getSubChatById('missing')]).toEqual([null, null]);
  });
  const attempts: (() => unknown)[] = [
    () => getChatWithDetails(chatId),
    () => renameSubChat({ id: subChatId, name: 'Mine' }),
    () => give('up'),
    () => addChatDirectories(chatId, ['/c']),
    () => archiveChatsBatch([chatId]),
  ];
  expect(runWithTestIdentity(() => getSubChatById(subChatId), 'stranger')).toBeNull();
  for (const attempt of attempts) {
    expect(() => runWithTestIdentity(attempt, 'stranger')).toThrow('IDENTITY_OWNER_MISMATCH');
  }
  await expect(runWithTestIdentity(() => deleteChat(chatId), 'stranger')).rejects.toThrow(
    'IDENTITY_OWNER_MISMATCH',
  );
});

it('archives for another device only at the expected version', () => {
  openTestDatabase();
  const { chatId: sessionId } = createTestConversation();
  runWithTestIdentity(() => {
    const change = { sessionId, expectedVersion: 0, archived: true };
    expect(setSessionArchived(change)).toEqual({ sessionId, archived: true, version: 1 });
    expect(() => setSessionArchived({ ...change, archived: false })).toThrow(
      'SESSION_VERSION_CONFLICT',
    );
    expect(listArchivedChats()).toMatchObject([{ id: sessionId }]);
    expect(setSessionArchived({ sessionId, archived: false }).version).toBe(2);
    expect(listArchivedChats()).toEqual([]);
  });
});

it('announces a deletion with a snapshot of the chat', async () => {
  openTestDatabase();
  const metadata = '{"taskStatus":"failed"}';
  const { chatId, subChatId } = createTestConversation({ ext: metadata });
  const listener = vi.fn<Parameters<typeof onManagedConversationChanged>[0]>();
  onTestFinished(onManagedConversationChanged(listener));
  await runWithTestIdentity(async () => {
    markChatsDeleted([chatId]);
    await deleteChat(chatId);
  });
  expect(listener.mock.calls).toEqual(
    [false, true].map((isPermanent) => [
      chatId,
      'deleted',
      undefined,
      { subChatIds: [subChatId], metadata, isPermanent },
    ]),
  );
});

it('numbers the names of forks', () => {
  openTestDatabase();
  for (const name of ['Report', 'Report 2', 'Notes 3', 'Plan', 'Plan (5)', 'Plan B 9']) {
    createTestConversation({ name });
  }
  const project = { name: 'site', path: '/home/ann/site' };
  const { id: projectId } = getDatabase().insert(projects).values(project).returning().get();
  createTestConversation({ name: 'Report 8', projectId });
  createTestConversation({ name: 'Report 7', deletedAt: new Date() });
  const cases = {
    Report: 'Report 3',
    'Report 2': 'Report 3',
    'Notes 3': 'Notes 3 2',
    'Plan (5)': 'Plan 6',
    Plan: 'Plan 6',
  };
  runWithTestIdentity(() => {
    for (const [name, expected] of Object.entries(cases)) {
      expect(getForkedChatName(name, null)).toBe(expected);
    }
    expect(getForkedChatName('Report', projectId)).toBe('Report 9');
    expect(getForkedChatName(null, null)).toBeNull();
  });
});
