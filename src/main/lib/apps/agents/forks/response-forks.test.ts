import { eq } from 'drizzle-orm';
import { expect, test } from 'vitest';
import { createTestLifecycle } from '#main/lib/chat-sessions/lifecycle/test/test-lifecycle.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { agentExecutionOwner } from '#main/lib/data/chats/core/chat-fields.ts';
import { listAgentTasks } from '#main/lib/data/sidebar/sidebar-tasks.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { openDatabase } from '../database/agent-database.ts';
import { SessionCreationRepository } from '../sessions/own-agent/session-store.ts';
import { findAgentTaskBinding, ResponseForkService } from './response-forks.ts';

const appId = 'notes';

/** Creates a session of an application's agent that has answered twice: to the application, and then to the user. */
async function createAnsweredSession() {
  const chat = await createTestChat();
  chat.account.backend.models.arrange([{ text: 'One.' }, { text: 'Two.' }]);
  const lifecycle = createTestLifecycle(chat);
  const { asUser } = chat;
  const conversation = await lifecycle.beginAndWait('first');
  await chat.submit('second', conversation);
  await chat.sessions.getRunningTurn(conversation.subChatId)?.completion;

  const database = openDatabase(':memory:', appId);
  const databases = { forApp: () => database, assertCurrentAccess() {} };
  const sessions = new SessionCreationRepository({ databases });
  const source = sessions.createBound(
    { clientRequestId: 'session', state: { step: 1 } },
    { appId, assertCurrent() {} },
    { requestDigest: 'digest', installationId: 'installation' },
  );
  const owner = { appId, agent: source.agent, appSessionId: source.id };
  asUser(() => agentExecutionOwner.write(conversation.chatId, owner));

  const messages = asUser(() => getAllMessagesBySubChat(conversation.subChatId));
  const [answer, later] = messages.filter(({ role }) => role === 'assistant');
  const row = getDatabase()
    .select()
    .from(subChats)
    .where(eq(subChats.id, conversation.subChatId))
    .get()!;
  const addResponse = (id: string, status: string, forkCheckpoint?: object): void => {
    database
      .prepare(
        `INSERT INTO agent_responses VALUES
         (?, ?, 'app_session', 'scope', 'r', 'user', 'u', NULL, ?, '/', ?, 1, ?, 1, 1, 1, ?, ?)`,
      )
      .run(
        id,
        appId,
        source.id,
        status,
        JSON.stringify({ id, forkCheckpoint }),
        conversation.chatId,
        conversation.subChatId,
      );
  };
  const checkpoint = {
    messageId: answer!.id,
    sdkSessionId: row.sessionId!,
    sdkAssistantMessageId: answer!.metadata.sdkMessageUuid!,
    execution: {
      modelLevel: row.modelLevel,
      ext: row.ext,
      runtimeStrategy: 'zezezizi-native' as const,
    },
  };
  addResponse('response', 'completed', checkpoint);
  const { forks: chatForks } = lifecycle;
  const createForks = (
    overrides: Partial<ConstructorParameters<typeof ResponseForkService>[0]> = {},
  ) =>
    new ResponseForkService({
      databases,
      sessions,
      chats: chatForks,
      deletion: lifecycle.deletion,
      log,
      ...overrides,
    });
  const countTasks = () => asUser(() => listAgentTasks().get(appId)?.length);
  const context = { appId, installationId: 'installation', deadlineAt: Infinity };
  const request = { responseId: 'response', clientRequestId: 'fork', state: { step: 1 } };
  const forks = createForks();
  return {
    ...chat,
    ...lifecycle,
    conversation,
    source,
    sessions,
    checkpoint,
    later,
    addResponse,
    createForks,
    chatForks,
    forks,
    countTasks,
    context,
    request,
  };
}

test('a session is forked from a response once, with its agent, its state and its history', async () => {
  const all = await createAnsweredSession();
  const { asUser, forks, sessions, source, context, request, checkpoint } = all;
  const { messageId } = checkpoint;
  expect(asUser(() => forks.presentation(appId, source.id))).toEqual({
    forkPoints: [{ messageId, responseId: 'response' }],
  });
  const [fork, repeated] = await asUser(() =>
    Promise.all([forks.fork(request, context), forks.fork(request, context)]),
  );
  expect(repeated).toEqual(fork);
  expect(fork).toMatchObject({ kind: 'agentDock', state: { step: 1 }, agent: source.agent });
  expect(sessions.list(appId).data).toHaveLength(2);
  expect(all.countTasks()).toBe(2);
  expect(asUser(() => forks.presentation(appId, fork.id))).toEqual({
    forkPoints: [],
    forkSource: { sessionId: source.id, messageId, name: null },
  });
  const copy = getDatabase()
    .select({ ext: chats.ext, subChatId: subChats.id })
    .from(chats)
    .innerJoin(subChats, eq(subChats.chatId, chats.id))
    .all()
    .find(({ ext }) => agentExecutionOwner.read({ ext })?.appSessionId === fork.id)!;
  expect(all.textsOf(copy.subChatId)).toEqual(['first', 'One.']);

  const change = { appId, assertCurrent() {} };
  sessions.updateState(change, { sessionId: source.id, expectedRevision: 1, state: { step: 2 } });
  const states = ['fork', 'new'].map((id) => forks.state(appId, source.id, id));
  expect(states).toEqual([{ step: 1 }, { step: 2 }]);
  expect(() => forks.state(appId, fork.id, 'fork')).toThrow('Fork request source changed');
  const retry = (more: object, by = {}) =>
    asUser(() => forks.fork({ ...request, ...more }, { ...context, ...by }));
  await expect(retry({ state: null })).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });
  await expect(retry({}, { installationId: 'x' })).rejects.toThrow('another installation');
  await expect(retry({}, { deadlineAt: 1 })).rejects.toMatchObject({ code: 'DEADLINE_EXCEEDED' });
  const target = { appId, appSessionId: fork.id };
  await sessions.deleteSession({ ...target, expectedRevision: 1, deadlineAt: Infinity });
  await expect(retry({})).rejects.toThrow('Fork target Session was deleted');
});

