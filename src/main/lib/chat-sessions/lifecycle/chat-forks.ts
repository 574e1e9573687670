import { randomUUID } from 'node:crypto';
import path from 'node:path';
import * as z from 'zod';
import {
  copyMessages,
  replaceInCopiedMessages,
  getForkedChatName,
  listCopiedAnswers,
  writeCopiedMetadata,
} from '#main/lib/data/chats/copy-conversation.ts';
import { createChatAggregate } from '#main/lib/data/chats/create-chat.ts';
import { startedByApp } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields, defineSubChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { forkLineage } from '#main/lib/data/chats/fork-lineage.ts';
import { asIncomplete, completeChat } from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatRecord } from '#main/lib/data/chats/page-records.ts';
import { getSubChatById, type SubChatRow } from '#main/lib/data/chats/read-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { assertChatIdentityAccess, assertSubChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { readChatDirectories } from '#main/lib/data/workspaces/chat-directories.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { forkProtectedSecrets } from '#main/lib/security/vault/protected-history.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import type { ForkTarget } from '#shared/chats/chat-requests.ts';
import type { ForkCheckpoint } from '#shared/chats/fork-checkpoint.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { Contributions } from '../contributions.ts';
import { updateSessionRecord } from '../turns/session-record.ts';
import type { ChatDeletion } from './chat-deletion.ts';
import type { EngineSessionFiles } from './engine-session-files.ts';
import { readRuntimeStrategy } from '../turns/fork-execution.ts';
import {
  captureForkRuntimeIdentity,
  type ForkIdentityDeps,
  type ForkRuntimeIdentity,
} from './fork-runtime-identity.ts';
import { continueLineage, copyRoute, findForkSource, type ForkSource } from './fork-source.ts';
import {
  type ForkTranscriptRecord,
  getForkPointCandidates,
  remapForkedMessageSdkUuids,
  resolveForkPointSdkMessageUuid,
} from './fork-transcript.ts';

/** The account to which the engine session belongs, on an installation without identities. */
const sharedRuntimeIdentityDigest = defineSubChatField({
  name: 'sharedRuntimeIdentityDigest',
  schema: z.string(),
  sync: false,
});

interface Deps {
  workspaces: Pick<ChatWorkspaces, 'getChatDirectory' | 'copyUploads'>;
  engineSessions: Pick<EngineSessionFiles, 'read' | 'fork'>;
  deletion: Pick<ChatDeletion, 'permanentlyDeleteChatWithCleanup'>;
  identity: ForkIdentityDeps;
  log: CategoryLogger;
}

export interface ForkOptions {
  /** Without a checkpoint, the fork takes the model and the engine session that the task has now. */
  checkpoint?: ForkCheckpoint;
  runtimeIdentity?: ForkRuntimeIdentity | null;
  /** The ids of the new task and its conversation, for a caller that has to find them after a crash. */
  ids?: ForkIds;
  /** What the new task is marked with from the beginning. */
  fields?: ChatFields;
  /** Runs when everything is copied, just before the user can see the new task. If it throws, the copy is deleted. */
  beforePublish?: () => void | Promise<void>;
}

interface ForkIds {
  chatId: string;
  subChatId: string;
}

/** Forks the chats that are bound to an application. The application platform registers it. */
export interface DeskForks {
  getChatDeskComponentBinding(chatId: string): { appId: string } | undefined;
  /** Journals the fork and calls `forkNative` to make the copy. */
  fork(
    target: ForkTarget & { appId: string },
    forkNative: (options: ForkOptions) => Promise<ChatRecord>,
  ): Promise<ChatRecord>;
}

/** The records of the source's transcript, and those that the fork received. */
interface ForkedTranscript {
  original: ForkTranscriptRecord[];
  copied: ForkTranscriptRecord[];
}

