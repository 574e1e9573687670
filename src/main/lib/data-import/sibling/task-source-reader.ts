import { lstatSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import path from 'node:path';
import * as z from 'zod';
import type { ImportedProject } from '#main/lib/data/imports/imported-projects.ts';
import { readSdkTranscriptMessages } from '#main/lib/data/session-history/sdk-transcript.ts';
import { transcriptMessagesToStoredMessages } from '#main/lib/data/session-history/transcript-messages.ts';
import { targetsDashboard } from '#main/lib/dashboards/refresh-task.ts';
import { parseCronPayload } from '#main/lib/scheduled-tasks/payload.ts';
import {
  isValidSessionId,
  listTranscriptProjectDirectoryCandidates,
  withSdkConfigDirectory,
} from '#platform/agent-sdk/session/transcript-paths.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  assertTaskImportConversationBudget,
  toReadIssue,
} from '../foreign-data/conversation-budget.ts';
import type { DatabaseSnapshot } from '../foreign-data/database-snapshot.ts';
import { isInsideDirectory } from '../foreign-data/files.ts';
import {
  type ForeignRow,
  readDirectory,
  readId,
  readText,
  readTime,
} from '../foreign-data/read-rows.ts';
import {
  maxCopiedWorkspaceBytes,
  resolveWorkspacePlacement,
} from '../foreign-data/choose-placement.ts';
import type { ImportedDashboard } from '../workflow/dashboards.ts';
import { selectTaskCandidates } from '../sources/task-ranges.ts';
import type {
  DataImportSource,
  ImportCandidate,
  ImportedScheduledRun,
  ImportedScheduledTask,
  ImportedSubChat,
  ReadTasksRequest,
  TaskImportItem,
} from '../workflow/types.ts';
import { listSiblingCandidates, readSiblingRows, type SiblingRows } from './source-rows.ts';
import { SiblingMessages, type SourceMessage } from './stored-messages.ts';

interface Deps {
  sourceInstance: string;
  /** Selects the chats, projects and schedules to read. */
  isIncluded?: (row: ForeignRow) => boolean;
  /** True if the source is another account on this computer. */
  isOtherAccount?: boolean;
  /** The folder that holds the engine's transcripts. */
  agentHome: string;
  /** The folder of the project to which tasks without a folder belong. */
  defaultWorkspace: string;
  /** The folder that holds one folder for each task. */
  workspaces: string;
  snapshot: DatabaseSnapshot;
  /** The dashboards that conversations and schedules refer to. */
  dashboards?: readonly ImportedDashboard[];
  /** The folders in which the application has created workspaces, without links on their paths. */
  managedRoots: readonly string[];
  log: CategoryLogger;
}

const noWorkspace = 'unassigned';

/** Reads the tasks and schedules of the older edition, whose tables are like ours. */
export class TaskSourceReader implements DataImportSource {
  readonly sourceInstance: string;
  readonly #deps: Deps;
  readonly #rows: SiblingRows;
  readonly #messages: SiblingMessages;

  /** Throws `SOURCE_DATABASE_INCOMPATIBLE` if the version is too old. */
  constructor(deps: Deps) {
    this.#deps = deps;
    this.sourceInstance = deps.sourceInstance;
    this.#rows = readSiblingRows(deps.snapshot.database, deps.isIncluded);
    this.#messages = new SiblingMessages(deps.snapshot.database, deps.log);
  }

  [Symbol.asyncDispose](): PromiseLike<void> {
    return this.#deps.snapshot[Symbol.asyncDispose]();
  }

