import { existsSync } from 'node:fs';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { DataImportDomainError, type DataImportIssue } from '#main/lib/data/imports/import-lock.ts';
import type { DataImportEntry } from '#main/lib/data/imports/import-records.ts';
import { type BatchSpool, openBatchSpool } from '#main/lib/system/batch-processing/batch-spool.ts';
import { cutText } from '#shared/cut-text.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type {
  DataImportCounts,
  DataImportProgress,
  TaskSelection,
} from '#shared/data-import/records.ts';
import { errorCode, errorMessage, isDiskFull } from '#shared/errors.ts';
import { type ChatWriterDeps, ChatWriter, messagesOf, type TaskPlace } from './chat-writer.ts';
import { orderChatCommitGroups } from './commit-groups.ts';
import { importDashboard, type ImportedDashboard } from './dashboards.ts';
import type { ImportControl } from './import-control.ts';
import type {
  DataImportSource,
  ImportedChat,
  ImportedScheduledRun,
  ImportedScheduledTask,
  ImportedWorkspace,
  ImportTargets,
  ScheduledTaskImport,
  TaskImportItem,
} from './types.ts';
import { type WorkspaceMigrationDeps, WorkspaceMigrationFacade } from './workspace-placement.ts';

export interface TaskImportDeps extends ChatWriterDeps, WorkspaceMigrationDeps {
  workspaces: ChatWriterDeps['workspaces'] & WorkspaceMigrationDeps['workspaces'];
  schedules: ScheduledTaskImport;
  /** Returns the folder for intermediate data. */
  getSpoolRoot: () => string;
}

export type TaskImportProgress = Pick<
  DataImportProgress,
  'phase' | 'current' | 'total' | 'label' | 'files'
>;

export interface TaskImportRequest {
  source: DataImportSource;
  selection: TaskSelection;
  control: ImportControl;
  onProgress: (progress: TaskImportProgress) => void;
}

export interface TaskImportResult {
  counts: DataImportCounts;
  copiedFiles: number;
  issues: ImportItemIssue[];
  /** Why the import ended early. What `counts` names is there all the same. */
  failure?: DataImportIssue;
}

type ChatLink = Pick<ImportedChat, 'sourceKey' | 'sourceChatSourceKey'>;

/** Some programs name a task by the whole of its first question. */
const maxNameLength = 200;
const databaseFailure = /^SQLITE_(?:CORRUPT|IOERR|NOTADB|READONLY)/;
const chatOf = (sourceKey: string): string => `chat:${sourceKey}`;

/** Imports the tasks of a source. Each appears once it is complete, and repeating an import brings only what is missing. */
export class TaskImportWorkflow {
  readonly #deps: TaskImportDeps;

  constructor(deps: TaskImportDeps) {
    this.#deps = deps;
  }

  /** Throws only if the user signs out meanwhile. Call it under `withDataImportExclusiveLock`. */
  async run(request: TaskImportRequest): Promise<TaskImportResult> {
    const { log, getSpoolRoot } = this.#deps;
    const counts = {
      projects: 0,
      chats: 0,
      subChats: 0,
      messages: 0,
      scheduledTasks: 0,
      scheduledRuns: 0,
    };
    const result: TaskImportResult = { counts, copiedFiles: 0, issues: [] };
    let spool: BatchSpool | undefined;
    try {
      spool = await openBatchSpool(getSpoolRoot());
      await new TaskImportRun(this.#deps, request, spool, result).run();
    } catch (error) {
      if (error instanceof LocalIdentityError) throw error;
      const { signal } = request.control;
      // A cancelled copy fails with an error of its own.
      result.failure = toIssue(signal.aborted ? signal.reason : error);
      log.error('Failed to import tasks', { ...counts, error: errorMessage(error) });
    } finally {
      await spool?.[Symbol.asyncDispose]().catch((error: unknown) =>
        log.warn('Failed to remove the intermediate data of an import', {
          error: errorMessage(error),
        }),
      );
    }
    return result;
  }
}

class TaskImportRun {
  readonly #deps: TaskImportDeps;
  readonly #request: TaskImportRequest;
  readonly #spool: BatchSpool;
  readonly #result: TaskImportResult;
  readonly #sourceInstance: string;
  readonly #workspaces: WorkspaceMigrationFacade;
  /** Not in the spool, because a single one can list hundreds of thousands of files. */
  readonly #descriptions = new Map<string, ImportedWorkspace>();
  readonly #places = new Map<string, TaskPlace>();
  readonly #links: ChatLink[] = [];
  readonly #targets: ImportTargets = {
    workspace: (sourceKey) =>
      sourceKey === undefined ? this.#workspaces.findDefaultProject() : this.#place(sourceKey),
    chat: (sourceKey) => this.#findTarget('chat', sourceKey),
    subChat: (sourceKey) => this.#findTarget('sub_chat', sourceKey),
  };
  /** The conversations of the chat that is being read. */
  #openConversations: ReadonlySet<string> = new Set();
  #progress: TaskImportProgress = { phase: 'reading', current: 0, total: 0, label: '' };

