import * as z from 'zod';
import { trackingService } from '#main/lib/observability/tracking-service.ts';
import { identityProcedure } from '#main/rpc/trpc.ts';
import { waitAtMost } from '#shared/async/deadline.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { runLogQuerySchema, userTaskDefinitionSchema } from '#shared/scheduled-tasks/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { listRunLogLocalProjects, listRunLogs } from './run-logs.ts';
import { getScheduledTasks } from './scheduled-tasks.ts';

const taskSchema = z.object({ id: z.string() });
const service = () => getScheduledTasks().cronService;
const longestStartMs = 30_000;

/** The window can be used a moment before the scheduler has started. */
const changeProcedure = identityProcedure.use(async ({ next }) => {
  await waitAtMost(longestStartMs, getScheduledTasks().cronScheduler.started);
  return next();
});

export const cronProcedures = {
  list: identityProcedure.query(() => service().listTasks()),
  /** Signals that the tasks or their runs have changed. */
  onChanged: identityProcedure.subscription(({ signal }) =>
    eventStream(getScheduledTasks().cronScheduler.onChanged, signal),
  ),
  create: changeProcedure
    .input(userTaskDefinitionSchema)
    .mutation(({ input }) => service().createTask(input)),
  update: changeProcedure
    .input(taskSchema.extend({ definition: userTaskDefinitionSchema, expectedRevision: z.int() }))
    .mutation(({ input }) =>
      service().updateTask(input.id, input.definition, input.expectedRevision),
    ),
  toggleEnabled: changeProcedure
    .input(taskSchema.extend({ enabled: z.boolean() }))
    .mutation(({ input: { id, enabled } }) => {
      const task = service().toggleEnabled(id, enabled);
      const fields = { task_id: id, to_state: enabled ? 'enabled' : 'disabled' };
      trackingService.track({ event_type: CRON_EVENTS.SCHEDULES_TASK_TOGGLE_CLK, ...fields });
      return task;
    }),
  delete: changeProcedure.input(taskSchema).mutation(({ input }) => service().deleteTask(input.id)),
  runNow: changeProcedure.input(taskSchema).mutation(({ input: { id } }) => {
    const result = service().runNow(id);
    if (result.success) {
      trackingService.track({ event_type: CRON_EVENTS.SCHEDULES_TASK_RUN_NOW_CLK, task_id: id });
    }
    return result;
  }),
  listRunLogs: identityProcedure.input(runLogQuerySchema).query(({ input }) => listRunLogs(input)),
  listRunLogLocalProjects: identityProcedure.query(() => listRunLogLocalProjects()),
  archiveExecutions: changeProcedure
    .input(
      z.object({ taskId: z.string(), runningPolicy: z.enum(['reject', 'stop', 'finished-only']) }),
    )
    .mutation(({ input }) => service().archiveExecutions(input)),
};