  async scanTasks(): Promise<readonly ImportCandidate[]> {
    return listSiblingCandidates(this.#rows);
  }

  async *readTasks(request: ReadTasksRequest): AsyncGenerator<TaskImportItem> {
    const { selection, now, isChatImported, setTotal } = request;
    const chosen = selectTaskCandidates(listSiblingCandidates(this.#rows), selection, now);
    const isChosen = (type: ImportCandidate['entityType']) => {
      const ids = new Set(chosen.flatMap((one) => (one.entityType === type ? one.sourceId : [])));
      return ({ id }: ForeignRow) => ids.has(String(id));
    };
    const runs = this.#rows.runs.filter(isChosen('scheduled_run'));
    const chatsOfRuns = new Set(runs.map(({ chat_id: chatId }) => chatId));
    const tasksOfRuns = new Set(runs.map(({ task_id: taskId }) => taskId));
    const isSchedule = isChosen('scheduled_task');
    const schedules = this.#rows.schedules.filter(
      (row) => isSchedule(row) || tasksOfRuns.has(row.id),
    );
    const chats = [
      ...this.#rows.tasks.filter(isChosen('chat')),
      ...this.#rows.runChats.filter(({ id }) => chatsOfRuns.has(id)),
    ].filter(({ id }) => !isChatImported(String(id)));
    setTotal(chats.length);

    const known = new Set<string>();
    for (const chat of chats) {
      yield* this.#readWorkspace(this.#workspaceOf(chat), known, request);
      yield* this.#readChat(chat, chatsOfRuns.has(chat.id));
    }
    // A dashboard comes with its chat. An import that was cut off may have brought the chat alone.
    const brought = new Set(chats.map(({ id }) => id));
    const left = [...this.#rows.tasks, ...this.#rows.runChats].flatMap(({ id }) =>
      brought.has(id) || isChatImported(String(id)) ? [] : String(id),
    );
    const refreshed = new Set(schedules.map((row) => this.#findDashboard(row)));
    for (const dashboard of this.#deps.dashboards ?? []) {
      const { id, chatSourceKey: chat } = dashboard;
      const isLeft = chat !== null && left.includes(chat);
      if (!isLeft || refreshed.has(id)) yield { kind: 'dashboard', dashboard };
    }
    for (const schedule of schedules) {
      const folder = this.#findCommonFolder(schedule);
      if (folder !== null) yield* this.#readWorkspace(folder, known, request);
      yield { kind: 'scheduled-task', task: this.#toSchedule(schedule, folder) };
    }
    for (const run of runs) yield { kind: 'scheduled-run', run: toRun(run) };
    for (const { id, name } of this.#rows.damagedSchedules) {
      const item = readText(name) ?? String(id);
      yield { kind: 'issue', issue: { code: 'SCHEDULE_DAMAGED', item } };
    }
  }

  async *#readWorkspace(
    cwd: string | null,
    known: Set<string>,
    { signal }: ReadTasksRequest,
  ): AsyncGenerator<TaskImportItem> {
    const sourceKey = cwd ?? noWorkspace;
    if (known.has(sourceKey)) return;
    known.add(sourceKey);
    const issues: ImportItemIssue[] = [];
    const { managedRoots } = this.#deps;
    const placement = await resolveWorkspacePlacement(cwd, [], {
      isManaged: (directory) => managedRoots.some((root) => isInsideDirectory(root, directory)),
      maxWorkspaceBytes: maxCopiedWorkspaceBytes,
      isOtherAccount: this.#deps.isOtherAccount,
      signal,
      addIssue: (issue) => issues.push(issue),
    });
    for (const issue of issues) yield { kind: 'issue', issue };
    const name = cwd === null ? 'Imported Workspace' : path.basename(cwd);
    yield { kind: 'workspace', workspace: { sourceKey, name, placement } };
  }

  async *#readChat(chat: ForeignRow, isScheduledRun: boolean): AsyncGenerator<TaskImportItem> {
    const sourceKey = String(chat.id);
    const name = readText(chat.name) ?? '';
    const cwd = this.#workspaceOf(chat);
    const rows = this.#rows.subChats.get(sourceKey) ?? [];
    if (rows.length === 0) {
      yield { kind: 'issue', issue: { code: 'CONVERSATION_EMPTY', item: name } };
      return;
    }
    const subChats = rows.map((row) => this.#toSubChat(row, cwd));
    yield {
      kind: 'chat',
      chat: {
        sourceKey,
        sourceId: sourceKey,
        workspaceSourceKey: cwd ?? noWorkspace,
        sourceChatSourceKey: readId(chat.source_chat_id) ?? undefined,
        name,
        ...toTimes(chat),
        archivedAt: readTime(chat.archived_at) ?? undefined,
        localProject: this.#projectOf(chat) ?? this.#groupOf(sourceKey),
        sessionNamespace: readText(chat.session_namespace) ?? undefined,
        attachmentsPath: this.#findAttachments(sourceKey, cwd),
        isScheduledRun,
        subChats,
      },
    };
    for (const [index, subChat] of subChats.entries()) {
      // A damaged conversation comes as far as it can be read.
      try {
        let isEmpty = true;
        for (const messages of this.#messages.read(subChat.sourceKey)) {
          isEmpty &&= messages.length === 0;
          yield toItem(subChat, messages);
        }
        if (!isEmpty || !subChat.transcript) continue;
        await assertTranscriptBudget(subChat.transcript);
        yield toItem(subChat, await this.#readTranscript(rows[index]!, cwd!));
      } catch (error) {
        yield { kind: 'issue', issue: toReadIssue(error, name, 'TRANSCRIPT_UNREADABLE') };
      }
    }
  }

  /** Early versions kept some conversations only in the engine's transcript. */
  async #readTranscript(row: ForeignRow, cwd: string): Promise<SourceMessage[]> {
    const { readSession } = await import('#platform/agent-sdk/session/session-files.ts');
    const entries = await withSdkConfigDirectory(this.#deps.agentHome, () =>
      readSdkTranscriptMessages({ readSession }, String(row.session_id), { dir: cwd }),
    );
    return transcriptMessagesToStoredMessages(entries, String(row.chat_id), String(row.id)).map(
      (message) => ({ ...message, createdAt: message.createdAt.getTime() }),
    );
  }

  /** Returns the folder of the chat's attachments, unless they come with its workspace. */
  #findAttachments(chatId: string, cwd: string | null): string | undefined {
    const { workspaces } = this.#deps;
    const folder = path.join(workspaces, chatId, 'uploads');
    if (!isInsideDirectory(workspaces, folder) || cwd === path.dirname(folder)) return undefined;
    return lstatSync(folder, { throwIfNoEntry: false })?.isDirectory() ? folder : undefined;
  }

  #toSubChat(row: ForeignRow, cwd: string | null): ImportedSubChat {
    const sourceKey = String(row.id);
    return {
      sourceKey,
      sourceId: sourceKey,
      name: readText(row.name) ?? undefined,
      mode: row.mode === 'plan' ? 'plan' : 'agent',
      ...toTimes(row),
      transcript: this.#findTranscript(row, cwd),
    };
  }

  #findTranscript({ session_id: sessionId }: ForeignRow, cwd: string | null): string | undefined {
    if (cwd === null || typeof sessionId !== 'string' || !isValidSessionId(sessionId)) {
      return undefined;
    }
    const projects = path.join(this.#deps.agentHome, 'projects');
    return listTranscriptProjectDirectoryCandidates(cwd)
      .map((name) => path.join(projects, name, `${sessionId}.jsonl`))
      .find((file) => lstatSync(file, { throwIfNoEntry: false })?.isFile());
  }

  #toSchedule(row: ForeignRow, folder: string | null): ImportedScheduledTask {
    const sourceKey = String(row.id);
    return {
      sourceKey,
      sourceId: sourceKey,
      workspaceSourceKey: folder ?? undefined,
      localProject: this.#projectOf(row),
      sessionNamespace: readText(row.session_namespace) ?? undefined,
      name: String(row.name),
      description: readText(row.description),
      enabled: Boolean(row.enabled),
      deleteAfterRun: typeof row.delete_after_run === 'number' ? row.delete_after_run === 1 : null,
      missedRunPolicy: readText(row.missed_run_policy) ?? 'prompt',
      schedule: String(row.schedule),
      payload: String(row.payload),
      dashboardId: this.#findDashboard(row),
      sourceChatSourceKey: readId(row.source_chat_id),
      sourceSubChatSourceKey: readId(row.source_sub_chat_id),
      ...toTimes(row),
      deletedAt: readTime(row.deleted_at),
    };
  }

  #findDashboard({ payload, session_namespace: namespace }: ForeignRow): string | undefined {
    const message = parseCronPayload(String(payload))?.message ?? '';
    const task = { sessionNamespace: String(namespace), message, directories: [] };
    return this.#deps.dashboards?.find(({ id }) => targetsDashboard(task, id))?.id;
  }

