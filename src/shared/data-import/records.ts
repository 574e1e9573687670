import * as z from 'zod/mini';

/** How far back the imported tasks reach. */
export const taskRanges = ['week', 'month', 'quarter', 'year', 'all'] as const;
export type TaskRange = (typeof taskRanges)[number];

/** The tasks that the user has chosen. */
export const taskSelectionSchema = z.discriminatedUnion('mode', [
  z.object({ mode: z.literal('time'), range: z.enum(taskRanges) }),
  z.object({ mode: z.literal('projects'), projectIds: z.array(z.string()) }),
]);
export type TaskSelection = z.infer<typeof taskSelectionSchema>;

/** A project by which the user can choose tasks. */
export interface ImportSourceProject {
  /** The `scopeProjectId` of its tasks. */
  projectId: string;
  name: string;
  taskCount: number;
  /** True for the entry of the tasks that have no project. */
  unassigned?: true;
}

export interface TaskRangeStats {
  range: TaskRange;
  taskCount: number;
}

export interface DataImportProgress {
  phase: 'reading' | 'files' | 'writing' | 'resources' | 'memory';
  current: number;
  total: number;
  /** The name of what is being imported, in the user's own words. */
  label: string;
  files?: { files: number; bytes: number };
}

/** What was imported, by its kind. */
export interface DataImportCounts {
  projects: number;
  chats: number;
  subChats: number;
  messages: number;
  scheduledTasks: number;
  scheduledRuns: number;
}
