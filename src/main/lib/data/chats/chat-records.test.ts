import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { assertChatIdentitiesAccess, checkChatIdentityAccess } from '../ownership.ts';
import { assertChatsInMode, compareAndSwapSession, updateChatTaskStatus } from './chat-records.ts';
import { chats } from './schema.ts';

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