  /** Returns the folder in which the task or schedule worked. */
  #workspaceOf({ worktree_path: own, payload, project_id: projectId }: ForeignRow): string | null {
    const settings = typeof payload === 'string' ? parseJson(payload) : undefined;
    const chosen = readText(own) ?? readText(isRecord(settings) ? settings.cwd : undefined);
    return readDirectory(chosen ?? this.#rows.workspacePaths.get(String(projectId)));
  }

  /** Returns the folder in which all runs of a schedule work, or null if each gets a new one. */
  #findCommonFolder(schedule: ForeignRow): string | null {
    const folder = this.#workspaceOf(schedule);
    return folder === this.#deps.defaultWorkspace ? null : folder;
  }

  #projectOf({ local_project_id: id }: ForeignRow): ImportedProject | undefined {
    const row = this.#rows.localProjects.get(String(id));
    if (!row) return undefined;
    const folders = z.array(z.string()).safeParse(parseJson(String(row.root_paths))).data ?? [];
    const { managedRoots } = this.#deps;
    return {
      sourceId: String(row.id),
      name: String(row.name),
      icon: readText(row.icon) ?? undefined,
      iconColor: readText(row.icon_color) ?? undefined,
      // The application's own folders there are not the user's to work in.
      rootPaths: folders.filter(
        (folder) =>
          path.isAbsolute(folder) && !managedRoots.some((root) => isInsideDirectory(root, folder)),
      ),
    };
  }

  #groupOf(chatId: string): ImportedProject | undefined {
    const group = this.#rows.groups.get(chatId);
    return group && { name: group.name };
  }
}

