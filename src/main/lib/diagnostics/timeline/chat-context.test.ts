import { eq } from 'drizzle-orm';
import { beforeEach, expect, it } from 'vitest';
import { messages } from '#main/lib/data/messages/schema.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import { scheduledTasks, taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import {
  assertFeedbackIdentityAccess,
  captureChatFeedbackDiagnostics,
  isCronFeedbackSubChat,
  readChatFeedbackWorkDir,
  readFeedbackForkParent,
  readFeedbackMessageMetadata,
  readHistoricalCandidate,
  readLocalFeedbackMetadataBatch,
  readNativeSessionDiagnostic,
} from './chat-context.ts';

const processCreatedAt = Date.UTC(2026, 0, 2);
const answer = {
  status: 'completed',
  source: 'sdk-projection',
  assistantMessageId: 'root',
  requestSetId: 'root',
  sessionId: 'session-1',
};

type Conversation = ReturnType<typeof createTestConversation>;

function addMessage(
  { chatId, subChatId }: Conversation,
  messageId: string,
  metadata: object | string,
  updatedAt = new Date(processCreatedAt - 1000),
): void {
  const text = typeof metadata === 'string' ? metadata : JSON.stringify(metadata);
  const sequence = getDatabase().$count(messages);
  const row = { chatId, subChatId, messageId, sequence, role: 'assistant', parts: '[]' } as const;
  getDatabase()
    .insert(messages)
    .values({ ...row, metadata: text, createdAt: updatedAt, updatedAt })
    .run();
}

const asUser = <Result>(work: () => Result): Result => runWithTestIdentity(work);

beforeEach(() => void openTestDatabase());

it('gives nothing of a chat that is not the one of the user who asks', () => {
  const own = createTestConversation();
  const other = createTestConversation({ owner: 'other' });
  addMessage(own, 'mine', { sessionId: 'a' });
  addMessage(other, 'theirs', { sessionId: 'b' });
  asUser(() => {
    expect(readFeedbackMessageMetadata({ ...own, messageId: 'mine' })).toEqual({ sessionId: 'a' });
    expect(readFeedbackMessageMetadata(own)).toBeUndefined();
    for (const reference of [
      other,
      { ...own, messageId: 'theirs' },
      { chatId: other.chatId, subChatId: own.subChatId },
      { subChatId: 'missing' },
    ]) {
      expect(() => assertFeedbackIdentityAccess(reference)).toThrow('IDENTITY_OWNER_MISMATCH');
    }
    expect(() => readLocalFeedbackMetadataBatch({ ...other, messageIds: [] })).toThrow('MISMATCH');
    expect(() => readChatFeedbackWorkDir(other.chatId)).toThrow('IDENTITY_OWNER_MISMATCH');
  });
});

it('finds the answers of an earlier run on which feedback can still be given', () => {
  const conversation = createTestConversation();
  addMessage(conversation, 'root', answer);
  addMessage(conversation, 'second', { status: 'completed', requestSetId: 'root' });
  addMessage(conversation, 'damaged', '{');
  addMessage(
    conversation,
    'new',
    { ...answer, assistantMessageId: 'new', requestSetId: 'new' },
    new Date(processCreatedAt),
  );
  const read = (messageId: string, target = conversation) =>
    asUser(() => readHistoricalCandidate({ ...target, messageId }, processCreatedAt + 999));
  expect(read('root')).toEqual({ sessionId: 'session-1', turnId: 'root' });
  expect(read('second')).toEqual({ sessionId: 'session-1', turnId: 'root' });
  expect([read('damaged'), read('new'), read('missing')]).toEqual([null, null, null]);

  const change = (metadata: object) =>
    getDatabase()
      .update(messages)
      .set({ metadata: JSON.stringify({ ...answer, ...metadata }), updatedAt: new Date(1000) })
      .where(eq(messages.messageId, 'root'))
      .run();
  for (const metadata of [
    { status: 'cancelled' },
    { source: 'sdk-transcript' },
    { feedbackReportedTarget: {} },
    { forkFeedbackSourceMessageId: 'a' },
    { assistantMessageId: 'other' },
    { sessionId: 'a b' },
  ]) {
    change(metadata);
    expect(read('second')).toBeNull();
  }
  change({});
  expect(read('second')).not.toBeNull();
  getDatabase()
    .insert(scheduledTasks)
    .values({ id: 't', name: '', schedule: '', payload: '' })
    .run();
  const run = { taskId: 't', subChatId: conversation.subChatId, runAt: 1, status: 'ok' } as const;
  getDatabase().insert(taskRunLogs).values(run).run();
  expect(asUser(() => isCronFeedbackSubChat(conversation.subChatId))).toBe(true);
  expect(read('second')).toBeNull();
});

