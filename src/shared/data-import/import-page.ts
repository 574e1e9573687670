import * as z from 'zod/mini';
import type { ImportItemIssue } from './issues.ts';
import {
  type DataImportCounts,
  type DataImportProgress,
  type ImportSourceProject,
  type TaskRangeStats,
  taskSelectionSchema,
} from './records.ts';

// What the page of the data import exchanges with the main process.

/** A program on this computer whose data can be imported. */
export interface ImportSource {
  id: string;
  name: string;
}

export const resourceKinds = ['skill', 'plugin', 'connector'] as const;
export type ResourceKind = (typeof resourceKinds)[number];

/** A skill, plugin or connector of the source. What it contains stays in the main process. */
export interface ImportableResource {
  kind: ResourceKind;
  /** Unique among those of its kind. */
  id: string;
  name: string;
  /** "exists" if there is one of this name here, and "unusable" if it could never work here. */
  state: 'new' | 'exists' | 'unusable';
}

/** What the agent of the source remembers in one of its folders. */
export interface ImportableMemory {
  id: string;
  name: string;
  /** True for the folder in which the agent works unless told otherwise. */
  isDefault: boolean;
  /** The files that an import fills here. */
  files: string[];
  target: {
    /** Those of the files that hold something already. */
    existingFiles: string[];
    /** Identifies the present contents. An import over newer ones fails. */
    revision: string;
  };
  /** True if it is the one that was imported last. */
  alreadyImported: boolean;
}

export interface ImportFailure {
  /** The code of the error, which selects the text. */
  code: string;
  /** Only known for `WORKSPACE_INSUFFICIENT_SPACE`. */
  requiredBytes?: number;
  availableBytes?: number;
}

/** What a source has, so that the user can choose. */
export interface ImportPreview {
  /** What is not here yet, for each range. */
  ranges: TaskRangeStats[];
  /** Empty if tasks can only be chosen by time. */
  projects: readonly ImportSourceProject[];
  newCounts: { tasks: number; schedules: number };
  /** How many tasks and schedules an earlier import has brought. */
  importedTaskCount: number;
  resources: ImportableResource[];
  memories: ImportableMemory[];
  /** Why something cannot be read. The rest can be imported all the same. */
  failures: ImportFailure[];
}

export const importRequestSchema = z.object({
  source: z.string(),
  /** Absent if no tasks are wanted. */
  tasks: z.optional(taskSelectionSchema),
  resources: z.array(z.object({ kind: z.enum(resourceKinds), id: z.string() })),
  memory: z.optional(
    z.object({
      workspaceId: z.string(),
      targetRevision: z.string(),
      /** Leaves files alone that hold something already. */
      keepExisting: z.boolean(),
      /** True if the user has agreed to lose what these files hold. */
      backupConfirmed: z.boolean(),
    }),
  ),
});
export type ImportRequest = z.infer<typeof importRequestSchema>;

/** Issues with the same text. */
export interface ImportIssueGroup {
  code: ImportItemIssue['code'];
  count: number;
  /** The first of them. */
  issues: ImportItemIssue[];
}

export interface ImportOutcome {
  counts: DataImportCounts & Record<ResourceKind | 'memoryFile', number>;
  issues: ImportIssueGroup[];
  /** Why the import ended early. What `counts` names is there all the same. */
  failure?: ImportFailure;
}

/** The import that runs, or the last one until the user has closed its result. */
export type ImportRun = { sourceName: string } & (
  | { state: 'running'; isPaused: boolean; progress: DataImportProgress }
  | { state: 'ended'; outcome: ImportOutcome }
);
