import { eq } from 'drizzle-orm';
import { expect, it } from 'vitest';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { getDatabase } from '../db/database.ts';
import { appendMessages } from '../messages/message-writes.ts';
import { subChats } from './schema.ts';
import {
  getDesktopControlSession,
  getLatestSessionIdByChatId,
  listDesktopControlSessions,
  setSubChatAcpBackendHandle,
  setWorkspaceModeId,
} from './sub-chat-sessions.ts';

it('lists the conversations that can be controlled remotely', () => {
  openTestDatabase();
  const { chatId, subChatId } = createTestConversation({ name: 'Report' });
  const updatedAt = new Date(5000);
  getDatabase().update(subChats).set({ updatedAt }).where(eq(subChats.id, subChatId)).run();
  const branch = { chatId, name: 'Second try', modelLevel: 'best' };
  for (const id of ['x', 'y']) {
    getDatabase()
      .insert(subChats)
      .values({ id, ...branch, updatedAt: new Date(9000) })
      .run();
  }
  const hidden = createTestConversation({ archivedAt: new Date() });
  const foreign = createTestConversation({ owner: 'stranger' });
  runWithTestIdentity(() => {
    const [first, ...others] = listDesktopControlSessions(9);
    expect(first).toEqual({
      session_id: 'y',
      chat_id: chatId,
      title: 'Second try',
      model: 'best',
    });
    expect(others.map(({ session_id, title }) => [session_id, title])).toEqual([
      ['x', 'Second try'],
      [subChatId, 'Report'],
    ]);
    expect(listDesktopControlSessions(1, 1)).toEqual([others[0]]);
    expect(getDesktopControlSession('y')).toEqual(first);
    expect(getDesktopControlSession(hidden.subChatId)).toBeNull();
    expect(() => getDesktopControlSession(foreign.subChatId)).toThrow('IDENTITY_OWNER_MISMATCH');
  });
});

it('returns the session ids of the latest conversation', () => {
  openTestDatabase();
  const conversation = createTestConversation();
  const { chatId, subChatId } = conversation;
  const say = (count: number, metadata = {}) => {
    const messages = Array.from({ length: count }, () => ({
      id: crypto.randomUUID(),
      role: 'assistant' as const,
      parts: [],
      metadata,
    }));
    appendMessages({ ...conversation, messages });
  };
  const known = { chatId, subChatId, sessionId: null, turnId: chatId };
  runWithTestIdentity(() => {
    say(1, { requestSetId: 'one' });
    say(1, { requestSetId: '' });
    expect(getLatestSessionIdByChatId(chatId)).toEqual({ ...known, requestSetId: 'one' });
    say(19);
    expect(getLatestSessionIdByChatId(chatId)).toEqual({ ...known, requestSetId: null });
  });
});

it('stores the workspace mode and the ACP handle of a conversation', () => {
  openTestDatabase();
  const { subChatId } = createTestConversation();
  const read = () => JSON.parse(getDatabase().select().from(subChats).get()?.ext ?? '{}');
  runWithTestIdentity(() => {
    setWorkspaceModeId({ subChatId, workspaceModeId: 'design' });
    expect(setSubChatAcpBackendHandle({ id: subChatId, backendHandle: 'handle' }).success).toBe(
      true,
    );
    expect(read()).toEqual({ workspaceModeId: 'design', acpBackendHandle: 'handle' });
    setWorkspaceModeId({ subChatId, workspaceModeId: null });
    expect(read()).toEqual({ acpBackendHandle: 'handle' });
    expect(setSubChatAcpBackendHandle({ id: 'missing', backendHandle: 'handle' }).success).toBe(
      false,
    );
  });
});
