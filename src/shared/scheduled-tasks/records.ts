import * as z from 'zod';
import type { AgreedAccess } from '../chat-session/turn-policy.ts';
import type { CloudExecution } from '../cloud-schedules/records.ts';
import type { CloudScope } from '../cloud-tasks/cloud-scope.ts';
import { type Schedule, scheduleSchema } from './schedule.ts';

/** The reasons that an admission record stores as they are. */
export const STORED_MISS_REASONS = [
  'startup',
  'sleep',
  'migration',
  'timer_late',
  'request_deadline',
  'invalid_local_request',
  'mode_policy_rejected',
  'superseded',
  'interrupted',
  'context_changed',
] as const;

/** Says why an occurrence did not run. */
export type MissReason =
  | (typeof STORED_MISS_REASONS)[number]
  | 'too_late'
  | 'invalid_request'
  | 'authentication_failed'
  | 'account_policy_rejected'
  | 'occurrence_not_found'
  | 'request_too_large'
  | 'unknown_client_error';

export type RunTrigger = 'scheduled' | 'manual';

/** What the user or the agent decides about a task. */
export const taskDefinitionSchema = z.object({
  name: z.string().trim().min(1).max(200),
  description: z.string().max(2000).optional(),
  schedule: scheduleSchema,
  payload: z.object({
    message: z.string().trim().min(1),
    /** The key of the model. It defaults to the user's preferred model. */
    model: z.string().optional(),
    /** The folder that runs work in. Without one, each run gets its project's folder or a new one. */
    cwd: z.string().optional(),
    images: z.array(z.object({ base64Data: z.string(), mediaType: z.string() })).optional(),
  }),
  localProjectId: z.string().nullish(),
  deleteAfterRun: z.boolean().optional(),
});

export type TaskDefinition = z.infer<typeof taskDefinitionSchema>;

export const agreedAccessSchema = z.enum(['folder', 'full'] satisfies AgreedAccess[]);

/** Adds what only the user decides. */
export const userTaskDefinitionSchema = taskDefinitionSchema.extend({
  /**
   * What the runs may do unasked. With null they ask, as other tasks do. Without it, an earlier agreement holds
   * unless the instructions or the folder change.
   */
  agreedAccess: agreedAccessSchema.nullish(),
});

export type UserTaskDefinition = z.infer<typeof userTaskDefinitionSchema>;

/** Names an application, also after it was removed. */
export const applicationSchema = z.object({
  name: z.string(),
  displayName: z.object({ en: z.string(), zh: z.string() }).optional(),
});

export type ScheduledApplication = z.infer<typeof applicationSchema>;

/** A scheduled task as pages and tools see it. */
export interface ScheduledTask {
  id: string;
  name: string;
  description: string;
  /** Null if the stored schedule is damaged. */
  schedule: Schedule | null;
  payload: Pick<TaskDefinition['payload'], 'message' | 'model' | 'cwd'>;
  localProjectId: string | null;
  agreedAccess: AgreedAccess | null;
  /** The application that has scheduled the task, unless the user has. */
  application?: ScheduledApplication;
  /** The task is paused because the chat account from which the user has scheduled it is no longer connected. */
  hasLostChatAccount?: boolean;
  enabled: boolean;
  nextRunAt: number | null;
  taskRevision: number;
  /** The run in progress. Its chat is null until it has been created. */
  activeRun: { chatId: string | null } | null;
  lastRun: Pick<RunRow, 'status' | 'runAt'> | null;
}

/** One line of the run log: a run, or one or more consecutive occurrences that were missed. */
export interface RunRow {
  id: string;
  /** Unique across local and cloud runs. */
  key: string;
  location: 'local' | 'cloud';
  taskId: string;
  taskName: string | null;
  taskDescription: string | null;
  chatId: string | null;
  subChatId: string | null;
  chatExists: boolean | null;
  localProjectId: string | null;
  localProjectName: string | null;
  runAt: number;
  durationMs: number | null;
  durationOverflow: boolean;
  /** Local rows are "running", "ok", "error" or "missed". */
  status: string;
  /** An error code, a `MissReason`, or the text of a failed turn. */
  error: string | null;
  trigger: RunTrigger | null;
  createdAt: Date | null;
  missedCount: number | null;
  /** The scheduled time of a cloud run in nanoseconds, as decimal text. */
  timeNs?: string;
  cloudExecution?: CloudExecution;
  scope?: CloudScope;
}

export const runLogQuerySchema = z.object({
  taskId: z.string().optional(),
  localProjectId: z.string().optional(),
  limit: z.int().min(1).max(100),
  offset: z.int().min(0),
});

export type RunLogQuery = z.infer<typeof runLogQuerySchema>;

export type RunNowResult =
  | { success: true }
  | { success: false; reason: 'task_running' | 'task_not_found' | 'mode_policy_rejected' };