/** The transcript, which is copied, knows a message by its old id. */
function toItem(subChat: ImportedSubChat, messages: readonly SourceMessage[]): TaskImportItem {
  return {
    kind: 'messages',
    subChatSourceKey: subChat.sourceKey,
    messages: messages.map(({ id, role, parts, metadata = {}, createdAt }) => {
      const { sdkMessageUuid = id, sdkMessageUuids, ...rest } = metadata;
      const ids = { sdkMessageUuid, ...(sdkMessageUuids && { sdkMessageUuids }) };
      // The rest also says who has written the message.
      return { role, parts, metadata: subChat.transcript ? { ...ids, ...rest } : rest, createdAt };
    }),
  };
}

async function assertTranscriptBudget(file: string): Promise<void> {
  const { size: sourceBytes } = await stat(file);
  assertTaskImportConversationBudget({ sourceBytes, itemCount: 0, largestItemBytes: 0 });
}

function toRun(row: ForeignRow): ImportedScheduledRun {
  const sourceKey = String(row.id);
  const runAt = readTime(row.run_at)!;
  return {
    sourceKey,
    sourceId: sourceKey,
    taskSourceKey: String(row.task_id),
    chatSourceKey: readId(row.chat_id),
    subChatSourceKey: readId(row.sub_chat_id),
    scheduledAt: readTime(row.scheduled_at) ?? undefined,
    runAt,
    missedCount: typeof row.missed_count === 'number' ? row.missed_count : undefined,
    durationMs: typeof row.duration_ms === 'number' ? row.duration_ms : null,
    status: row.status === 'ok' || row.status === 'missed' ? row.status : 'error',
    error: readText(row.error),
    trigger: readText(row.trigger) ?? 'scheduled',
    createdAt: runAt,
  };
}

function toTimes({ created_at: created, updated_at: updated }: ForeignRow) {
  const createdAt = readTime(created) ?? Date.now();
  return { createdAt, updatedAt: readTime(updated) ?? createdAt };
}
