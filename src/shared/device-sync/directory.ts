import * as z from 'zod';
import type { CloudTaskItem } from '../cloud-tasks/task-list.ts';

/** One of the user's other computers. */
export interface OtherComputer {
  deviceId: string;
  name: string;
  isOnline: boolean;
}

/** What a window needs to know before it lists the tasks of other computers. */
export interface DirectoryContext {
  /** Names the directory in requests. Null while the computers do not share their tasks. */
  contextId: string | null;
  computers: readonly OtherComputer[];
}

export const directoryQuerySchema = z.strictObject({
  kind: z.enum(['sessions', 'projects']),
  offset: z.int().nonnegative(),
  limit: z.int().positive().max(1000),
  /** Only pinned entries, or only others. */
  pinned: z.boolean().optional(),
});
export type DirectoryQuery = z.infer<typeof directoryQuerySchema>;

/** A project on another computer. */
export interface ComputerProject {
  id: string;
  deviceId: string;
  name: string;
  isPinned: boolean;
  createdAt: string;
  activityAt: string;
}

/** A page of tasks or of projects, newest first. */
export interface DirectoryPage {
  tasks: CloudTaskItem[];
  projects: ComputerProject[];
  hasMore: boolean;
}

const idSchema = z.string().min(1).max(256);
const nameSchema = z.string().trim().min(1).max(255);
/** The computer that owns the entry carries the command out. A repeat has the same `operationId`. */
const remoteSchema = z.strictObject({ deviceId: idSchema, operationId: z.uuid() });
const onEntry = { id: idSchema, remote: remoteSchema };

export const directoryCommandSchema = z.discriminatedUnion('kind', [
  z.strictObject({ kind: z.literal('rename-session'), name: nameSchema, ...onEntry }),
  z.strictObject({ kind: z.literal('pin-session'), pinned: z.boolean(), ...onEntry }),
  z.strictObject({ kind: z.literal('archive-session'), ...onEntry }),
  /** Without a project, the task leaves the one that `expectedProjectId` names. */
  z.strictObject({
    kind: z.literal('move-session'),
    projectId: idSchema.nullable(),
    expectedProjectId: idSchema.optional(),
    ...onEntry,
  }),
  z.strictObject({ kind: z.literal('update-project'), name: nameSchema, ...onEntry }),
  z.strictObject({ kind: z.literal('delete-project'), ...onEntry }),
  z.strictObject({ kind: z.literal('archive-project-sessions'), ...onEntry }),
]);
export type DirectoryCommand = z.infer<typeof directoryCommandSchema>;
