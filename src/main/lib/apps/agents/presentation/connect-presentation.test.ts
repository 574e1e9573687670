import { expect, onTestFinished, test } from 'vitest';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { AgentExecutionConversations } from '#main/lib/data/chats/agent-conversations/execution-conversations.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { CapabilityContext } from '../../runtime/app-runtime.ts';
import { createContentCapability } from '../content/content-capability.ts';
import { openDatabase } from '../database/agent-database.ts';
import { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { connectAgentPresentation, openAgentPresentation } from './connect-presentation.ts';
import { getAgentConversations } from './new-conversations.ts';

const appId = 'notes';

test('the user starts a conversation with an application’s agent, which knows its content, and forks it', async () => {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const { creation, forks, deletion, textsOf } = createTestLifecycle(chat);
  const database = openDatabase(':memory:', appId);
  const databases = { forApp: () => database, assertCurrentAccess() {} };
  const sessions = new SessionCreationRepository({ databases });
  const presentation = openAgentPresentation({
    databases,
    sessions,
    tasks: { retrieve: () => null, onChanged: () => () => {} },
    forks,
    deletion,
    log,
    dataDirectory: temporaryDirectory(),
    findInstalled: (id) => (id === appId ? { installationId: 'installation' } : undefined),
    source: { resolveDefinition: async () => undefined, assertDefinitionCurrent() {} },
    conversations: new AgentExecutionConversations({
      createChat: (given) => creation.createChat(given),
    }),
  });
  onTestFinished(() => presentation.dispose());
  const { extensions, asUser } = chat;
  let isRemoved = false;
  const isInstalled = (): boolean => !isRemoved;
  const disconnect = connectAgentPresentation(
    { extensions, forks, isInstalled, log },
    () => presentation,
  );
  extensions.policies.register((policy, { chatId }) => {
    const { appSessionId } = agentExecutionOwner.read(getChatRow(chatId))!;
    const application = { appId, sessionId: String(appSessionId), serverName: '' };
    return { ...policy, application };
  });
  const start = (requestId: string, id = appId) =>
    asUser(() => getAgentConversations().start(id, requestId));

  await expect(start('first', 'missing')).rejects.toMatchObject({ code: 'CAPABILITY_UNAVAILABLE' });
  const { chatId } = await start('first');
  expect(await start('second')).toEqual({ chatId });
  const record = asUser(() => getChatRecord(chatId))!;
  expect(record).toMatchObject({ appId, name: null });
  const [session] = sessions.list(appId).data;
  const serveContent = createContentCapability(presentation.content);
  const serve = (operation: string, payload: unknown): unknown =>
    serveContent({ appId, installationId: 'installation' }, operation, payload, {
      ...({ signal: new AbortController().signal } as CapabilityContext),
      deadlineAt: Date.now() + 60_000,
    });
  serve('save', { id: 'order', title: 'Order', content: 'Three chairs' });
  serve('updateBindings', { sessionId: session!.id, bind: ['order'], unbind: [] });

  const target = { chatId, subChatId: record.subChats[0]!.id };
  await chat.submit('What did she order?', target);
  await chat.sessions.getRunningTurn(target.subChatId)?.completion;
  expect(chat.lastModelRequest()).toContain('Three chairs');
  const answer = asUser(() => getAllMessagesBySubChat(target.subChatId)).at(-1)!;
  const fork = await asUser(() => forks.forkChatFromMessage({ ...target, messageId: answer.id }));
  expect(fork.appId).toBe(appId);
  expect(textsOf(fork.subChats[0]!.id)).toEqual(['What did she order?', 'One.']);
  expect(sessions.list(appId).data).toHaveLength(2);
  isRemoved = true;
  const own = await asUser(() => forks.forkChatFromMessage({ ...target, messageId: answer.id }));
  expect(own.appId ?? null).toBeNull();
  expect(sessions.list(appId).data).toHaveLength(2);

  const { revision: expectedRevision, id: appSessionId } = session!;
  const deadlineAt = Date.now() + 60_000;
  await sessions.deleteSession({ appId, appSessionId, expectedRevision, deadlineAt });
  expect(presentation.content.readPending(appSessionId, { deadlineAt })).toBeUndefined();
  disconnect();
  expect(() => getAgentConversations()).toThrow('have not started');
});
