import * as z from 'zod';

const id = z.string().min(1);

/** The drop position, which applies under manual sorting. In the Pinned section the anchor is an entry id. */
const position = z
  .discriminatedUnion('edge', [
    z.object({ edge: z.enum(['start', 'end']) }),
    z.object({ edge: z.enum(['before', 'after']), anchorId: id }),
  ])
  .optional();

/** The `revision` of the layout that the user saw. */
const expectedRevision = z.int().min(0);

/** A request to pin a task, change its project or reorder it. */
export const taskMoveSchema = z.object({
  /** The id of a task or of a group. */
  taskId: id,
  /** For the runs of a scheduled task: the runs that the page shows. A reorder is refused if they have changed. */
  chatIds: z.array(id).optional(),
  container: z.discriminatedUnion('type', [
    z.object({ type: z.literal('pinned') }),
    z.object({ type: z.literal('project'), projectId: id }),
    z.object({ type: z.literal('recent') }),
  ]),
  position,
  expectedRevision,
});

/** A request to pin, unpin or reorder a project. */
export const projectMoveSchema = z.object({
  projectId: id,
  section: z.enum(['pinned', 'projects']),
  position,
  expectedRevision,
});

export const projectPinSchema = z.object({ projectId: id, pinned: z.boolean() });

export const projectPinAtRevisionSchema = z.object({ id, pinned: z.boolean(), expectedRevision });

export const taskProjectMoveSchema = z.object({
  chatId: id,
  targetProjectId: id.nullable(),
  expectedProjectId: id.nullable().optional(),
});

const taskSortSchema = z.enum(['manual', 'recency', 'created', 'name']);

export const sidebarSortSchema = z.object({
  preferences: z.object({
    pinned: z.enum(['recency', 'manual']),
    projects: taskSortSchema,
    recent: taskSortSchema,
  }),
  expectedRevision,
});

export const recentTasksSchema = z.object({ limit: z.int().min(1).max(1000) });

/** A search that finds this many tasks may have left out others. */
export const defaultSearchLimit = 20;

export const taskSearchSchema = z.object({
  query: z.string().max(500),
  limit: z.int().min(1).max(100).default(defaultSearchLimit),
  includeCronTasks: z.boolean().optional(),
});

export type TaskMove = z.infer<typeof taskMoveSchema>;
export type ProjectMove = z.infer<typeof projectMoveSchema>;
export type SidebarSortChange = z.infer<typeof sidebarSortSchema>;
