import * as z from 'zod';
import { cloudScopeSchema } from '#shared/cloud-tasks/cloud-scope.ts';
import {
  cloudFeedInputSchema,
  cloudSessionPresenceInputSchema,
  cloudSidebarActionSchema,
} from '#shared/cloud-tasks/directory.ts';
import { getCloudTasks } from '../service/start.ts';
import { windowProcedure } from '../service/window-binding.ts';

const onScope = windowProcedure.input(z.object({ scope: cloudScopeSchema }));

/** The list of the tasks that run in the background. */
export const directoryProcedures = {
  sidebarFeed: windowProcedure
    .input(cloudFeedInputSchema)
    .query(({ ctx, input }) => getCloudTasks().directory.feed(ctx.owner, input)),
  /** Never fails. The result says whether the action has taken effect. */
  sidebarAction: windowProcedure
    .input(cloudSidebarActionSchema)
    .mutation(({ ctx, input }) => getCloudTasks().sidebarAction(ctx.owner, input)),
  /** Returns those of the tasks that still exist. */
  sessionPresence: windowProcedure
    .input(cloudSessionPresenceInputSchema)
    .query(({ ctx, input }) => getCloudTasks().directory.sessionPresence(ctx.owner, input)),
  /** Yields the newest tasks, and again after each change. They are read only while a page is subscribed. */
  directoryHead: windowProcedure.subscription(({ ctx, signal }) =>
    getCloudTasks().directory.followHead(ctx.owner, signal),
  ),
  task: onScope.input(z.object({ taskId: z.string().min(1) })).query(async ({ ctx, input }) => {
    const { task } = await getCloudTasks().directory.get(ctx.owner, input);
    return task;
  }),
  /** Lists the models that a new task can use. The list is empty if there is none. */
  models: onScope.query(({ ctx, input, signal }) =>
    getCloudTasks().directory.models(ctx.owner, input, signal),
  ),
  markRead: onScope
    .input(z.object({ taskIds: z.array(z.string().min(1)).max(100) }))
    .mutation(({ ctx, input }) => getCloudTasks().directory.markRead(ctx.owner, input)),
};
