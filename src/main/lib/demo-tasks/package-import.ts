import { randomUUID } from 'node:crypto';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { ChatFields } from '#main/lib/data/chats/core/define-chat-field.ts';
import { statusFields } from '#main/lib/data/chats/core/chat-fields.ts';
import { createChatAggregate, createSubChatRecord } from '#main/lib/data/chats/create-chat.ts';
import {
  asIncomplete,
  completeChats,
  listIncompleteChats,
} from '#main/lib/data/chats/incomplete-chats.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { createRecordId } from '#main/lib/data/db/columns.ts';
import { DataImportRecordRepository } from '#main/lib/data/imports/import-records.ts';
import { findOrCreateImportedProject } from '#main/lib/data/imports/imported-projects.ts';
import { createPathMover } from '#main/lib/data/imports/move-paths.ts';
import { appendMessages, type NewMessage } from '#main/lib/data/messages/message-writes.ts';
import { updateChatProjectMembership } from '#main/lib/data/projects/task-memberships.ts';
import { getOrCreateDefaultWorkspaceProject } from '#main/lib/data/projects/workspace-projects.ts';
import type { ChatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { prepareImportedOutputs } from '#main/lib/data/workspaces/prepare-directories.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { readTranscript } from '#platform/agent-sdk/session/transcript-format.ts';
import { mainSessionTranscriptPath } from '#platform/agent-sdk/session/transcript-paths.ts';
import { errorMessage } from '#shared/errors.ts';
import { packagedMessage } from '#shared/messages/foreign-messages.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import { isPathInside } from '#platform/system/path-inside.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { TaskPackageArchiveError, TaskPackageImportError } from './errors.ts';
import { readMessages, TaskPackageArchive, taskPackageLimits } from './package-archive.ts';
import {
  assertDocumentIsConsistent,
  assertManifestMatchesDocument,
  type DemoTaskPackage,
  rebaseTaskPackageTimeline,
  taskPackageDocumentSchema,
  taskPackageManifestSchema,
  transcriptEntrySchema,
} from './package-document.ts';
import type { ImportedTarget, TaskPackageImportOptions } from './types.ts';

export interface PackageImportDeps {
  workspaces: Pick<ChatWorkspaces, 'prepareProjectlessTaskDirectory'>;
  /** Returns the folder of tasks that have none of their own. */
  getDefaultWorkspace: () => string;
  /** Returns the folder in which the engine keeps its transcripts. */
  getConfigDirectory: () => string;
  /** Deletes a task with its files. */
  removeChat: (chatId: string) => Promise<unknown>;
  log: CategoryLogger;
}

type Options = Pick<TaskPackageImportOptions, 'beforeImport' | 'endsNow'>;
type PackagedChat = DemoTaskPackage['chats'][number];

interface Conversation {
  chatId: string;
  subChatId: string;
  /** The engine's session, if the package has its transcript. */
  sessionId?: string;
  cwd: string;
  /** Replaces the paths of the packaged workspace with those of the new one. */
  movePaths: <Value>(value: Value) => Value;
}

const messagesPerTransaction = 50;
const capability = 'tasks';
const records = new DataImportRecordRepository();

/**
 * Imports the tasks of a package that are not here yet, and returns where all of them are. They become visible together,
 * when everything is written; a crash before leaves nothing.
 */
export async function runTaskPackageImport(
  packagePath: string,
  { beforeImport, endsNow }: Options,
  deps: PackageImportDeps,
): Promise<{ targets: ImportedTarget[] }> {
  const archive = await TaskPackageArchive.open(packagePath);
  return withTemporaryDirectory('task-import-', async (directory) => {
    const { document: packaged, messagesFile } = await readPackage(archive, directory);
    const { document, shiftMs } = endsNow ? endNow(packaged) : { document: packaged, shiftMs: 0 };
    beforeImport();
    const missing = listMissingChats(document);
    if (missing.length > 0) {
      const run = new PackageWriter({ archive, document, shiftMs, deps, beforeImport });
      await run.write(missing, messagesFile);
    }
    return { targets: resolveImportedTargets(document) };
  });
}

/** Returns where the conversations of a package are, in its order. Throws unless all of them have been imported. */
export function resolveImportedTargets(document: DemoTaskPackage): ImportedTarget[] {
  const targets = findTargets(document);
  return document.subChats.map(({ sourceKey, chatSourceKey }) => {
    const chatId = targets.get(keyOf('chat', chatSourceKey));
    const subChatId = targets.get(keyOf('sub_chat', sourceKey));
    if (chatId === undefined || subChatId === undefined) {
      const message = 'Task package target mapping is incomplete';
      throw new TaskPackageImportError('IMPORT_FAILED', message);
    }
    return { sourceChatKey: chatSourceKey, sourceSubChatKey: sourceKey, chatId, subChatId };
  });
}

function findTargets(document: DemoTaskPackage): ReadonlyMap<string, string> {
  const committed = records
    .findBySourceIdentities(document.sourceInstanceFingerprint, capability, [
      ...document.chats.map(({ sourceKey }) => ({ entityType: 'chat', sourceId: sourceKey })),
      ...document.subChats.map(({ sourceKey }) => ({
        entityType: 'sub_chat',
        sourceId: sourceKey,
      })),
    ])
    .filter(({ state }) => state === 'committed');
  return new Map(
    committed.map(({ entityType, sourceId, targetId }) => [keyOf(entityType, sourceId), targetId]),
  );
}

const keyOf = (entityType: string, sourceId: string): string => `${entityType}:${sourceId}`;

/** Returns the tasks that were never imported, or that the user has deleted since. */
function listMissingChats(document: DemoTaskPackage): PackagedChat[] {
  const targets = findTargets(document);
  const incomplete = new Set(listIncompleteChats());
  return document.chats.filter(({ sourceKey, deletedAt }) => {
    const chatId = targets.get(keyOf('chat', sourceKey));
    const chat = chatId === undefined || incomplete.has(chatId) ? undefined : getChatRow(chatId);
    return !chat || (chat.deletedAt !== null && deletedAt === null);
  });
}

/** Reads the whole package once, so that a damaged one changes nothing. */
async function readPackage(
  archive: TaskPackageArchive,
  directory: string,
): Promise<{ document: DemoTaskPackage; messagesFile: string }> {
  const manifest = await archive.readJson('manifest.json', taskPackageManifestSchema);
  const document = await archive.readJson('document.json', taskPackageDocumentSchema);
  assertManifestMatchesDocument(manifest, document);
  assertDocumentIsConsistent(document);
  const name = 'messages.jsonl';
  await archive.extract(directory, [{ name, target: name }]);
  const messagesFile = path.join(directory, name);
  const ids = new Set<string>();
  const count = await readMessages(
    messagesFile,
    ({ sourceKey, subChatSourceKey }) =>
      void ids.add(JSON.stringify([subChatSourceKey, sourceKey])),
    keysOf(document),
  );
  if (count !== document.messageCount) {
    throw invalid('Task package manifest count mismatch: messages');
  }
  if (ids.size !== count) throw invalid('Task package has duplicate messages');
  return { document, messagesFile };
}

function keysOf({ chats, subChats }: DemoTaskPackage) {
  return {
    chats: new Set(chats.map(({ sourceKey }) => sourceKey)),
    subChats: new Set(subChats.map(({ sourceKey }) => sourceKey)),
  };
}

function endNow(document: DemoTaskPackage): Pick<OpenPackage, 'document' | 'shiftMs'> {
  const { chats } = document;
  const startedAt = Math.min(...chats.map(({ createdAt }) => createdAt));
  const durationMs = Math.max(0, ...chats.map(({ updatedAt }) => updatedAt - startedAt));
  const timeline = { startedAtMs: Date.now() - durationMs, durationMs };
  return {
    document: rebaseTaskPackageTimeline(document, timeline),
    shiftMs: timeline.startedAtMs - startedAt,
  };
}

interface OpenPackage {
  archive: TaskPackageArchive;
  document: DemoTaskPackage;
  /** By how much the messages move in time, as their tasks have done. */
  shiftMs: number;
  deps: PackageImportDeps;
  beforeImport: () => void;
}

/** Writes tasks that stay hidden until all of them are complete. */
class PackageWriter {
  readonly #package: OpenPackage;
  readonly #workspaces = new Map<string, string>();
  readonly #folders: string[] = [];
  readonly #chatIds = new Map<string, string>();
  readonly #conversations = new Map<string, Conversation>();

  constructor(source: OpenPackage) {
    this.#package = source;
  }

  async write(chats: readonly PackagedChat[], messagesFile: string): Promise<void> {
    const { beforeImport, deps } = this.#package;
    try {
      for (const chat of chats) await this.#createChat(chat);
      beforeImport();
      for (const [workspace, folder] of this.#workspaces) await this.#unpack(workspace, folder);
      await this.#writeTranscripts();
      beforeImport();
      await this.#writeMessages(messagesFile);
      beforeImport();
      this.#complete(chats);
    } catch (error) {
      await this.#remove();
      throw error;
    }
    deps.log.info('Imported the tasks of a package', { chats: this.#chatIds.size });
  }

  /** Shows all tasks at once. What a crash before leaves incomplete is removed at the next start. */
  #complete(chats: readonly PackagedChat[]): void {
    const deletionTimes = chats.map(({ sourceKey, deletedAt }) => {
      const time = deletedAt === null ? null : new Date(deletedAt);
      return [this.#chatIds.get(sourceKey)!, time] as const;
    });
    completeChats(new Map(deletionTimes), () => {
      for (const { sourceKey, localProject } of chats) {
        const chatId = this.#chatIds.get(sourceKey)!;
        this.#record('chat', sourceKey, chatId);
        if (!localProject) continue;
        const localProjectId = findOrCreateImportedProject(localProject.name);
        updateChatProjectMembership({ chatId, localProjectId });
      }
      for (const [sourceKey, { subChatId }] of this.#conversations) {
        this.#record('sub_chat', sourceKey, subChatId);
      }
    });
  }

  async #createChat(chat: PackagedChat): Promise<void> {
    const { document, deps } = this.#package;
    const { sourceKey, name, workspaceSourceKey } = chat;
    const { id: projectId } = await getOrCreateDefaultWorkspaceProject(deps.getDefaultWorkspace());
    const workspace = document.workspaces.find((one) => one.sourceKey === workspaceSourceKey);
    const worktreePath =
      (workspace && this.#workspaces.get(workspace.sourceKey)) ??
      (await deps.workspaces.prepareProjectlessTaskDirectory(workspace?.project.name || name));
    if (!this.#folders.includes(worktreePath)) this.#folders.push(worktreePath);
    if (workspace) this.#workspaces.set(workspace.sourceKey, worktreePath);
    const chatId = createRecordId();
    const movePaths: Conversation['movePaths'] = workspace
      ? createPathMover(workspace.sourceRoot, worktreePath)
      : (value) => value;
    const subChats = document.subChats
      .filter(({ chatSourceKey }) => chatSourceKey === sourceKey)
      .map((subChat) => {
        const subChatId = createRecordId();
        const hasTranscript = document.transcripts.some(
          ({ subChatSourceKey }) => subChatSourceKey === subChat.sourceKey,
        );
        const sessionId = hasTranscript ? randomUUID() : undefined;
        const place = { chatId, subChatId, sessionId, cwd: worktreePath, movePaths };
        this.#conversations.set(subChat.sourceKey, place);
        const { name: title, mode } = subChat;
        return { id: subChatId, name: title ?? name, mode, sessionId, ...toDates(subChat) };
      });
    const [first, ...others] = subChats;
    const status = { taskStatus: 'completed', taskStatusUpdatedAt: chat.updatedAt } as const;
    createChatAggregate({
      chat: {
        id: chatId,
        name,
        projectId,
        worktreePath,
        outputDirectory: prepareImportedOutputs(worktreePath),
        ...toDates(chat),
        ...asIncomplete(new ChatFields().setAll(statusFields, status)),
      },
      subChat: first!,
    });
    this.#chatIds.set(sourceKey, chatId);
    for (const subChat of others) createSubChatRecord({ ...subChat, chatId });
  }

  async #unpack(workspaceKey: string, folder: string): Promise<void> {
    const { archive, document } = this.#package;
    const index = document.workspaces.findIndex(({ sourceKey }) => sourceKey === workspaceKey);
    const files = document.workspaces[index]!.files.map((file) => ({
      name: `workspaces/${index}/${file.path}`,
      target: file.path.normalize('NFC'),
      size: file.size,
    }));
    await archive.extract(folder, files);
  }

  async #writeTranscripts(): Promise<void> {
    const { archive, document, deps } = this.#package;
    for (const [index, { subChatSourceKey }] of document.transcripts.entries()) {
      const { sessionId, cwd, movePaths } = this.#conversations.get(subChatSourceKey) ?? {};
      if (!sessionId || !cwd || !movePaths) continue;
      const { maxTranscriptBytes } = taskPackageLimits;
      const text = await archive.readText(`transcripts/${index}.jsonl`, maxTranscriptBytes);
      const parsed = transcriptEntrySchema.array().safeParse(await readTranscript(text));
      if (!parsed.success) throw invalid('Task package transcript is malformed');
      const entries = parsed.data;
      // Answers stay as they are, because servers verify the signature of their thinking.
      const lines = entries.map((entry) =>
        JSON.stringify({ ...(entry.type === 'user' ? movePaths(entry) : entry), sessionId, cwd }),
      );
      const target = mainSessionTranscriptPath(cwd, sessionId, deps.getConfigDirectory());
      await mkdir(path.dirname(target), { recursive: true, mode: 0o700 });
      await writeFile(target, lines.map((line) => `${line}\n`).join(''), {
        mode: 0o600,
        flag: 'wx',
      });
    }
  }

  async #writeMessages(file: string): Promise<void> {
    const { document, shiftMs } = this.#package;
    let conversation: Conversation | undefined;
    let waiting: NewMessage[] = [];
    const flush = async (): Promise<void> => {
      if (conversation && waiting.length > 0)
        appendMessages({ ...conversation, messages: waiting });
      waiting = [];
      await setImmediate();
    };
    await readMessages(
      file,
      async ({ subChatSourceKey, sourceKey: id, role, parts, metadata, createdAt }) => {
        const next = this.#conversations.get(subChatSourceKey);
        if (!next) return;
        if (next !== conversation || waiting.length >= messagesPerTransaction) await flush();
        conversation = next;
        const { status, taskStatus } = metadata;
        waiting.push({
          id,
          role,
          parts: next.movePaths(parts).map((part) => keepOwnFiles(part, next.cwd)),
          // The engine's ids mean nothing without its transcript.
          metadata: {
            ...(next.sessionId ? metadata : { status, taskStatus }),
            ...(role === 'user' && packagedMessage),
          },
          createdAt: new Date(createdAt + shiftMs),
        });
      },
      keysOf(document),
    );
    await flush();
  }

  #record(entityType: 'chat' | 'sub_chat', sourceId: string, targetId: string): void {
    const sourceInstance = this.#package.document.sourceInstanceFingerprint;
    const entry = { sourceInstance, capability, entityType, sourceId } as const;
    // That of an earlier import leads to a deleted task.
    records.remove(entry);
    records.plan(entry, targetId);
    records.commit(entry);
  }

  async #remove(): Promise<void> {
    const { deps } = this.#package;
    for (const chatId of this.#chatIds.values()) {
      await Promise.resolve(deps.removeChat(chatId)).catch((error: unknown) =>
        deps.log.warn('Failed to remove an incomplete import', { error: errorMessage(error) }),
      );
    }
    for (const folder of this.#folders) {
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    }
  }
}

/** A conversation can open the files that its messages name, which must not be others of this computer. */
function keepOwnFiles(part: MessagePart, folder: string): MessagePart {
  const isForeign = (file: unknown): boolean =>
    typeof file === 'string' && !isPathInside(folder, path.resolve(folder, file));
  if (part.type === 'artifact' && isForeign(part.path)) {
    const { path: _path, ...rest } = part;
    return rest;
  }
  if (!('data' in part) || !isRecord(part.data) || !isForeign(part.data.filePath)) return part;
  const { filePath: _filePath, source: _source, ...data } = part.data;
  return { ...part, data } as MessagePart;
}

function toDates({ createdAt, updatedAt }: { createdAt: number; updatedAt: number }) {
  return { createdAt: new Date(createdAt), updatedAt: new Date(updatedAt) };
}

function invalid(message: string): TaskPackageArchiveError {
  return new TaskPackageArchiveError('PACKAGE_INVALID', message);
}
