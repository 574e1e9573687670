import * as z from 'zod/mini';

const id = z.string().check(z.minLength(1));

/** The drop position, which applies under manual sorting. In the Pinned section the anchor is an entry id. */
const place = z.discriminatedUnion('edge', [
  z.object({ edge: z.enum(['start', 'end']) }),
  z.object({ edge: z.enum(['before', 'after']), anchorId: id }),
]);
const position = z.optional(place);

/** The `revision` of the layout that the user saw. */
const expectedRevision = z.int().check(z.minimum(0));

/** A request to pin a task, change its project or reorder it. */
export const taskMoveSchema = z.object({
  /** The id of a task or of a group. */
  taskId: id,
  /** For the runs of a scheduled task: the runs that the page shows. A reorder is refused if they have changed. */
  chatIds: z.optional(z.array(id)),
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

/**
 * A request to reorder a list with entries that only pages know, such as the tasks in the background and those of other
 * computers.
 */
export const entryMoveSchema = z.object({
  list: z.discriminatedUnion('type', [
    z.object({ type: z.enum(['pinned', 'projects', 'recent']) }),
    z.object({ type: z.literal('project'), projectId: id }),
  ]),
  entryId: id,
  /** The entries of the list in the order in which the page shows them. */
  shownIds: z.array(id),
  position: place,
  expectedRevision,
});

export const projectPinSchema = z.object({ projectId: id, pinned: z.boolean() });

export const projectPinAtRevisionSchema = z.object({ id, pinned: z.boolean(), expectedRevision });

export const taskProjectMoveSchema = z.object({
  chatId: id,
  targetProjectId: z.nullable(id),
  expectedProjectId: z.optional(z.nullable(id)),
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

export const recentTasksSchema = z.object({ limit: z.int().check(z.minimum(1), z.maximum(1000)) });

/** A search that finds this many tasks may have left out others. */
export const defaultSearchLimit = 20;

export const taskSearchSchema = z.object({
  query: z.string().check(z.maxLength(500)),
  limit: z._default(z.int().check(z.minimum(1), z.maximum(100)), defaultSearchLimit),
  includeCronTasks: z.optional(z.boolean()),
});

export type TaskMove = z.infer<typeof taskMoveSchema>;
export type ProjectMove = z.infer<typeof projectMoveSchema>;
export type EntryMove = z.infer<typeof entryMoveSchema>;
export type SidebarSortChange = z.infer<typeof sidebarSortSchema>;
