import { randomUUID } from 'node:crypto';
import { copyMessages, getForkedChatName } from '#main/lib/data/chats/copy-conversation.ts';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import { asIncomplete, completeChat } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { AgentCapabilityError } from '#shared/agent-capability-error.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { updateSessionRecord } from '../executor/session-record.ts';
import type { ChatDeletion } from './chat-deletion.ts';
import type { EngineSessionFiles } from './engine-session-files.ts';
import type { ForkCheckpoint } from './fork-checkpoint.ts';
import { continueLineage, copyRoute, findForkSource } from './fork-source.ts';

interface Deps {
  workspaces: Pick<ChatWorkspaces, 'getChatDirectory' | 'copyUploads'>;
  engineSessions: Pick<EngineSessionFiles, 'fork'>;
  deletion: Pick<ChatDeletion, 'permanentlyDeleteChatsBatch'>;
  log: CategoryLogger;
}

/** Lets the user go on from any finished answer in a task of its own, with the same files. */
export class ChatForks {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** For an application, from an answer as it was when its turn ended. */
  async forkConversationFromMessage(
    target: ForkTarget,
    checkpoint: ForkCheckpoint,
  ): Promise<ChatRecord> {
    if (checkpoint.messageId !== target.messageId) {
      const reason = 'The fork checkpoint does not identify the selected message';
      throw new AgentCapabilityError('INVALID_REQUEST', reason);
    }
    if (!checkpoint.execution) {
      const reason = 'The fork checkpoint has no frozen execution route';
      throw new AgentCapabilityError('RESPONSE_UNAVAILABLE', reason);
    }
    return this.forkChatFromMessage(target, checkpoint);
  }

  async forkChatFromMessage(
    target: ForkTarget,
    /** Without one, the fork takes the model and the engine's session that the task has now. */
    checkpoint?: ForkCheckpoint,
  ): Promise<ChatRecord> {
    const { workspaces, deletion, log } = this.#deps;
    const source = findForkSource(target);
    if (!source) throw new CodedError('FORK_POINT_UNAVAILABLE');
    const { chat, subChat, message } = source;
    const ids = { chatId: createRecordId(), subChatId: createRecordId() };
    const worktreePath =
      readChatDirectories(chat.id)!.worktreePath ?? workspaces.getChatDirectory(chat.id);
    const { name, localProjectId, projectId, outputDirectory, additionalDirectories } = chat;
    // First of all, so that everything that is copied belongs to something that can be deleted.
    createChatAggregate({
      chat: {
        id: ids.chatId,
        name: getForkedChatName(name, projectId),
        localProjectId,
        projectId,
        worktreePath,
        outputDirectory,
        additionalDirectories,
        ...asIncomplete({ fork: continueLineage(source, target) }),
      },
      subChat: {
        id: ids.subChatId,
        mode: subChat.mode,
        ...copyRoute(checkpoint?.execution ?? subChat),
      },
    });
    try {
      await workspaces.copyUploads(chat.id, ids.chatId);
      await this.#forkEngineSession(ids.subChatId, {
        cwd: worktreePath,
        sessionId: checkpoint?.sdkSessionId ?? subChat.sessionId,
        lastMessageId: checkpoint?.sdkAssistantMessageId ?? message.metadata.sdkMessageUuid,
      });
      await copyMessages(target, ids, message.sequence);
      completeChat(ids.chatId);
      return getChatWithDetails(ids.chatId)!;
    } catch (error) {
      await deletion.permanentlyDeleteChatsBatch([ids.chatId]).catch((cause: unknown) => {
        log.warn('A part of a fork is left until the next start', { error: errorMessage(cause) });
      });
      throw error;
    }
  }

  /** When the engine has lost the conversation, it reads the messages before the next answer. */
  async #forkEngineSession(
    forkId: string,
    place: { cwd: string; sessionId: string | null; lastMessageId: string | undefined },
  ): Promise<void> {
    const { cwd, sessionId, lastMessageId } = place;
    if (!sessionId || !lastMessageId) return;
    const newSessionId = randomUUID();
    updateSessionRecord(forkId, { sessionId: newSessionId });
    try {
      await this.#deps.engineSessions.fork({ sessionId, cwd }, { newSessionId, lastMessageId });
    } catch (error) {
      this.#deps.log.warn('A fork begins without its transcript', { error: errorMessage(error) });
      updateSessionRecord(forkId, { sessionId: null });
    }
  }
}
