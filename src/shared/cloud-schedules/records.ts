import * as z from 'zod';
import { cloudIdListSchema, cloudIdSchema } from '../cloud-tasks/cloud-records.ts';
import { cloudScopeSchema } from '../cloud-tasks/cloud-scope.ts';
import { type SchedulerTrigger, schedulerTriggerSchema } from './trigger.ts';

/** Where the scheduler answers, below the address of the cloud services. */
export const SCHEDULER_PATH = '/api/scheduler/v1';

/** Why a run did not take place or did not succeed. Other failures have the text of the failed turn. */
export const schedulerRunErrors = [
  /** The computer was off or asleep, or the user was signed out. */
  'offline',
  'previous_run',
  'cancelled',
  'interrupted',
  'MODEL_REQUIRED',
  'SANDBOX_UNAVAILABLE',
  'SIGNED_OUT',
  'STORAGE_FULL',
  'TASKS_UNAVAILABLE',
] as const;
export type SchedulerRunError = (typeof schedulerRunErrors)[number];

/** A run of a schedule, or one or more consecutive ones that were missed. */
export interface CloudExecution {
  id: string;
  taskId: string;
  taskName: string;
  scheduledAt: string;
  /** Decimal text. */
  scheduledTimeNs: string;
  /** Decimal text of a 64-bit integer. */
  durationMs?: string;
  /** "running", "action_required", "completed", "failed", "missed", or another state of the server. */
  status: string;
  /** A `SchedulerRunError` or the text of the failed turn. */
  errorCode?: string;
  missedCount?: number;
  /** The task that the run has started, unless it was deleted. */
  sessionId?: string;
}

/** A schedule that also runs while the application is closed. */
export interface CloudScheduledTask {
  id: string;
  name: string;
  prompt: string;
  /** Null if this version does not know its kind. */
  trigger: SchedulerTrigger | null;
  modeId?: string;
  /** Each run gets copies of these. */
  fileNames: string[];
  /** False if the task can only be shown. */
  supported: boolean;
  /** "active", "paused", or another state of the server. */
  status: string;
  nextFire: string | null;
  latestExecution: Pick<CloudExecution, 'id' | 'status' | 'scheduledAt' | 'sessionId'> | null;
}

export interface SchedulerPage<Item> {
  items: Item[];
  page: number;
  size: number;
  totalCount?: bigint;
  hasMore: boolean;
}

export interface SchedulerExecutionPage {
  items: CloudExecution[];
  hasMore: boolean;
  nextCursor?: string;
}

export interface SchedulerSessionPage {
  items: {
    sessionId: string;
    firstExecutionAt: string;
    latestExecutionAt: string;
    executionCount: bigint;
  }[];
  offset: number;
  limit: number;
  totalCount: bigint;
  hasMore: boolean;
}

const scoped = z.strictObject({ scope: cloudScopeSchema });
const background = z.boolean().optional();

export const schedulerListInputSchema = scoped.extend({
  page: z.int().min(1),
  size: z.int().min(1).max(100),
  sort: z.enum(['created_at', 'name']).optional(),
  keyword: z.string().max(200).optional(),
  background,
});
export const schedulerTaskInputSchema = scoped.extend({ taskId: cloudIdSchema });
export const schedulerGetInputSchema = schedulerTaskInputSchema.extend({
  retainBaseline: z.boolean().optional(),
});
export const schedulerPeekInputSchema = schedulerTaskInputSchema.extend({ baselineId: z.uuid() });
export const schedulerExecutionsInputSchema = scoped.extend({
  taskId: cloudIdSchema.optional(),
  from: z.iso.datetime().optional(),
  to: z.iso.datetime().optional(),
  limit: z.int().min(1).max(100),
  cursor: z.string().max(512).optional(),
  statuses: z.array(z.string().regex(/^\w+$/)).max(10).optional(),
  background,
});
export const schedulerExecutionInputSchema = schedulerTaskInputSchema.extend({
  executionId: cloudIdSchema,
  scheduledAt: z.iso.datetime(),
});
export const schedulerSessionsInputSchema = schedulerTaskInputSchema.extend({
  offset: z.int().min(0),
  limit: z.int().min(1).max(100),
});

/** What the user decides about a schedule. */
export const cloudScheduleDefinitionSchema = z.strictObject({
  name: z.string().trim().min(1).max(200),
  prompt: z.string().trim().min(1).max(100_000),
  trigger: schedulerTriggerSchema,
  modeId: cloudIdSchema.optional(),
});
export type CloudScheduleDefinition = z.infer<typeof cloudScheduleDefinitionSchema>;

export const schedulerActions = ['run-once', 'pause', 'resume', 'update', 'delete'] as const;
export type SchedulerAction = (typeof schedulerActions)[number];

export const schedulerPrepareInputSchema = z.discriminatedUnion('kind', [
  scoped.extend({ kind: z.literal('create') }),
  schedulerTaskInputSchema.extend({ kind: z.enum(schedulerActions) }),
]);
export const schedulerOperationInputSchema = scoped.extend({ operationId: z.uuid() });
export const schedulerOperationListInputSchema = scoped.extend({
  offset: z.int().min(0),
  limit: z.int().min(1).max(100),
});
export const schedulerCreateInputSchema = scoped.extend({
  operationId: z.uuid(),
  definition: cloudScheduleDefinitionSchema,
  enabled: z.boolean().optional(),
  /** The draft that the attachments were selected for. */
  draftId: cloudIdSchema.optional(),
  attachmentIds: cloudIdListSchema.optional(),
});
export const schedulerManageInputSchema = schedulerTaskInputSchema.extend({
  action: z.enum(schedulerActions),
  operationId: z.uuid(),
  /** Where the user has asked for it. */
  origin: z
    .discriminatedUnion('source', [
      z.strictObject({ source: z.literal('task_card') }),
      z.strictObject({ source: z.literal('run_log'), log_id: cloudIdSchema }),
    ])
    .optional(),
  /** Only for "update", with the state that the user has edited. */
  change: z
    .strictObject({ definition: cloudScheduleDefinitionSchema, baselineId: z.uuid() })
    .optional(),
});

/** "unknown" means that the scheduler may or may not have carried out the operation. */
export interface SchedulerDelivery {
  delivery: 'confirmed' | 'rejected' | 'unknown';
  /** Why the operation was rejected. */
  code?: string;
  taskId?: string;
}

export interface SchedulerOperationView {
  operationId: string;
  kind: 'create' | SchedulerAction;
  taskId?: string;
  state: 'prepared' | 'pending' | 'unknown' | 'confirmed' | 'rejected';
  result?: SchedulerDelivery;
}
