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
  notifyManagedConversationChanged,
} from './core/conversation-changes.ts';
import { hasNativeTaskCompletionAfter, recordNativeTaskCompletion } from './native-completions.ts';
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

it('records the latest completion of a native task per identity', () => {
  openTestDatabase();
  const { chatId } = createTestConversation();
  const im = createTestConversation({ chatType: 'im' });
  const ofApp = createTestConversation({ ext: '{"agentExecutionOwner":{"appId":"notes"}}' });
  runWithTestIdentity(() => {
    recordNativeTaskCompletion(im.chatId, 3000);
    recordNativeTaskCompletion(ofApp.chatId, 3000);
    expect(hasNativeTaskCompletionAfter(0)).toBe(false);
    recordNativeTaskCompletion(chatId, 2000);
    recordNativeTaskCompletion(chatId, 1000);
    expect([1999, 2000].map((time) => hasNativeTaskCompletionAfter(time))).toEqual([true, false]);
    updateChatTaskStatus(chatId, 'completed');
    expect(hasNativeTaskCompletionAfter(2000)).toBe(true);
  });
  expect(runWithTestIdentity(() => hasNativeTaskCompletionAfter(0), 'bob')).toBe(false);
  recordNativeTaskCompletion(chatId, 500, 'account');
  const isRecordedFor = (owner: string) =>
    hasNativeTaskCompletionAfter(0, getDatabase(), () => owner);
  expect(['account', 'other'].map(isRecordedFor)).toEqual([true, false]);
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

it('counts changes and deletions for the holders of an authority revision', () => {
  const [all, one, other] = [undefined, 'one', 'other'].map((subChatId) =>
    captureConversationAuthorityRevision('chat', subChatId),
  );
  const seen = () =>
    [all, one, other].map((held) => [held!.revision, held!.deletedRevision].join());
  const target = { subChatIds: [], metadata: null, isPermanent: true };
  expect(() => notifyManagedConversationChanged('chat', 'deleted')).toThrow(
    'requires a captured target',
  );
  notifyManagedConversationChanged('another', 'deleted', undefined, target);
  notifyManagedConversationChanged('chat', 'updated');
  notifyManagedConversationChanged('chat', 'deleted', 'one', target);
  expect(seen()).toEqual(['2,1', '2,1', '2,0']);
  one!.release();
  one!.release();
  notifyManagedConversationChanged('chat', 'deleted', undefined, target);
  expect(seen()).toEqual(['3,2', '2,1', '3,1']);
  notifyManagedConversationChanged('chat', 'deleted', 'one', { ...target, subChatIds: ['other'] });
  expect(seen()).toEqual(['4,3', '2,1', '4,2']);
  all!.release();
  other!.release();
});
