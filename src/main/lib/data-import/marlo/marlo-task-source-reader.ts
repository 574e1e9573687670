import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { ImportSourceProject } from '#shared/data-import/records.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { toReadIssue } from '../foreign-data/conversation-budget.ts';
import { isInsideDirectory, resolvePhysicalDirectory } from '../foreign-data/files.ts';
import type { ConversationRecord } from '../foreign-data/messages.ts';
import {
  type AddIssue,
  type LoadedConversation,
  readWorkspace,
  toIssueItems,
} from '../foreign-data/read-workspace.ts';
import { toPresentedArtifact } from '../foreign-data/choose-placement.ts';
import { selectTaskCandidates } from '../sources/task-ranges.ts';
import type {
  DataImportSource,
  ImportCandidate,
  ReadTasksRequest,
  TaskImportItem,
} from '../workflow/types.ts';
import { createMarloDatabaseSnapshot, type MarloSnapshot } from './agent-database.ts';
import { createArtifactFilter, resolveDirectoryReferences } from './directories.ts';
import { MARLO_UNASSIGNED_PROJECT_ID } from './marlo-format.ts';
import { MarloMessages } from './messages.ts';
import { groupMarloSessionsByProject, listMarloSessions, type MarloSession } from './sessions.ts';
import type { MarloSourceContext } from './source-context.ts';

interface Deps {
  context: MarloSourceContext;
  t: Translator;
}

/** Reads the sessions of Marlo. */
export class MarloTaskSourceReader implements DataImportSource {
  readonly sourceInstance: string;
  readonly #deps: Deps;
  #snapshot: MarloSnapshot | undefined;
  #sessions: readonly MarloSession[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
    this.sourceInstance = deps.context.sourceInstance;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    const snapshot = this.#snapshot;
    this.#snapshot = undefined;
    await snapshot?.[Symbol.asyncDispose]();
  }

  async scanTasks(signal: AbortSignal): Promise<readonly ImportCandidate[]> {
    await this.#open(signal);
    return this.#sessions.map(({ id, updatedAt, project }) => ({
      entityType: 'chat',
      sourceId: toSourceKey(id),
      ...(updatedAt !== null && { taskRangeTimestamp: updatedAt }),
      scopeProjectId: project?.id ?? MARLO_UNASSIGNED_PROJECT_ID,
    }));
  }

  async listProjects(): Promise<readonly ImportSourceProject[]> {
    await this.#open();
    return groupMarloSessionsByProject(this.#sessions);
  }

  async *readTasks(request: ReadTasksRequest): AsyncGenerator<TaskImportItem> {
    const { selection, now, signal, isChatImported, setTotal } = request;
    const candidates = selectTaskCandidates(await this.scanTasks(signal), selection, now);
    const chosen = new Set(candidates.map(({ sourceId }) => sourceId));
    const sessions = this.#sessions.filter(({ id }) => {
      const key = toSourceKey(id);
      return chosen.has(key) && !isChatImported(key);
    });
    setTotal(sessions.length);
    const { isComplete } = await this.#open(signal);
    if (!isComplete) yield* toIssueItems([{ code: 'DATABASE_DAMAGED', item: 'Marlo' }]);
    const directories = new Map<string, string | null>();
    const folders = new Map<string | null, MarloSession[]>();
    for (const session of sessions) {
      const reference = session.workspacePath || session.project?.root || '';
      if (!directories.has(reference)) {
        directories.set(reference, await this.#findDirectory(reference));
      }
      const cwd = directories.get(reference)!;
      const members = folders.get(cwd) ?? [];
      members.push(session);
      folders.set(cwd, members);
    }
    for (const [cwd, members] of folders) yield* this.#readGroup(cwd, members, signal);
  }

  /** Reads the sessions of a folder, or those that have none. */
  async *#readGroup(
    cwd: string | null,
    sessions: readonly MarloSession[],
    signal: AbortSignal,
  ): AsyncGenerator<TaskImportItem> {
    const { context, t } = this.#deps;
    const { database } = await this.#open(signal);
    const messages = new MarloMessages(database);
    const isArtifact = createArtifactFilter(database, context.workspaceRoot);
    const root = await resolvePhysicalDirectory(context.workspaceRoot);
    const conversations = [];
    for (const session of sessions) {
      const files = messages.collectMarloDeliveredFilePaths(session.id).filter(isArtifact);
      const name = session.name ?? session.id;
      conversations.push({
        artifacts: files.map((file) => toPresentedArtifact(name, cwd, file)),
        load: (addIssue: AddIssue) => this.#load(messages, session, addIssue),
      });
      await setImmediate();
    }
    const workspace = {
      sourceKey: `marlo:workspace:${cwd ?? 'unassigned'}`,
      name: cwd ? path.basename(cwd) : t('dataImport.imported.workspace', { brand: 'Marlo' }),
      cwd,
      conversations,
      isManaged: (directory: string) => root !== undefined && isInsideDirectory(root, directory),
    };
    yield* readWorkspace(workspace, signal);
  }

  /** Returns undefined for a session that cannot be read, so that a later import can bring it. */
  async #load(
    messages: MarloMessages,
    session: MarloSession,
    addIssue: AddIssue,
  ): Promise<LoadedConversation | undefined> {
    const item = session.name ?? this.#deps.t('dataImport.imported.task');
    try {
      const records = await messages.readMessages(session.id);
      if (records.length > 0) return toConversation({ ...session, name: item }, records);
      addIssue({ code: 'CONVERSATION_EMPTY', item });
    } catch (error) {
      addIssue(toReadIssue(error, item, 'CONVERSATION_FAILED'));
    }
    return undefined;
  }

  /** Returns null for a session without a folder of its own, such as one in the folder that all share. */
  async #findDirectory(reference: string): Promise<string | null> {
    const { workspaceRoot } = this.#deps.context;
    const shared = await resolvePhysicalDirectory(workspaceRoot);
    const found = await resolveDirectoryReferences(workspaceRoot, reference);
    return found.find((directory) => directory.path !== shared)?.sourcePath ?? null;
  }

  async #open(signal?: AbortSignal): Promise<MarloSnapshot> {
    if (this.#snapshot) return this.#snapshot;
    const snapshot = await createMarloDatabaseSnapshot(
      this.#deps.context.agentDatabasePath,
      signal,
    );
    this.#snapshot = snapshot;
    this.#sessions = listMarloSessions(snapshot.database);
    return snapshot;
  }
}

function toSourceKey(sessionId: string): string {
  return `marlo:chat:${sessionId}`;
}

function toConversation(
  session: MarloSession & { name: string },
  records: readonly ConversationRecord[],
): LoadedConversation {
  const { id, name, project } = session;
  const times = records.flatMap(({ timestamp }) => timestamp || []);
  const createdAt = session.createdAt ?? times[0] ?? 0;
  const updatedAt = session.updatedAt ?? times.at(-1) ?? createdAt;
  const sourceKey = toSourceKey(id);
  const localProject = project && !project.isDefault && { localProject: { name: project.name } };
  return {
    chat: { sourceKey, sourceId: id, name, createdAt, updatedAt, ...localProject },
    subChatSourceKey: `marlo:sub-chat:${id}`,
    records,
  };
}
