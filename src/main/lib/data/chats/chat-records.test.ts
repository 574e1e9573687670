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
import { notifyManagedConversationChanged } from './core/conversation-changes.ts';
import { chats } from './schema.ts';
import { renameSubChat } from './update-chats.ts';

const read = (id: string) => getDatabase().select().from(chats).where(eq(chats.id, id)).get();

it('accepts only one of two changes based on the same version', () => {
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

it('preserves the other members of ext, and ext text that is unreadable', () => {
  openTestDatabase();
  const { chatId } = createTestConversation({ ext: '{"fork":1}' });
  const damaged = createTestConversation({ ext: '{"fork":' });
  runWithTestIdentity(() => {
    updateChatTaskStatus(chatId, 'failed');
    expect(JSON.parse(read(chatId)!.ext!)).toMatchObject({ fork: 1, taskStatus: 'failed' });
    updateChatTaskStatus(damaged.chatId, 'failed');
    expect(JSON.parse(read(damaged.chatId)!.ext!)).toMatchObject({
      unreadableExt: '{"fork":',
      taskStatus: 'failed',
    });
  });
});

it('checks the owner and the namespace of chats', () => {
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

it('locks the name of a channel chat that the user renames', () => {
  openTestDatabase();
  const task = createTestConversation();
  const im = createTestConversation({ chatType: 'im' });
  runWithTestIdentity(() => {
    for (const { subChatId } of [task, im]) renameSubChat({ id: subChatId, name: 'Mine' }, true);
  });
  expect(read(im.chatId)?.ext).toBe('{"nameLockedByUser":true}');
  expect(read(task.chatId)?.ext).toBeNull();
});

it('resolves the namespace of a tool caller from its conversation', () => {
  openTestDatabase();
  const shop = createTestConversation({ sessionNamespace: 'shop' });
  const { chatId } = createTestConversation();
  const trashed = createTestConversation({ deletedAt: new Date() });
  expect(resolveCallerSessionNamespace(chatId, shop.subChatId)).toBe('shop');
  expect(resolveCallerSessionNamespace(chatId, 'missing')).toBe('standard');
  expect(resolveCallerSessionNamespace(trashed.chatId)).toBeNull();
});

it('a deletion is announced only with what it deletes', () => {
  expect(() => notifyManagedConversationChanged('chat', 'deleted')).toThrow(
    'requires a captured target',
  );
});
