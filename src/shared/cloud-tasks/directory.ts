import * as z from 'zod';
import { sessionStatusSchema } from '../cloud-sessions/protocol.ts';
import { cloudScopeSchema } from './cloud-scope.ts';
import type { CloudTaskItem } from './task-list.ts';

const taskIdSchema = z.string().min(1).max(256);

export const cloudTaskItemSchema: z.ZodType<CloudTaskItem> = z.object({
  ref: z.object({ id: taskIdSchema }),
  title: z.string(),
  status: sessionStatusSchema,
  isPinned: z.boolean(),
  unreadCount: z.int().nonnegative(),
  createdAt: z.string(),
  updatedAt: z.string().optional(),
  modeId: z.string().optional(),
  automationId: z.string().optional(),
  schedulerTaskId: z.string().optional(),
  projectId: z.string().optional(),
});

/** The sections of the sidebar that list tasks in the background. */
export const cloudFeedInputSchema = z.object({
  scope: cloudScopeSchema,
  section: z.enum(['pinned', 'recent']),
  offset: z.int().nonnegative(),
  limit: z.int().positive().max(100),
});
export type CloudFeedInput = z.infer<typeof cloudFeedInputSchema>;

export const cloudFeedPageSchema = cloudFeedInputSchema.extend({
  items: z.array(cloudTaskItemSchema),
  hasMore: z.boolean(),
});
export type CloudFeedPage = z.infer<typeof cloudFeedPageSchema>;

/** The newest tasks, and what is known to have happened to others. */
export const cloudDirectoryHeadSchema = z.object({
  scope: cloudScopeSchema,
  /** Rises when everything that was read before is void. */
  directoryGeneration: z.int().nonnegative(),
  /** Rises with each change, from 0 in each generation. */
  revision: z.int().nonnegative(),
  /** When the newest tasks were read, in milliseconds since the epoch, or 0. */
  fetchedAt: z.number().nonnegative(),
  items: z.array(cloudTaskItemSchema),
  /** Tasks that have changed and do not belong to the newest. */
  updated: z.array(cloudTaskItemSchema).max(100),
  removedIds: z.array(taskIdSchema).max(100),
  /** Only for the tasks of another computer: whether `items` has all of them. */
  complete: z.boolean().optional(),
});
export type CloudDirectoryHead = z.infer<typeof cloudDirectoryHeadSchema>;

const taskActionSchema = z.object({ scope: cloudScopeSchema, taskId: taskIdSchema });

export const cloudSidebarActionSchema = z.discriminatedUnion('kind', [
  taskActionSchema.extend({ kind: z.literal('pin'), isPinned: z.boolean() }),
  taskActionSchema.extend({
    kind: z.literal('rename'),
    title: z.string().trim().min(1).max(255),
  }),
  /** Applies from the next message on. */
  taskActionSchema.extend({ kind: z.literal('choose-model'), modeId: z.string().min(1).max(256) }),
  /** Without a project, the task leaves the one that it is in. */
  taskActionSchema.extend({ kind: z.literal('move'), projectId: taskIdSchema.nullable() }),
  taskActionSchema.extend({ kind: z.literal('delete-session') }),
  /** Deletes all runs of a schedule. */
  z.object({
    kind: z.literal('delete-group'),
    scope: cloudScopeSchema,
    schedulerTaskId: taskIdSchema,
  }),
]);
export type CloudSidebarAction = z.infer<typeof cloudSidebarActionSchema>;

export const cloudSidebarActionResultSchema = z.object({
  scope: cloudScopeSchema,
  /** `unknown`: no answer has arrived, so the action may have taken effect. */
  delivery: z.enum(['accepted', 'rejected', 'unknown']),
});
export type CloudSidebarActionResult = z.infer<typeof cloudSidebarActionResultSchema>;

export const cloudSessionPresenceInputSchema = z.object({
  scope: cloudScopeSchema,
  sessionIds: z.array(taskIdSchema).max(100),
});
export type CloudSessionPresence = z.infer<typeof cloudSessionPresenceInputSchema>;
