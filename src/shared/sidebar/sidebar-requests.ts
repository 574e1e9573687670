import * as z from 'zod';

const id = z.string().min(1);

/** Where it was dropped; it counts where the order is manual. Pinned ones are anchors by their entry ids. */
const position = z
  .discriminatedUnion('edge', [
    z.object({ edge: z.enum(['start', 'end']) }),
    z.object({ edge: z.enum(['before', 'after']), anchorId: id }),
  ])
  .optional();

/** The `revision` of the layout that the user saw. */
const expectedRevision = z.int().min(0);

/** Pins a task, puts it into a project or out of all, or gives it another place. */
export const taskMoveSchema = z.object({
  taskId: id,
  container: z.discriminatedUnion('type', [
    z.object({ type: z.literal('pinned') }),
    z.object({ type: z.literal('project'), projectId: id }),
    z.object({ type: z.literal('recent') }),
  ]),
  position,
  expectedRevision,
});

/** Pins a project, unpins it, or gives it another place. */
export const projectMoveSchema = z.object({
  projectId: id,
  section: z.enum(['pinned', 'projects']),
  position,
  expectedRevision,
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

export const taskSearchSchema = z.object({
  query: z.string().max(500),
  limit: z.int().min(1).max(100).default(20),
});

export type TaskMove = z.infer<typeof taskMoveSchema>;
export type ProjectMove = z.infer<typeof projectMoveSchema>;
export type SidebarSortChange = z.infer<typeof sidebarSortSchema>;
