import { and, eq, gt, inArray, isNull, lt } from 'drizzle-orm';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import {
  assertLocalIdentityScope,
  captureDataOwner,
  getChatIdentityScope,
  waitForChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import { parseEngineSessionBinding } from '#main/lib/agent-engines/bindings/binding-records.ts';
import { assertChatInCurrentMode } from '#main/lib/data/chats/chat-records.ts';
import { nativeChatCondition } from '#main/lib/data/chats/core/chat-conditions.ts';
import { isCronChat } from '#main/lib/data/chats/core/chat-fields.ts';
import { forkLineage } from '#main/lib/data/chats/fork-lineage.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase, withDatabase } from '#main/lib/data/db/database.ts';
import { messages } from '#main/lib/data/messages/schema.ts';
import { parseMetadata } from '#main/lib/data/messages/stored-message.ts';
import { assertChatIdentityAccess, checkSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { projects } from '#main/lib/data/projects/schema.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { MessageMetadata } from '#shared/messages/message.ts';

interface ConversationReference {
  chatId?: string;
  subChatId: string;
}

interface MessageReference extends ConversationReference {
  messageId?: string;
}

/** Throws `IDENTITY_OWNER_MISMATCH` unless the conversation, and the message if one is given, are the user's. */
export function assertFeedbackIdentityAccess({
  chatId,
  subChatId,
  messageId,
}: MessageReference): void {
  const scope = getChatIdentityScope();
  if (!scope) return;
  if (!checkSubChatIdentityAccess(subChatId, scope, chatId)) throw ownerMismatch();
  if (messageId !== undefined && !findMetadata(subChatId, messageId)) throw ownerMismatch();
}

export function readFeedbackMessageMetadata(
  reference: MessageReference,
): MessageMetadata | undefined {
  assertFeedbackIdentityAccess(reference);
  const { subChatId, messageId } = reference;
  const row = messageId === undefined ? undefined : findMetadata(subChatId, messageId);
  return row?.metadata ? parseMetadata(row.metadata) : undefined;
}

/** Throws `IDENTITY_OWNER_MISMATCH` unless the conversation belongs to the chat and the chat to the user. */
export function assertLocalFeedbackChat(
  { chatId, subChatId }: Required<ConversationReference>,
  database = getDatabase(),
): void {
  withDatabase(database, () => {
    const scope = getChatIdentityScope();
    if (scope) {
      if (!checkSubChatIdentityAccess(subChatId, scope, chatId)) throw ownerMismatch();
      return;
    }
    const byId = eq(subChats.id, subChatId);
    const row = database.select({ chatId: subChats.chatId }).from(subChats).where(byId).get();
    if (row?.chatId !== chatId) throw ownerMismatch();
  });
}

/** Returns whether the chat is one of the user's tasks. Throws `CHAT_MODE_CONFLICT` for a task of another app mode. */
export function isNativeHistoricalFeedbackChat(chatId: string): boolean {
  const chat = getDatabase()
    .select({ id: chats.id, sessionNamespace: chats.sessionNamespace })
    .from(chats)
    .where(
      and(
        eq(chats.id, chatId),
        eq(chats.chatType, 'task'),
        isNull(chats.deletedAt),
        isNull(chats.archivedAt),
        nativeChatCondition(chats.ext),
      ),
    )
    .get();
  if (!chat) return false;
  assertChatInCurrentMode(chat);
  return true;
}

/** Returns the message that a forked chat was copied from, unless it was deleted or is another user's. */
export function readFeedbackForkParent(
  { chatId }: { chatId: string },
  database = getDatabase(),
): { chatId: string; subChatId: string; messageId: string } | null {
  const fork = database
    .select({ ext: chats.ext, owner: chats.identityKey })
    .from(chats)
    .where(eq(chats.id, chatId))
    .get();
  const lineage = forkLineage.read(fork);
  if (!fork || !lineage) return null;
  const { sourceChatId, sourceSubChatId, sourceMessageId } = lineage;
  const source = database
    .select({ owner: chats.identityKey })
    .from(chats)
    .innerJoin(subChats, eq(subChats.chatId, chats.id))
    .where(
      and(eq(chats.id, sourceChatId), eq(subChats.id, sourceSubChatId), isNull(chats.deletedAt)),
    )
    .get();
  if (source?.owner !== fork.owner) return null;
  return { chatId: sourceChatId, subChatId: sourceSubChatId, messageId: sourceMessageId };
}

/** Returns the id of the message that heads a message's turn. Answers after a steered message name the first one. */
export function rootMessageId(messageId: string, { requestSetId }: MessageMetadata): string {
  return typeof requestSetId === 'string' && requestSetId !== '' ? requestSetId : messageId;
}

/**
 * Returns the metadata of the messages and of those that head their turns. With `historicalBefore`, only answers that
 * have not changed since then count.
 */
export function readLocalFeedbackMetadataBatch(
  request: {
    chatId: string;
    subChatId: string;
    messageIds: readonly string[];
    historicalBefore?: Date;
  },
  database = getDatabase(),
): Map<string, MessageMetadata> {
  const { subChatId, messageIds, historicalBefore } = request;
  assertLocalFeedbackChat(request, database);
  const read = (ids: Iterable<string>): [string, MessageMetadata][] =>
    database
      .select({ id: messages.messageId, metadata: messages.metadata })
      .from(messages)
      .where(
        and(
          eq(messages.subChatId, subChatId),
          inArray(messages.messageId, [...new Set(ids)]),
          historicalBefore && eq(messages.role, 'assistant'),
          historicalBefore && gt(messages.updatedAt, new Date(0)),
          historicalBefore && lt(messages.updatedAt, historicalBefore),
        ),
      )
      .all()
      .map(({ id, metadata }) => [id, parseMetadata(metadata)]);
  const found = new Map(read(messageIds));
  const roots = [...found].map(([id, metadata]) => rootMessageId(id, metadata));
  for (const [id, metadata] of read(roots.filter((id) => !found.has(id)))) found.set(id, metadata);
  return found;
}

export function isCronFeedbackSubChat(subChatId: string): boolean {
  assertFeedbackIdentityAccess({ subChatId });
  const chat = getDatabase()
    .select({ ext: chats.ext })
    .from(chats)
    .innerJoin(subChats, eq(subChats.chatId, chats.id))
    .where(eq(subChats.id, subChatId))
    .get();
  if (isCronChat.read(chat)) return true;
  const bySubChat = eq(taskRunLogs.subChatId, subChatId);
  const run = getDatabase().select({ id: taskRunLogs.id }).from(taskRunLogs).where(bySubChat).get();
  return run !== undefined;
}

const historicalId = /^[\w-]{1,128}$/;

/**
 * Returns the session and the turn under which the product's service takes feedback on an answer from an earlier run of
 * the application, or null if it takes none.
 */
export function readHistoricalCandidate(
  { chatId, subChatId, messageId }: { chatId: string; subChatId: string; messageId: string },
  processCreatedAt: number = performance.timeOrigin,
): { sessionId: string; turnId: string } | null {
  if (!Number.isFinite(processCreatedAt)) return null;
  const found = readLocalFeedbackMetadataBatch({
    chatId,
    subChatId,
    messageIds: [messageId],
    // The times of messages are whole seconds.
    historicalBefore: new Date(Math.floor(processCreatedAt / 1000) * 1000),
  });
  const message = found.get(messageId);
  if (!message || !isOriginalAnswer(message)) return null;
  const turnId = rootMessageId(messageId, message);
  const root = found.get(turnId);
  const isReportable =
    root !== undefined &&
    isOriginalAnswer(root) &&
    root.source === 'sdk-projection' &&
    !root.feedbackReportedTarget &&
    root.assistantMessageId === turnId &&
    root.requestSetId === turnId;
  if (!isReportable || !historicalId.test(turnId)) return null;
  if (!isNativeHistoricalFeedbackChat(chatId) || isCronFeedbackSubChat(subChatId)) return null;
  const { sessionId } = root;
  return typeof sessionId === 'string' && historicalId.test(sessionId)
    ? { sessionId, turnId }
    : null;
}

function isOriginalAnswer(metadata: MessageMetadata): boolean {
  const { status, forkFeedbackSourceMessageId, forkSourceDivider } = metadata;
  return status === 'completed' && !forkFeedbackSourceMessageId && !forkSourceDivider;
}

export interface NativeSessionDiagnostic {
  status: 'present' | 'missing' | 'invalid' | 'unreadable';
  engineId?: string;
  generation?: number;
  historyState?: string;
  nativeSessionId?: string;
  inputBudgetTokens?: number;
}

/** Describes the engine session that a conversation's `ext` column names. */
export function readNativeSessionDiagnostic(
  extensionText: string | null | undefined,
): NativeSessionDiagnostic {
  const fields = parseJson(extensionText || '{}');
  if (!isRecord(fields)) return { status: 'unreadable' };
  if (!fields.engineSessionBindingV1) return { status: 'missing' };
  const binding = parseEngineSessionBinding(fields.engineSessionBindingV1);
  if (!binding) return { status: 'invalid' };
  const { engineId, generation, historyState, nativeSessionId, inputBudgetTokens } = binding;
  return {
    status: 'present',
    engineId,
    generation,
    historyState,
    ...(/^ses_[A-Za-z\d]{1,128}$/.test(nativeSessionId) && { nativeSessionId }),
    inputBudgetTokens,
  };
}

export interface ChatFeedbackDiagnostics {
  chatId: string;
  chatType: string;
  sessionNamespace: string;
  isScheduledRun: boolean;
  isFork: boolean;
  conversations: {
    subChatId: string;
    sessionId: string | null;
    isRunning: boolean;
    updatedAt: string;
    engineSession: NativeSessionDiagnostic;
  }[];
}

/** Returns the facts of a chat that help to explain a problem, and checks that its owner is still signed in. */
export function captureChatFeedbackDiagnostics(
  chatId: string,
  { signal }: { signal?: AbortSignal } = {},
): {
  snapshot: ChatFeedbackDiagnostics | null;
  assertActive: () => void;
  /** Waits up to 30 seconds while the sign-in recovers. */
  waitActive: () => Promise<void>;
} {
  const scope = captureDataOwner();
  const assertActive = (): void => {
    if (scope) assertLocalIdentityScope(scope);
  };
  if (scope) assertChatIdentityAccess(chatId, scope);
  return {
    snapshot: readDiagnostics(chatId),
    assertActive,
    async waitActive() {
      if (!scope) return;
      const limit = AbortSignal.timeout(30_000);
      await waitForChatIdentityScope(scope, signal ? AbortSignal.any([signal, limit]) : limit);
      assertActive();
    },
  };
}

function readDiagnostics(chatId: string): ChatFeedbackDiagnostics | null {
  const chat = getDatabase().select().from(chats).where(eq(chats.id, chatId)).get();
  if (!chat) return null;
  const conversations = getDatabase()
    .select({
      id: subChats.id,
      sessionId: subChats.sessionId,
      streamId: subChats.streamId,
      updatedAt: subChats.updatedAt,
      ext: subChats.ext,
    })
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .all();
  return {
    chatId,
    chatType: chat.chatType,
    sessionNamespace: chat.sessionNamespace,
    isScheduledRun: isCronChat.read(chat) === true,
    isFork: forkLineage.read(chat) !== undefined,
    conversations: conversations.map(({ id, sessionId, streamId, updatedAt, ext }) => ({
      subChatId: id,
      sessionId,
      isRunning: streamId !== null,
      updatedAt: updatedAt.toISOString(),
      engineSession: readNativeSessionDiagnostic(ext),
    })),
  };
}

/** Returns the folder in which the chat's agent works, or null for a chat without a project. */
export function readChatFeedbackWorkDir(chatId: string): string | null {
  const scope = captureDataOwner();
  if (scope) assertChatIdentityAccess(chatId, scope);
  const row = getDatabase()
    .select({ worktreePath: chats.worktreePath, projectPath: projects.path })
    .from(chats)
    .innerJoin(projects, eq(projects.id, chats.projectId))
    .where(eq(chats.id, chatId))
    .get();
  return row ? (row.worktreePath ?? row.projectPath) : null;
}

function findMetadata(
  subChatId: string,
  messageId: string,
): { metadata: string | null } | undefined {
  return getDatabase()
    .select({ metadata: messages.metadata })
    .from(messages)
    .where(and(eq(messages.subChatId, subChatId), eq(messages.messageId, messageId)))
    .get();
}

function ownerMismatch(): LocalIdentityError {
  return new LocalIdentityError('IDENTITY_OWNER_MISMATCH');
}
