import { randomUUID } from 'node:crypto';
import { eq } from 'drizzle-orm';
import {
  readSessionModelExecutionRouteState,
  withRoute,
} from '#main/lib/agent-engines/session-routes/session-route-store.ts';
import { restoreDeletedChatsBatch } from '#main/lib/data/chats/archive-chats.ts';
import { copyMessages, getForkedChatName } from '#main/lib/data/chats/copy-conversation.ts';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import { parseExt } from '#main/lib/data/chats/ext.ts';
import { type ForkLineage, forkLineageSchema } from '#main/lib/data/chats/fork-lineage.ts';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { EngineSessionFiles } from './engine-session-files.ts';

interface Parts {
  workspaces: Pick<ChatWorkspaces, 'getChatDirectory' | 'copyUploads'>;
  engineSessions: Pick<EngineSessionFiles, 'fork'>;
  log: CategoryLogger;
}

/** Lets the user go on from any finished answer in a task of its own, with the same files. */
export class ChatForks {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  async forkChatFromMessage(target: ForkTarget): Promise<ChatRecord> {
    const { workspaces } = this.#parts;
    const source = readSource(target);
    const { chat, subChat, message } = source;
    const ids = { chatId: createRecordId(), subChatId: createRecordId() };
    const directories = readChatDirectories(chat.id)!;
    const worktreePath = directories.worktreePath ?? workspaces.getChatDirectory(chat.id);
    const sessionId = await this.#forkEngineSession(subChat.sessionId, worktreePath, message);
    await workspaces.copyUploads(chat.id, ids.chatId);
    createChatAggregate({
      chat: {
        id: ids.chatId,
        name: getForkedChatName(chat.name),
        localProjectId: chat.localProjectId,
        worktreePath,
        outputDirectory: chat.outputDirectory,
        additionalDirectories: chat.additionalDirectories,
        ext: JSON.stringify({ fork: continueLineage(source, target) }),
        // Until it is whole. One that is cut off stays in the trash and goes from there with all that it has.
        deletedAt: new Date(),
      },
      subChat: { id: ids.subChatId, sessionId, mode: subChat.mode, ...copyRoute(subChat) },
    });
    await copyMessages(target, ids, message.sequence);
    restoreDeletedChatsBatch([ids.chatId]);
    return getChatWithDetails(ids.chatId)!;
  }

  /** Null when the engine has lost the conversation: it then reads the messages before the next answer. */
  async #forkEngineSession(
    sessionId: string | null,
    cwd: string,
    { metadata }: StoredMessage,
  ): Promise<string | null> {
    const lastMessageId = metadata.sdkMessageUuid;
    if (!sessionId || !lastMessageId) return null;
    const newSessionId = randomUUID();
    try {
      await this.#parts.engineSessions.fork({ sessionId, cwd }, { newSessionId, lastMessageId });
      return newSessionId;
    } catch (error) {
      this.#parts.log.warn('A fork begins without its transcript', { error: errorMessage(error) });
      return null;
    }
  }
}

interface Source {
  chat: typeof chats.$inferSelect;
  subChat: Pick<typeof subChats.$inferSelect, 'id' | 'sessionId' | 'mode' | 'modelLevel'>;
  message: StoredMessage;
}

function readSource({ chatId, subChatId, messageId }: ForkTarget): Source {
  assertSubChatIdentityAccess(subChatId, chatId);
  const { id, sessionId, mode, modelLevel } = subChats;
  const row = getDatabase()
    .select({ chat: chats, subChat: { id, sessionId, mode, modelLevel } })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(eq(id, subChatId))
    .get();
  const message = getMessageById(subChatId, messageId);
  const { status, taskStatus } = message?.metadata ?? {};
  const isFinished = status === 'completed' || taskStatus === 'completed';
  if (!row || row.chat.deletedAt || message?.role !== 'assistant' || !isFinished) {
    throw new CodedError('FORK_POINT_UNAVAILABLE');
  }
  return { ...row, message };
}

function continueLineage({ chat }: Source, target: ForkTarget): ForkLineage {
  const before = forkLineageSchema.safeParse(parseExt(chat.ext).fork).data;
  return {
    depth: (before?.depth ?? 0) + 1,
    rootChatId: before?.rootChatId ?? chat.id,
    sourceChatId: chat.id,
    sourceChatName: chat.name,
    sourceSubChatId: target.subChatId,
    sourceMessageId: target.messageId,
  };
}

/** The history belongs to the engine that wrote it. */
function copyRoute({ id, modelLevel }: Source['subChat']): {
  modelLevel: string | null;
  ext?: string;
} {
  const { route, thinking } = readSessionModelExecutionRouteState(id) ?? {};
  return { modelLevel, ...(route && { ext: JSON.stringify(withRoute({}, route, thinking)) }) };
}
