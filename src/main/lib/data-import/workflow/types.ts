import type { ImportedProject } from '#main/lib/data/imports/imported-projects.ts';
import type { ImportItemIssue } from '#shared/data-import/issues.ts';
import type {
  DataImportCounts,
  ImportSourceProject,
  TaskSelection,
} from '#shared/data-import/records.ts';
import type { Message, MessageMetadata } from '#shared/messages/message.ts';
import type { MessagePart } from '#shared/messages/parts.ts';
import type { MigrationSource } from '#shared/profile/plugin-kinds/migration-source.ts';
import type { ImportedDashboard } from './dashboards.ts';

// Source readers turn another program's data into these records, and the workflow writes them. All times are in
// milliseconds. A source key names a record in its source and never changes, because import records refer to it.

/** How the data of one kind of product is read. `Source` is that product's entry in the profile. */
export interface DataImportStrategy<Source extends MigrationSource = MigrationSource> {
  isInstalled(source: Source): Promise<boolean>;
  /**
   * Opens the source, or returns null if it has no data. Never writes to the source's files and never stops its program.
   * Disposal closes what was opened and removes snapshots.
   */
  open(source: Source, signal: AbortSignal): Promise<DataImportSource | null>;
}

export interface DataImportSource extends AsyncDisposable {
  /** Identifies the installation or account that the data belongs to. It is the same at each import. */
  readonly sourceInstance: string;
  /** Lists what could be imported, without reading conversations. */
  scanTasks(signal: AbortSignal): Promise<readonly ImportCandidate[]>;
  /** Lists the projects by which users can choose tasks, if the source has any. */
  listProjects?(): Promise<readonly ImportSourceProject[]>;
  readTasks(request: ReadTasksRequest): AsyncIterable<TaskImportItem>;
}

/** An item that could be imported, as previews count it. */
export interface ImportCandidate {
  entityType: 'chat' | 'scheduled_task' | 'scheduled_run';
  sourceId: string;
  /** True if it can never be imported. */
  excluded?: boolean;
  /** The time by which a range includes it. */
  taskRangeTimestamp?: number;
  scopeProjectId?: string;
}

export interface ReadTasksRequest {
  selection: TaskSelection;
  now: Date;
  /** Returns whether the chat is here already. The reader leaves such a chat and its messages out. */
  isChatImported: (sourceKey: string) => boolean;
  /** Aborts single long steps, such as hashing a file. Between items the workflow just stops reading. */
  signal: AbortSignal;
  /** Call it once the reader knows how many chats it will yield. */
  setTotal: (chats: number) => void;
}

/**
 * What a reader yields, in this order: a workspace before its chats and schedules, a chat before its messages and
 * dashboards, a dashboard before the schedule that refreshes it, a schedule before its runs. The workflow pulls one item
 * at a time, so it pauses or cancels a reader between items: release what is open in `finally`. To keep windows
 * responsive, one step may compute for about ten milliseconds, which are some 200 messages.
 */
export type TaskImportItem =
  | { kind: 'workspace'; workspace: ImportedWorkspace }
  | { kind: 'chat'; chat: ImportedChat }
  | { kind: 'messages'; subChatSourceKey: string; messages: readonly ImportedMessage[] }
  | { kind: 'dashboard'; dashboard: ImportedDashboard }
  | { kind: 'scheduled-task'; task: ImportedScheduledTask }
  | { kind: 'scheduled-run'; run: ImportedScheduledRun }
  /** Something was left out or changed. The import goes on. */
  | { kind: 'issue'; issue: ImportItemIssue };

/** The folder in which chats and schedules of the source worked. */
export interface ImportedWorkspace {
  sourceKey: string;
  /** Names the new folder. */
  name: string;
  placement:
    | {
        kind: 'managed';
        /** The folder in the source. Paths below it are rewritten in messages. Absent for a new, empty workspace. */
        sourcePath?: string;
        /** The files to copy, from `createWorkspaceManifest`. */
        manifest?: WorkspaceManifest;
      }
    /** A folder of the user's own, in which the tasks go on. Nothing is copied. */
    | { kind: 'external'; path: string };
}