  constructor(
    deps: TaskImportDeps,
    request: TaskImportRequest,
    spool: BatchSpool,
    result: TaskImportResult,
  ) {
    this.#deps = deps;
    this.#request = request;
    this.#spool = spool;
    this.#result = result;
    this.#sourceInstance = request.source.sourceInstance;
    this.#workspaces = new WorkspaceMigrationFacade(deps);
  }

  async run(): Promise<void> {
    await this.#read();
    await this.#writeChats();
    await this.#writeDashboards();
    await this.#writeSchedules();
  }

  /** The source is read first, so that it is not held while the tasks are written. */
  async #read(): Promise<void> {
    const { source, selection, control } = this.#request;
    const imported = await control.whileSignedIn(async () =>
      this.#deps.records.listCommitted(this.#sourceInstance, 'tasks', 'chat'),
    );
    const importedKeys = new Set(imported.map(({ sourceId }) => sourceId));
    const items = source.readTasks({
      selection,
      now: new Date(),
      isChatImported: (sourceKey) => importedKeys.has(sourceKey),
      signal: control.signal,
      setTotal: (total) => this.#report({ total }),
    });
    for await (const item of items) {
      this.#keep(item);
      await control.checkpoint();
    }
  }

  #keep(item: TaskImportItem): void {
    const spool = this.#spool;
    switch (item.kind) {
      case 'workspace':
        return void this.#descriptions.set(item.workspace.sourceKey, item.workspace);
      case 'chat': {
        const { sourceKey, sourceChatSourceKey, subChats } = item.chat;
        const name = cutText(item.chat.name, maxNameLength);
        // A damaged source can list a chat twice.
        const isKnown = spool.count(chatOf(sourceKey)) > 0;
        this.#openConversations = new Set(isKnown ? [] : subChats.map((each) => each.sourceKey));
        if (isKnown) return undefined;
        spool.append(chatOf(sourceKey), { ...item.chat, name });
        this.#links.push({ sourceKey, sourceChatSourceKey });
        return this.#report({ current: this.#links.length, label: name });
      }
      case 'messages':
        if (!this.#openConversations.has(item.subChatSourceKey)) return undefined;
        for (const message of item.messages) {
          spool.append(messagesOf(item.subChatSourceKey), message);
        }
        return undefined;
      case 'dashboard':
        return spool.append('dashboards', item.dashboard);
      case 'scheduled-task':
        return spool.append('schedules', item.task);
      case 'scheduled-run':
        return spool.append('runs', item.run);
      case 'issue':
        return void this.#result.issues.push(item.issue);
    }
  }

  async #writeChats(): Promise<void> {
    const { control } = this.#request;
    const { counts, issues } = this.#result;
    const writer = new ChatWriter(this.#deps, {
      sourceInstance: this.#sourceInstance,
      spool: this.#spool,
      control,
      copyAttachments: (chat, chatId) =>
        this.#workspaces.copyAttachments(chat, chatId, this.#describeCopy(chat.name)),
    });
    this.#report({ phase: 'writing', current: 0, total: this.#links.length });
    for (const group of orderChatCommitGroups(this.#links)) {
      const chats = group.map(({ sourceKey }) => this.#getChat(sourceKey));
      try {
        const written = await control.whileSignedIn(async () => {
          const placed = [];
          for (const chat of chats) {
            placed.push({ chat, place: await this.#place(chat.workspaceSourceKey) });
          }
          return writer.write(placed);
        });
        // Those of scheduled runs are listed under their schedule, and not as tasks.
        counts.chats += chats.filter(({ isScheduledRun }) => !isScheduledRun).length;
        counts.subChats += written.subChats;
        counts.messages += written.messages;
      } catch (error) {
        if (!isLimitedToItem(error, control)) throw error;
        const reason = errorMessage(error);
        issues.push(
          ...chats.map(({ name }) => ({
            code: 'CONVERSATION_FAILED' as const,
            item: name,
            reason,
          })),
        );
      }
      const current = this.#progress.current + chats.length;
      this.#report({ phase: 'writing', current, label: chats[0]!.name });
    }
  }

  async #writeDashboards(): Promise<void> {
    const { control } = this.#request;
    const { records } = this.#deps;
    for (const dashboard of this.#spool.entries<ImportedDashboard>('dashboards')) {
      const { id: sourceId } = dashboard;
      const source = { sourceInstance: this.#sourceInstance, capability: 'tasks' } as const;
      const entry: DataImportEntry = { ...source, entityType: 'dashboard', sourceId };
      try {
        await control.whileSignedIn(async () => {
          // One that the user has deleted does not come back.
          if (records.get(entry)) return;
          await importDashboard(dashboard, this.#targets);
          records.plan(entry, sourceId);
          records.commit(entry);
        });
      } catch (error) {
        if (!isLimitedToItem(error, control)) throw error;
        const issue = { code: 'DASHBOARD_FAILED', item: dashboard.name } as const;
        this.#result.issues.push({ ...issue, reason: errorMessage(error) });
      }
      await control.checkpoint();
    }
  }

  async #writeSchedules(): Promise<void> {
    const { counts, issues } = this.#result;
    const { control } = this.#request;
    await control.whileSignedIn(() =>
      this.#deps.schedules.importSchedules({
        sourceInstance: this.#sourceInstance,
        tasks: this.#spool.entries<ImportedScheduledTask>('schedules'),
        runs: this.#spool.entries<ImportedScheduledRun>('runs'),
        targets: this.#targets,
        counts,
        addIssue: (issue) => issues.push(issue),
        checkpoint: () => control.checkpoint(),
      }),
    );
  }

  /** Prepares a workspace with its first task, so that an import that is cancelled copies no files in vain. */
  async #place(sourceKey: string): Promise<TaskPlace> {
    const known = this.#places.get(sourceKey);
    // Removing a task that failed also removes its workspace.
    if (known && existsSync(known.path)) return known;
    const workspace = this.#descriptions.get(sourceKey) ?? missingWorkspace(sourceKey);
    const place = await this.#workspaces.prepare(workspace, this.#describeCopy(workspace.name));
    if (!known) this.#result.counts.projects += 1;
    this.#places.set(sourceKey, place);
    return place;
  }

  #describeCopy(label: string): Parameters<WorkspaceMigrationFacade['prepare']>[1] {
    const copied = { files: 0, bytes: 0 };
    return {
      sourceInstance: this.#sourceInstance,
      control: this.#request.control,
      addIssue: (issue) => this.#result.issues.push(issue),
      onFileCopied: (bytes) => {
        copied.files += 1;
        copied.bytes += bytes;
        this.#result.copiedFiles += 1;
        this.#report({ phase: 'files', label, files: { ...copied } });
      },
    };
  }

  #getChat(sourceKey: string): ImportedChat {
    const [chat] = this.#spool.entries<ImportedChat>(chatOf(sourceKey));
    return chat!;
  }

  #findTarget(entityType: 'chat' | 'sub_chat', sourceId: string): string | undefined {
    const sourceInstance = this.#sourceInstance;
    const entry: DataImportEntry = { sourceInstance, capability: 'tasks', entityType, sourceId };
    const record = this.#deps.records.get(entry);
    return record?.state === 'committed' ? record.targetId : undefined;
  }

  #report(change: Partial<TaskImportProgress>): void {
    this.#progress = { ...this.#progress, files: undefined, ...change };
    this.#request.onProgress(this.#progress);
  }
}

/** A source may name a workspace that it does not describe. Its tasks get an empty one. */
function missingWorkspace(sourceKey: string): ImportedWorkspace {
  return { sourceKey, name: 'Imported Workspace', placement: { kind: 'managed' } };
}

/** Returns false for what would make every other task fail as well. */
function isLimitedToItem(error: unknown, { signal }: ImportControl): boolean {
  const isGeneral =
    signal.aborted ||
    error instanceof LocalIdentityError ||
    error instanceof DataImportDomainError ||
    databaseFailure.test(errorCode(error) ?? '') ||
    isDiskFull(error);
  return !isGeneral;
}

function toIssue(error: unknown): DataImportIssue {
  if (error instanceof DataImportDomainError) return error.issue;
  if (isDiskFull(error)) return { code: 'IMPORT_DISK_FULL' };
  return { code: 'IMPORT_FAILED', reason: errorMessage(error) };
}
