import { trackingService } from '#main/lib/observability/tracking-service.ts';
import {
  type SchedulerAction,
  schedulerCreateInputSchema,
  schedulerExecutionInputSchema,
  schedulerExecutionsInputSchema,
  schedulerGetInputSchema,
  schedulerListInputSchema,
  schedulerManageInputSchema,
  schedulerOperationInputSchema,
  schedulerOperationListInputSchema,
  schedulerPeekInputSchema,
  schedulerPrepareInputSchema,
  schedulerSessionsInputSchema,
} from '#shared/cloud-schedules/records.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { windowProcedure } from '../service/window-binding.ts';
import { getCloudSchedules } from './start.ts';

const trackedActions: Readonly<Partial<Record<SchedulerAction, string>>> = {
  'run-once': CRON_EVENTS.RUN_NOW,
  resume: CRON_EVENTS.TOGGLE_ENABLED,
  pause: CRON_EVENTS.TOGGLE_ENABLED,
};

const schedulerProcedure = windowProcedure.use(({ ctx, next }) =>
  // The window's name comes from its caller.
  next({ ctx: { service: getCloudSchedules(ctx.owner, ctx.caller!) } }),
);

/** The schedules that also run while the application is closed. */
export const cloudScheduleProcedures = {
  cloudSchedules: schedulerProcedure
    .input(schedulerListInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.list(owner, input)),
  /** Reads a schedule for an editor. The baseline tells later whether it has changed meanwhile. */
  cloudSchedule: schedulerProcedure
    .input(schedulerGetInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.get(owner, input)),
  peekCloudSchedule: schedulerProcedure
    .input(schedulerPeekInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.peek(owner, input)),
  cloudExecutions: schedulerProcedure
    .input(schedulerExecutionsInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.executions(owner, input)),
  cloudExecution: schedulerProcedure
    .input(schedulerExecutionInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.execution(owner, input)),
  /** Lists the background tasks that a schedule has started. */
  cloudTaskSessions: schedulerProcedure
    .input(schedulerSessionsInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.directory.sessions(owner, input)),

  prepareCloudOperation: schedulerProcedure
    .input(schedulerPrepareInputSchema)
    .mutation(({ ctx: { service, owner }, input }) => service.prepare(owner, input)),
  cloudOperation: schedulerProcedure
    .input(schedulerOperationInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.operation(owner, input)),
  cloudOperations: schedulerProcedure
    .input(schedulerOperationListInputSchema)
    .query(({ ctx: { service, owner }, input }) => service.operationList(owner, input)),
  dismissCloudOperation: schedulerProcedure
    .input(schedulerOperationInputSchema)
    .mutation(({ ctx: { service, owner }, input }) => service.dismiss(owner, input)),
  createCloudSchedule: schedulerProcedure
    .input(schedulerCreateInputSchema)
    .mutation(({ ctx: { service, owner }, input, signal }) => service.create(owner, input, signal)),
  manageCloudSchedule: schedulerProcedure
    .input(schedulerManageInputSchema)
    .mutation(async ({ ctx: { service, owner }, input, signal }) => {
      const { action, taskId, origin } = input;
      const result = await service.manage(owner, input, signal);
      const eventType = trackedActions[action];
      if (eventType && origin) {
        const fields = { location: 'cloud', task_id: taskId, action, delivery: result.delivery };
        trackingService.track({ event_type: eventType, ...fields, ...origin });
      }
      return result;
    }),
};