test('only completed responses with a sound checkpoint can be forked', async () => {
  const { asUser, forks, addResponse, context, request, checkpoint, source } =
    await createAnsweredSession();
  addResponse('failed', 'failed', checkpoint);
  addResponse('bare', 'completed');
  addResponse('half', 'completed', { ...checkpoint, sdkAssistantMessageId: undefined });
  addResponse('more', 'completed', { ...checkpoint, more: 1 });
  const codeOf = async (responseId: string): Promise<unknown> =>
    asUser(() => forks.fork({ ...request, responseId }, context)).then(
      () => 'forked',
      (error: unknown) => (error as { code: string }).code,
    );
  const codes = await Promise.all(['failed', 'bare', 'half', 'more', 'missing'].map(codeOf));
  expect(codes).toEqual([
    'INVALID_REQUEST',
    'RESPONSE_UNAVAILABLE',
    'STORAGE_CORRUPTED',
    'STORAGE_CORRUPTED',
    'RESPONSE_NOT_FOUND',
  ]);
  expect(asUser(() => forks.presentation(appId, source.id)).forkPoints).toHaveLength(1);
});

test('the user forks from any answer, and the application’s agent goes on in the new task', async () => {
  const all = await createAnsweredSession();
  const { asUser, forks, sessions, conversation, later } = all;
  all.chatForks.registerDeskForks({
    getChatDeskComponentBinding: findAgentTaskBinding,
    fork: (target, copy) => forks.forkTask(target, copy),
  });
  const target = { ...conversation, messageId: later!.id };
  const fork = await asUser(() => all.chatForks.forkChatFromMessage(target));
  expect(fork).toMatchObject({ appId, forkedFrom: { chatId: conversation.chatId } });
  expect(all.textsOf(fork.subChats[0]!.id)).toEqual(['first', 'One.', 'second', 'Two.']);
  expect(sessions.list(appId).data).toHaveLength(2);
});

test('a fork that fails or is cut by a crash can be tried again, and leaves nothing twice', async () => {
  const all = await createAnsweredSession();
  const { asUser, sessions, context, request, createForks, countTasks } = all;
  const counts = () => [sessions.list(appId).data.length, countTasks()];
  const never = new Promise<never>(() => {});
  type Fork = typeof all.chatForks.forkConversationFromMessage;
  /** Forks with a service that never gets an answer, as if the application had exited. */
  const cut = async (clientRequestId: string, wrap: (fork: Fork, reached: () => void) => Fork) => {
    await new Promise<void>((reached) => {
      const fork = wrap((...call) => all.chatForks.forkConversationFromMessage(...call), reached);
      const cutForks = createForks({ chats: { forkConversationFromMessage: fork } });
      void asUser(() => cutForks.fork({ ...request, clientRequestId }, context));
    });
  };
  const retry = (clientRequestId: string) =>
    asUser(() => createForks().fork({ ...request, clientRequestId }, context));

  let checks = 0;
  const assertCurrent = (): void => {
    checks += 1;
    if (checks > 1) throw new Error('The application was removed');
  };
  await expect(
    asUser(() => all.forks.fork(request, { ...context, assertCurrent })),
  ).rejects.toThrow('The application was removed');
  expect(counts()).toEqual([1, 1]);
  await retry('fork');
  expect(counts()).toEqual([2, 2]);

  await cut(
    'hidden',
    (fork, reached) => (target, options) =>
      fork(target, {
        ...options,
        async beforePublish() {
          await options.beforePublish?.();
          reached();
          return never;
        },
      }),
  );
  expect(counts()).toEqual([3, 2]);
  await retry('hidden');
  expect(counts()).toEqual([3, 3]);

  await cut('complete', (fork, reached) => async (...call) => {
    await fork(...call);
    reached();
    return never;
  });
  expect(counts()).toEqual([4, 4]);
  const { id } = await retry('complete');
  expect(counts()).toEqual([4, 4]);
  expect(sessions.list(appId).data.map((session) => session.id)).toContain(id);
});