it('leads from a fork to its source while that exists and is the same user’s', () => {
  const source = createTestConversation();
  const fork = {
    depth: 1,
    rootChatId: source.chatId,
    sourceChatId: source.chatId,
    sourceChatName: null,
    sourceSubChatId: source.subChatId,
    sourceMessageId: 'm',
  };
  const own = createTestConversation({ ext: JSON.stringify({ fork }) });
  const foreign = createTestConversation({ owner: 'other', ext: JSON.stringify({ fork }) });
  expect(readFeedbackForkParent(own)).toEqual({ ...source, messageId: 'm' });
  expect(readFeedbackForkParent(foreign)).toBeNull();
  expect(readFeedbackForkParent(source)).toBeNull();
  const bySource = eq(chats.id, source.chatId);
  getDatabase().update(chats).set({ deletedAt: new Date() }).where(bySource).run();
  expect(readFeedbackForkParent(own)).toBeNull();
});

it('describes a chat and its engine session without their content', async () => {
  const binding = {
    version: 1,
    engineId: 'opencode',
    generation: 2,
    historyState: 'ready',
    nativeSessionId: `ses_${'a'.repeat(129)}`,
    hostSessionId: 'h',
    subChatId: 's',
    ownerScopeKey: 'private-owner',
    storageNamespace: '/home/me',
    workingDirectory: '/home/me',
    executionLocationKey: 'l',
    historyCompatibilityKey: 'k',
    artifactIdentity: 'a',
  };
  const extension = (value: object) => JSON.stringify({ engineSessionBindingV1: value });
  expect(readNativeSessionDiagnostic(null)).toEqual({ status: 'missing' });
  expect(readNativeSessionDiagnostic('{')).toEqual({ status: 'unreadable' });
  expect(readNativeSessionDiagnostic(extension({ version: 2 }))).toEqual({ status: 'invalid' });
  expect(
    readNativeSessionDiagnostic(extension({ ...binding, nativeSessionId: 'ses_a1' })),
  ).toMatchObject({ status: 'present', nativeSessionId: 'ses_a1' });

  getDatabase().insert(projects).values({ id: 'p', name: 'p', path: '/work/p' }).run();
  const { chatId, subChatId } = createTestConversation({ projectId: 'p' });
  const bySubChat = eq(subChats.id, subChatId);
  getDatabase()
    .update(subChats)
    .set({ ext: extension(binding) })
    .where(bySubChat)
    .run();
  await asUser(async () => {
    expect(readChatFeedbackWorkDir(chatId)).toBe('/work/p');
    const { snapshot, assertActive, waitActive } = captureChatFeedbackDiagnostics(chatId);
    expect(snapshot?.conversations).toEqual([
      {
        subChatId,
        sessionId: null,
        isRunning: false,
        updatedAt: expect.any(String),
        engineSession: {
          status: 'present',
          engineId: 'opencode',
          generation: 2,
          historyState: 'ready',
        },
      },
    ]);
    assertActive();
    await waitActive();
    runWithTestIdentity(() => expect(assertActive).toThrow('IDENTITY_SCOPE_STALE'), 'other');
  });
  expect(asUser(() => readChatFeedbackWorkDir(createTestConversation().chatId))).toBeNull();
});