/** Continues a conversation from any completed answer in a new task that works on the same files. */
export class ChatForks {
  readonly #deps: Deps;
  readonly #desks = new Contributions<DeskForks>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  registerDeskForks(desk: DeskForks): Dispose {
    return this.#desks.register(desk);
  }

  /** Forks for an application, with the model and the engine session that the checkpoint recorded. */
  async forkConversationFromMessage(
    target: ForkTarget,
    options: ForkOptions & { checkpoint: ForkCheckpoint },
  ): Promise<ChatRecord> {
    const { messageId, execution } = options.checkpoint;
    const details = { param: 'responseId' };
    if (messageId !== target.messageId) {
      const reason = 'The fork checkpoint does not identify the selected message';
      throw new AgentCapabilityError('INVALID_REQUEST', reason, details);
    }
    if (!execution) {
      const reason = 'The fork checkpoint has no frozen execution route';
      throw new AgentCapabilityError('RESPONSE_UNAVAILABLE', reason, details);
    }
    return this.#forkNative(target, options);
  }

  /** Forks from the chat view. Throws `FORK_POINT_UNAVAILABLE` unless the message is a completed answer. */
  async forkChatFromMessage(target: ForkTarget, options: ForkOptions = {}): Promise<ChatRecord> {
    assertChatIdentityAccess(target.chatId);
    assertSubChatIdentityAccess(target.subChatId, undefined, target.chatId);
    for (const desk of this.#desks.all) {
      const binding = desk.getChatDeskComponentBinding(target.chatId);
      if (!binding) continue;
      const runtimeIdentity = this.#captureRuntimeIdentity(target.subChatId);
      const { appId } = binding;
      // What the application has written stays in the history, also of an ordinary task.
      const ordinary = { fields: new ChatFields().set(startedByApp, appId) };
      return desk.fork({ ...target, appId }, (deskOptions) =>
        this.#forkNative(target, { ...options, ...ordinary, ...deskOptions, runtimeIdentity }),
      );
    }
    return this.#forkNative(target, options);
  }

  #captureRuntimeIdentity(subChatId: string): ForkRuntimeIdentity | null {
    const subChat = getSubChatById(subChatId);
    if (!subChat?.sessionId || readRuntimeStrategy(subChat) !== 'zezezizi-native') return null;
    const session = toSharedSession(subChat);
    return captureForkRuntimeIdentity(session, subChat.sessionId, this.#deps.identity);
  }

  async #forkNative(
    target: ForkTarget,
    { checkpoint, runtimeIdentity, ids, fields, beforePublish }: ForkOptions,
  ): Promise<ChatRecord> {
    const { workspaces, deletion, log } = this.#deps;
    const source = findForkSource(target);
    if (!source) throw new CodedError('FORK_POINT_UNAVAILABLE');
    runtimeIdentity?.assertSource(toSharedSession(source.subChat));
    const { chatId } = target;
    const cwd = readChatDirectories(chatId)!.worktreePath ?? workspaces.getChatDirectory(chatId);
    // The rows come first, so that everything copied afterwards can be deleted with them.
    const fork = createIncompleteFork(source, target, { cwd, checkpoint, ids, fields });
    try {
      await workspaces.copyUploads(chatId, fork.chatId);
      const sessionId = checkpoint?.sdkSessionId ?? source.subChat.sessionId;
      const renamed = forkProtectedSecrets(target.subChatId, fork.subChatId);
      // A transcript holds the source's surrogates, which the fork cannot restore.
      const transcript =
        sessionId && renamed.length === 0
          ? await this.#forkTranscript(fork, { sessionId, cwd }, source, checkpoint)
          : { original: [], copied: [] };
      await copyMessages(target, fork, source.message.sequence);
      replaceInCopiedMessages(fork.subChatId, renamed);
      remapCopiedAnswers(fork.subChatId, sessionId, transcript);
      runtimeIdentity?.assertCurrent();
      await beforePublish?.();
      completeChat(fork.chatId);
      return getChatRecord(fork.chatId)!;
    } catch (error) {
      await deletion.permanentlyDeleteChatWithCleanup(fork.chatId).catch((cause: unknown) => {
        log.warn('Failed to remove an incomplete fork', { error: errorMessage(cause) });
      });
      throw error;
    }
  }

  /** Copies the transcript up to the fork point. Without a copy, the engine reads the stored messages instead. */
  async #forkTranscript(
    fork: { chatId: string; subChatId: string },
    session: { sessionId: string; cwd: string },
    { chat, message }: ForkSource,
    checkpoint: ForkCheckpoint | undefined,
  ): Promise<ForkedTranscript> {
    const { engineSessions, log } = this.#deps;
    const sdkMessageUuid = checkpoint?.sdkAssistantMessageId;
    const forkPoint = sdkMessageUuid ? { ...message, metadata: { sdkMessageUuid } } : message;
    // If an answer's ids are not in this transcript, an equal text there belongs to a later answer.
    const allowTextMatch = getForkPointCandidates(forkPoint.metadata).length === 0;
    try {
      const original = await engineSessions.read(session);
      const request = { messages: original, forkPoint, allowTextMatch };
      const lastMessageId = resolveForkPointSdkMessageUuid(request);
      if (lastMessageId === null) return { original, copied: [] };
      const newSessionId = randomUUID();
      updateSessionRecord(fork.subChatId, { sessionId: newSessionId });
      const copiedFolder = {
        from: path.join(chat.id, 'uploads'),
        to: path.join(fork.chatId, 'uploads'),
      };
      await engineSessions.fork(session, { newSessionId, lastMessageId, copiedFolder });
      const end = original.findIndex(({ uuid }) => uuid === lastMessageId) + 1;
      return { original, copied: original.slice(0, end) };
    } catch (error) {
      log.warn('Failed to copy the transcript of a fork', { error: errorMessage(error) });
      updateSessionRecord(fork.subChatId, { sessionId: null });
      return { original: [], copied: [] };
    }
  }
}