export interface WorkspaceManifest {
  files: readonly WorkspaceManifestFile[];
  totalBytes: number;
  /** The number of links and special files, which are not copied. */
  skippedFiles: number;
}

export interface WorkspaceManifestFile {
  /** Relative to the workspace, with the platform's separators. */
  relativePath: string;
  /** A path without links. If it leads through one later, the file is not copied. */
  sourcePath: string;
  size: number;
}

export interface ImportedChat {
  sourceKey: string;
  sourceId: string;
  workspaceSourceKey: string;
  /** The chat from which this one was forked. */
  sourceChatSourceKey?: string;
  name: string;
  createdAt: number;
  updatedAt: number;
  archivedAt?: number;
  /** The project that lists it in the sidebar. */
  localProject?: ImportedProject;
  /** The edition that shows it. Missing if the source has none. */
  sessionNamespace?: string;
  /** The folder of its attachments, if that lies outside of the workspace. */
  attachmentsPath?: string;
  /** True if a schedule started it, so that it is listed under that. */
  isScheduledRun?: boolean;
  /** At least one. */
  subChats: readonly ImportedSubChat[];
}

export interface ImportedSubChat {
  sourceKey: string;
  sourceId: string;
  name?: string;
  mode?: 'plan' | 'agent';
  createdAt: number;
  updatedAt: number;
  /** The file of the engine's transcript, if it has the format of ours. Otherwise one is written from the messages. */
  transcript?: string;
}

/** Paths are those of the source. The workflow rewrites them, because only it knows where the workspace lands. */
export interface ImportedMessage {
  role: Message['role'];
  parts: readonly MessagePart[];
  metadata?: MessageMetadata;
  createdAt: number;
}

export interface ImportedScheduledTask {
  sourceKey: string;
  sourceId: string;
  /** Missing if each run gets a new folder. */
  workspaceSourceKey?: string;
  localProject?: ImportedProject;
  sessionNamespace?: string;
  name: string;
  description: string | null;
  /** False for a placeholder schedule, an empty prompt or an end date that cannot be kept. */
  enabled: boolean;
  deleteAfterRun: boolean | null;
  missedRunPolicy: string;
  /** JSON. */
  schedule: string;
  /** JSON. */
  payload: string;
  /** The dashboard that it refreshes. Without that, it comes in switched off. */
  dashboardId?: string;
  sourceChatSourceKey: string | null;
  sourceSubChatSourceKey: string | null;
  createdAt: number;
  updatedAt: number;
  deletedAt: number | null;
}

export interface ImportedScheduledRun {
  sourceKey: string;
  sourceId: string;
  taskSourceKey: string;
  chatSourceKey: string | null;
  subChatSourceKey: string | null;
  /** The time for which it was planned. */
  scheduledAt?: number;
  runAt: number;
  /** How many runs in a row were missed. */
  missedCount?: number;
  durationMs: number | null;
  status: 'ok' | 'error' | 'missed';
  error: string | null;
  trigger: string;
  createdAt: number;
}

/** Writes schedules after the chats. `schedules/` implements it. */
export interface ScheduledTaskImport {
  importSchedules(request: ImportSchedulesRequest): Promise<void>;
}

export interface ImportSchedulesRequest {
  sourceInstance: string;
  /** Both can be iterated again. They are read from disk, so do not collect them. */
  tasks: Iterable<ImportedScheduledTask>;
  runs: Iterable<ImportedScheduledRun>;
  /** Returns what a workspace, chat or conversation of the source has become here, also in earlier imports. */
  targets: ImportTargets;
  /** Grows with each schedule and run that is written. */
  counts: Pick<DataImportCounts, 'scheduledTasks' | 'scheduledRuns'>;
  addIssue: (issue: ImportItemIssue) => void;
  /** Await it after each transaction. It lets windows work, waits while the import is paused and throws on cancellation. */
  checkpoint: () => Promise<void>;
}

export interface ImportTargets {
  /** Prepares the folder, unless it is there already. Without a key, finds only the project of tasks without a folder. */
  workspace: (sourceKey?: string) => Promise<{ projectId: string; path?: string }>;
  chat: (sourceKey: string) => string | undefined;
  subChat: (sourceKey: string) => string | undefined;
}
