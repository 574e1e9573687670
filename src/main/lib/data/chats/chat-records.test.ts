import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { assertChatIdentitiesAccess, checkChatIdentityAccess } from '../ownership.ts';
import {
  assertChatsInMode,
  compareAndSwapSession,
  resolveCallerSessionNamespace,
  updateChatTaskStatus,
} from './chat-records.ts';
import {
  captureConversationAuthorityRevision,
  notifyConversationChanged,
} from './conversation-changes.ts';
import { hasNativeTaskCompletionAfter, recordNativeTaskCompletion } from './native-completions.ts';
import { chats } from './schema.ts';
import { renameSubChat } from './update-chats.ts';

const read = (id: string) => getDatabase().select().from(chats).where(eq(chats.id, id)).get();

it('lets one of two changes through that started from the same version', () => {
  openTestDatabase();
  const { chatId: sessionId } = createTestConversation({ name: 'Old' });
  const rename = (name: string) =>
    compareAndSwapSession({ sessionId, expectedVersion: 0, patch: { name } });
  runWithTestIdentity(() => {
    expect(rename('First')).toEqual({ version: 1 });
    expect(() => rename('Second')).toThrow('SESSION_VERSION_CONFLICT');
    expect(compareAndSwapSession({ sessionId, patch: {} })).toEqual({ version: 2 });
    expect(read(sessionId)?.name).toBe('First');
  });
  expect(() => runWithTestIdentity(() => rename('Theirs'), 'stranger')).toThrow(
    'IDENTITY_OWNER_MISMATCH',
  );
});

it('changes only its own members of what a chat keeps', () => {
  openTestDatabase();
  const { chatId } = createTestConversation({ ext: '{"fork":1}' });
  const damaged = createTestConversation({ ext: '{"fork":' });
  runWithTestIdentity(() => {
    updateChatTaskStatus(chatId, 'failed');
    expect(JSON.parse(read(chatId)!.ext!)).toMatchObject({ fork: 1, taskStatus: 'failed' });
    expect(() => updateChatTaskStatus(damaged.chatId, 'failed')).toThrow(SyntaxError);
    expect(read(damaged.chatId)?.ext).toBe('{"fork":');
  });
});

it('knows whose chats they are, and of which mode', () => {
  openTestDatabase();
  const mine = createTestConversation();
  const shop = createTestConversation({ sessionNamespace: 'shop' });
  const { chatId: foreign } = createTestConversation({ owner: 'bob' });
  runWithTestIdentity(() => {
    expect(checkChatIdentityAccess('missing')).toBe(false);
    assertChatIdentitiesAccess([mine.chatId, shop.chatId]);
    for (const ids of [['missing'], [mine.chatId, foreign]]) {
      expect(() => assertChatIdentitiesAccess(ids)).toThrow('IDENTITY_OWNER_MISMATCH');
    }
  });
  assertChatsInMode([mine.chatId]);
  expect(() => assertChatsInMode([mine.chatId, shop.chatId])).toThrow('CHAT_MODE_CONFLICT');
});

it('remembers when a person was last done with a task', () => {
  openTestDatabase();
  const { chatId } = createTestConversation();
  const im = createTestConversation({ chatType: 'im' });
  runWithTestIdentity(() => {
    recordNativeTaskCompletion(im.chatId, 3000);
    expect(hasNativeTaskCompletionAfter(0)).toBe(false);
    recordNativeTaskCompletion(chatId, 2000);
    recordNativeTaskCompletion(chatId, 1000);
    expect([1999, 2000].map(hasNativeTaskCompletionAfter)).toEqual([true, false]);
    updateChatTaskStatus(chatId, 'completed');
    expect(hasNativeTaskCompletionAfter(2000)).toBe(true);
  });
  expect(runWithTestIdentity(() => hasNativeTaskCompletionAfter(0), 'bob')).toBe(false);
});

it('lets the user name the chat of a channel for good', () => {
  openTestDatabase();
  const task = createTestConversation();
  const im = createTestConversation({ chatType: 'im' });
  runWithTestIdentity(() => {
    for (const { subChatId } of [task, im]) renameSubChat({ subChatId, name: 'Mine' });
  });
  expect(read(im.chatId)?.ext).toBe('{"nameLockedByUser":true}');
  expect(read(task.chatId)?.ext).toBeNull();
});

it('finds the app mode of a tool by the conversation that calls it', () => {
  openTestDatabase();
  const shop = createTestConversation({ sessionNamespace: 'shop' });
  const { chatId } = createTestConversation();
  const trashed = createTestConversation({ deletedAt: new Date() });
  expect(resolveCallerSessionNamespace(chatId, shop.subChatId)).toBe('shop');
  expect(resolveCallerSessionNamespace(chatId, 'missing')).toBe('standard');
  expect(resolveCallerSessionNamespace(trashed.chatId)).toBeNull();
});

it('tells long work what has become of its conversation meanwhile', () => {
  const [all, one, other] = [undefined, 'one', 'other'].map((subChatId) =>
    captureConversationAuthorityRevision('chat', subChatId),
  );
  const seen = () =>
    [all, one, other].map((held) => [held!.revision, held!.deletedRevision].join());
  notifyConversationChanged({ chatId: 'another', type: 'deleted' });
  notifyConversationChanged({ chatId: 'chat', type: 'updated' });
  notifyConversationChanged({ chatId: 'chat', subChatId: 'one', type: 'deleted' });
  expect(seen()).toEqual(['2,1', '2,1', '2,0']);
  one!.release();
  one!.release();
  notifyConversationChanged({ chatId: 'chat', type: 'deleted' });
  expect(seen()).toEqual(['3,2', '2,1', '3,1']);
});