function createIncompleteFork(
  source: ForkSource,
  target: ForkTarget,
  {
    cwd,
    checkpoint,
    ids = { chatId: createRecordId(), subChatId: createRecordId() },
    fields = new ChatFields().set(startedByApp, startedByApp.read(source.chat)),
  }: Pick<ForkOptions, 'checkpoint' | 'ids' | 'fields'> & { cwd: string },
): ForkIds {
  const { chat, subChat } = source;
  const { name, localProjectId, projectId, outputDirectory, additionalDirectories } = chat;
  createChatAggregate({
    chat: {
      id: ids.chatId,
      name: getForkedChatName(name, projectId),
      localProjectId,
      projectId,
      worktreePath: cwd,
      outputDirectory,
      additionalDirectories,
      ...asIncomplete(fields.set(forkLineage, continueLineage(source, target))),
    },
    subChat: {
      id: ids.subChatId,
      mode: subChat.mode,
      ...copyRoute(checkpoint?.execution ?? subChat),
    },
  });
  return ids;
}

function remapCopiedAnswers(
  subChatId: string,
  sessionId: string | null,
  { original, copied }: ForkedTranscript,
): void {
  const idsOf = (records: ForkTranscriptRecord[]): Set<string> =>
    new Set(records.map(({ uuid }) => String(uuid)));
  const copiedIds = idsOf(copied);
  // Only answers that must be matched by text need their parts, which can be large.
  const answers = listCopiedAnswers(
    subChatId,
    (metadata) =>
      metadata.sessionId === sessionId &&
      !getForkPointCandidates(metadata).some((id) => copiedIds.has(id)),
  );
  const source = { sessionId, messageUuids: idsOf(original) };
  const remapped = remapForkedMessageSdkUuids(answers, copied, source);
  writeCopiedMetadata(
    subChatId,
    remapped.filter((answer, index) => answer !== answers[index]),
  );
}

function toSharedSession(subChat: Pick<SubChatRow, 'sessionId' | 'ext'>) {
  return { sessionId: subChat.sessionId, owner: sharedRuntimeIdentityDigest.read(subChat) };
}
