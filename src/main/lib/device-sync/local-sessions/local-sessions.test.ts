import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { withSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import { activeTaskCondition } from '#main/lib/data/sidebar/task-conditions.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { SdkSession } from '../session-sdk/api.ts';
import { captureLocalSessionContext, readLocalSessionRow } from './session-context.ts';
import { createLocalSessionTransport } from './session-transport.ts';

test('a session is read only by its user, in its app mode, while it is active', () => {
  openTestDatabase();
  getDatabase().insert(projects).values({ id: 'p', name: 'p', path: '/p' }).run();
  const target = createTestConversation({ projectId: 'p' });
  const { chatId, subChatId } = target;
  const read = () => readLocalSessionRow(chatIdentityCondition(), subChatId);
  runWithTestIdentity(() => {
    expect(read()).toMatchObject({ chat: { id: chatId }, subChat: { id: subChatId } });
    const context = captureLocalSessionContext(target);
    expect(context.workspaceId).toBe('p');
    context.assertCurrent();
    withSessionNamespace('shop', () => {
      expect(() => context.assertCurrent()).toThrow('SCOPE_STALE');
      expect(() => captureLocalSessionContext(target)).toThrow('ACCESS_DENIED');
    });
  });
  runWithTestIdentity(() => {
    expect(read).toThrow('ACCESS_DENIED');
    expect(() => captureLocalSessionContext(target)).toThrow('ACCESS_DENIED');
  }, 'other');
  getDatabase().update(chats).set({ archivedAt: new Date() }).where(eq(chats.id, chatId)).run();
  runWithTestIdentity(() => {
    expect(() => readLocalSessionRow(activeTaskCondition('standard'), subChatId)).toThrow(
      'NOT_FOUND',
    );
    expect(() => captureLocalSessionContext(target)).toThrow('ACCESS_DENIED');
  });
});

test('the transport serves only this computer and only the fields that it knows', async () => {
  const session = { sessionId: 's', runtimeState: 'idle', eventStreamId: 'e' } as SdkSession;
  let deviceId = 'desk';
  const transport = createLocalSessionTransport(
    {
      list: async ({ name }) => ({ items: name ? [] : [session], nextCursor: 'n' }),
      get: async () => session,
      read: async (step) => step(),
    },
    () => deviceId,
  );
  const desk = { deviceId: 'desk' };
  expect(await transport.listSessions({ limit: 1, pageSize: undefined }, desk)).toMatchObject({
    items: [{ id: 's', extra_data: { desktop_device_id: 'desk' } }],
    nextCursor: 'n',
  });
  await expect(transport.listSessions({ pageSize: 5 }, desk)).rejects.toThrow('UNSUPPORTED');
  await expect(transport.listSessions({ cursor: 5 }, desk)).rejects.toThrow('INVALID_ARGUMENT');
  const answer = transport.getSession({ sessionId: 's' }, desk);
  deviceId = 'other';
  await expect(answer).rejects.toThrow('SCOPE_STALE');
});
