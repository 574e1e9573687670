import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { withSessionNamespace } from '#main/lib/data/chats/core/session-namespace.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import { activeTaskCondition } from '#main/lib/data/sidebar/task-conditions.ts';
import { validWebAgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { createTranslator } from '#shared/locale/translate.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import type { SdkSession } from '../session-sdk/api.ts';
import { LocalEventProjection } from './event-projection.ts';
import { captureLocalSessionContext, readLocalSessionRow } from './session-context.ts';
import { createLocalSessionTransport } from './session-transport.ts';

interface Fragment {
  _meta: { local: { fragmentId: string; index: number; count: number; json: string } };
}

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

test('a running turn becomes valid records, without repeating what was reported', () => {
  const projection = new LocalEventProjection({
    sessionId: 's',
    idPrefix: 'p',
    t: createTranslator('en'),
  });
  const apply = (fact: Parameters<typeof projection.apply>[0]) => {
    const records = projection.apply(fact);
    expect(records.filter((record) => !validWebAgentEvent(record))).toEqual([]);
    return records;
  };
  const show = (...parts: object[]) =>
    apply({
      kind: 'message-patch',
      hostTurnId: 't',
      message: { id: 'm', role: 'assistant', parts: parts as MessagePart[], metadata: {} },
    });
  const call = { type: 'tool-Read', toolCallId: 'c', toolName: 'Read', state: 'input-available' };
  const updates = [
    show({ type: 'text', text: 'Hel' }),
    show({ type: 'text', text: 'Hello' }, call),
    show({ type: 'text', text: 'Hello' }, call),
    show({ type: 'text', text: 'Hello' }, { ...call, state: 'output-available', output: 'x' }),
  ].map((records) => records.map(({ update }) => update));
  expect(updates).toMatchObject([
    [{ messageId: 'm#0', content: { text: 'Hel' } }],
    [{ content: { text: 'lo' } }, { sessionUpdate: 'tool_call', status: 'in_progress' }],
    [],
    [{ sessionUpdate: 'tool_call_update', status: 'completed', rawOutput: 'x' }],
  ]);

  const large = { type: 'text', text: '"é'.repeat(100_000) };
  const fragments = show({ type: 'text', text: 'Hello' }, large);
  expect(fragments.map(({ seqId }) => seqId)).toEqual(fragments.map((_, index) => 5 + index));
  const pieces = fragments.map(({ update }) => (update as unknown as Fragment)._meta.local);
  expect(pieces).toMatchObject(
    pieces.map((_, index) => ({ fragmentId: 'p:fragment:5', index, count: pieces.length })),
  );
  const whole = JSON.parse(pieces.map(({ json }) => json).join('')) as object;
  expect(whole).toMatchObject({ messageId: 'm#1', content: large });

  const end = { kind: 'terminal', status: 'completed' } as const;
  expect(apply({ ...end, hostTurnId: 't' })).toMatchObject([
    {
      type: 'result',
      sub_type: 'prompt_response',
      turnId: 't',
      result: { stopReason: 'end_turn' },
    },
  ]);
  expect(apply({ ...end, hostTurnId: 't' })).toEqual([]);
  expect(apply({ ...end, hostTurnId: 'u', status: 'failed' })).toMatchObject([
    { type: 'error', sub_type: null, error: { code: -32603 } },
  ]);
  expect(() => projection.apply({ kind: 'invalidated', code: 'rollback' })).toThrow(
    'HISTORY_STALE',
  );
});
