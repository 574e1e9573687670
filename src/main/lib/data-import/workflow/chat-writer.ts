import { randomUUID } from 'node:crypto';
import { isCronChat, statusFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import {
  getCurrentSessionNamespace,
  withSessionNamespace,
} from '#main/lib/data/chats/core/session-namespace.ts';
import { createChatAggregate, createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import { asIncomplete, completeChats } from '#main/lib/data/chats/incomplete-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import type {
  DataImportEntry,
  DataImportRecordRepository,
} from '#main/lib/data/imports/import-records.ts';
import { bringProject } from '#main/lib/data/imports/imported-projects.ts';
import { appendMessages, type NewMessage } from '#main/lib/data/messages/message-writes.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import type { BatchSpool } from '#main/lib/system/batch-processing/batch-spool.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ImportControl } from './import-control.ts';
import { createMessagePathMover, movePartPaths, type PathMover } from './message-paths.ts';
import {
  copySessionTranscript,
  ProjectionTranscript,
  type TargetSession,
} from './session-transcripts.ts';
import type { ImportedChat, ImportedMessage, ImportedSubChat } from './types.ts';

export interface ChatWriterDeps {
  records: DataImportRecordRepository;
  /** Returns the folder in which the engine keeps its transcripts. */
  getConfigDirectory: () => string;
  /** Deletes a task with its files. */
  removeChat: (chatId: string) => Promise<unknown>;
  workspaces: Pick<ChatWorkspaces, 'getChatUploadsDirectoryById'>;
  log: CategoryLogger;
}

interface Run {
  sourceInstance: string;
  spool: BatchSpool;
  control: ImportControl;
  copyAttachments: (chat: ImportedChat, chatId: string) => Promise<void>;
}

/** Where a task works, and where its files were in the source. */
export interface TaskPlace {
  projectId: string;
  path: string;
  sourcePath?: string;
}

export interface PlacedChat {
  chat: ImportedChat;
  place: TaskPlace;
}

interface TargetConversation {
  chatId: string;
  subChatId: string;
  session: TargetSession;
  movePaths: PathMover;
}

const maxBatchMessages = 50;
/** Large messages end a batch earlier, because the write takes about as long as the preparation. */
const maxPreparationMs = 4;

/** Names the list of the spool that holds a conversation's messages. */
export const messagesOf = (subChatSourceKey: string): string => `messages:${subChatSourceKey}`;

/** Writes tasks that stay hidden until they are complete. */
export class ChatWriter {
  readonly #deps: ChatWriterDeps;
  readonly #run: Run;

  constructor(deps: ChatWriterDeps, run: Run) {
    this.#deps = deps;
    this.#run = run;
  }

  /**
   * Writes tasks that refer to each other. They and their import records appear together, and a crash before leaves only what
   * the next start removes.
   */
  async write(group: readonly PlacedChat[]): Promise<{ subChats: number; messages: number }> {
    const chatIds = new Map(group.map(({ chat }) => [chat.sourceKey, createRecordId()]));
    const subChatIds = new Map<string, string>();
    let messages = 0;
    try {
      for (const { chat, place } of group) {
        const { sessionNamespace = getCurrentSessionNamespace() } = chat;
        const conversations = withSessionNamespace(sessionNamespace, () =>
          this.#create(chat, place, chatIds),
        );
        await this.#run.copyAttachments(chat, chatIds.get(chat.sourceKey)!);
        for (const [subChat, target] of conversations) {
          subChatIds.set(subChat.sourceKey, target.subChatId);
          messages += await this.#writeConversation(subChat, target);
        }
      }
      completeChats(new Map(Array.from(chatIds.values(), (id) => [id, null])), () => {
        for (const [sourceKey, id] of chatIds) this.#record('chat', sourceKey, id);
        for (const [sourceKey, id] of subChatIds) this.#record('sub_chat', sourceKey, id);
      });
    } catch (error) {
      for (const chatId of chatIds.values()) await this.#remove(chatId);
      throw error;
    }
    return { subChats: subChatIds.size, messages };
  }

  #create(
    chat: ImportedChat,
    place: TaskPlace,
    chatIds: ReadonlyMap<string, string>,
  ): Map<ImportedSubChat, TargetConversation> {
    const chatId = chatIds.get(chat.sourceKey)!;
    const cwd = place.path;
    const attachments = this.#deps.workspaces.getChatUploadsDirectoryById(chatId);
    const moveAttachments = createMessagePathMover(chat.attachmentsPath, attachments);
    const moveFiles = createMessagePathMover(place.sourcePath, cwd);
    const movePaths: PathMover = (value) => moveFiles(moveAttachments(value));
    const configDirectory = this.#deps.getConfigDirectory();
    const targets = chat.subChats.map((subChat): [ImportedSubChat, TargetConversation] => {
      const session = { sessionId: randomUUID(), cwd, configDirectory };
      return [subChat, { chatId, subChatId: createRecordId(), session, movePaths }];
    });
    const [first, ...others] = targets.map(([subChat, { subChatId, session }]) => ({
      id: subChatId,
      name: subChat.name ?? chat.name,
      mode: subChat.mode,
      sessionId: session.sessionId,
      ...toDates(subChat),
    }));
    const status = { taskStatus: 'completed', taskStatusUpdatedAt: chat.updatedAt } as const;
    const fields = new ChatFields().setAll(statusFields, status);
    if (chat.isScheduledRun) fields.set(isCronChat, true);
    const { sourceChatSourceKey, localProject } = chat;
    const { records } = this.#deps;
    const { sourceInstance } = this.#run;
    createChatAggregate({
      chat: {
        id: chatId,
        name: chat.name,
        projectId: place.projectId,
        worktreePath: cwd,
        localProjectId: localProject ? bringProject(localProject, records, sourceInstance) : null,
        sourceChatId:
          sourceChatSourceKey === undefined
            ? null
            : (chatIds.get(sourceChatSourceKey) ?? this.#findTarget(sourceChatSourceKey)),
        archivedAt: chat.archivedAt === undefined ? null : new Date(chat.archivedAt),
        ...toDates(chat),
        ...asIncomplete(fields),
      },
      subChat: first!,
    });
    for (const subChat of others) createSubChatRecord({ ...subChat, chatId });
    return new Map(targets);
  }

  /** Returns the number of messages. */
  async #writeConversation(
    { sourceKey, transcript }: ImportedSubChat,
    target: TargetConversation,
  ): Promise<number> {
    const { spool, control } = this.#run;
    const projection = new ProjectionTranscript();
    let batch: NewMessage[] = [];
    let batchEnd = Infinity;
    const flush = async (): Promise<void> => {
      if (batch.length > 0) appendMessages({ ...target, messages: batch });
      batch = [];
      await control.checkpoint();
      batchEnd = performance.now() + maxPreparationMs;
    };
    await flush();
    for (const message of spool.entries<ImportedMessage>(messagesOf(sourceKey))) {
      const { role, metadata, createdAt } = message;
      const parts = movePartPaths(message.parts, target.movePaths, target.session.cwd);
      batch.push({ id: randomUUID(), role, parts, metadata, createdAt: new Date(createdAt) });
      projection.add(batch.at(-1)!);
      if (batch.length >= maxBatchMessages || performance.now() > batchEnd) await flush();
    }
    await flush();
    const isCopied = transcript !== undefined && (await this.#copyTranscript(transcript, target));
    if (!isCopied) await projection.write(target.session);
    return spool.count(messagesOf(sourceKey));
  }

  async #copyTranscript(file: string, target: TargetConversation): Promise<boolean> {
    const { signal } = this.#run.control;
    try {
      return await copySessionTranscript(file, target.session, target.movePaths, signal);
    } catch (error) {
      signal.throwIfAborted();
      this.#deps.log.warn('Failed to copy a transcript', { error: errorMessage(error) });
      return false;
    }
  }

  #record(entityType: 'chat' | 'sub_chat', sourceId: string, targetId: string): void {
    const { records } = this.#deps;
    const entry = this.#entry(entityType, sourceId);
    records.plan(entry, targetId);
    records.commit(entry);
  }

  #findTarget(chatSourceKey: string): string | undefined {
    return this.#deps.records.get(this.#entry('chat', chatSourceKey))?.targetId;
  }

  #entry(entityType: 'chat' | 'sub_chat', sourceId: string): DataImportEntry {
    const { sourceInstance } = this.#run;
    return { sourceInstance, capability: 'tasks', entityType, sourceId };
  }

  async #remove(chatId: string): Promise<void> {
    try {
      await this.#run.control.whileSignedIn(() => this.#deps.removeChat(chatId));
    } catch (error) {
      this.#deps.log.warn('Failed to remove an incomplete import', { error: errorMessage(error) });
    }
  }
}

function toDates({ createdAt, updatedAt }: { createdAt: number; updatedAt: number }) {
  return { createdAt: new Date(createdAt), updatedAt: new Date(updatedAt) };
}
