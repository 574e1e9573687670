import * as z from 'zod';
import { toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { SCHEDULER_PATH } from '#shared/cloud-schedules/records.ts';
import { readWireTrigger, toSchedule } from '#shared/cloud-schedules/trigger.ts';
import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import type { Call, Route } from '../core/call.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { TaskError } from '../task-runner/task-error.ts';
import type { CloudScheduler } from './cloud-scheduler.ts';
import { definitionSchema, type StoredSchedule } from './schedule-store.ts';
import { ScheduleView } from './schedule-view.ts';
import { readBody, refusal, reply } from './scheduler-wire.ts';

const ownerSchema = z.object({ user_id: z.string() });
const createSchema = definitionSchema.extend({
  owner: ownerSchema,
  schedule_by: z.literal('cloud'),
  status: z.enum(['active', 'paused']).default('active'),
  delete_after_run: z.literal(false).default(false),
});
const updateSchema = definitionSchema.partial().extend(ownerSchema.shape);

/** Serves the schedules of each identity in the format "scheduler-v1". */
export function createSchedulerRoutes(
  scheduler: CloudScheduler,
  accounts: Pick<Accounts, 'route'>,
): Route[] {
  const { store } = scheduler;
  const view = new ScheduleView(scheduler);
  const route = (
    method: Route['method'],
    path: string,
    handle: (access: Access, call: Call) => object,
  ): Route =>
    accounts.route(method, SCHEDULER_PATH + path, (access, call) => reply(handle(access, call)));
  const find = ({ identity }: Access, { params }: Call): StoredSchedule => {
    const schedule = store.get(params.id ?? '');
    if (schedule?.identityId === identity.id) return schedule;
    throw refusal(404, { code: 'NOT_FOUND', reason: 'task_deleted' });
  };
  const assertTarget = ({ payload }: StoredSchedule['target']): void => {
    try {
      scheduler.assertResources(payload.prompt);
    } catch (error) {
      if (!(error instanceof TaskError)) throw error;
      throw refusal(422, { code: error.code, reason: error.message });
    }
  };
  const manage = (
    action: string,
    act: (schedule: StoredSchedule) => StoredSchedule | undefined,
  ): Route =>
    route('POST', `/tasks/:id/${action}`, (access, call) => {
      assertOwner(access, readBody(call, ownerSchema).user_id);
      const schedule = act(find(access, call));
      return schedule ? view.toTask(schedule) : {};
    });
  return [
    route('GET', '/tasks', ({ identity }, call) => view.listTasks(store.list(identity.id), call)),
    route('POST', '/tasks', (access, call) => {
      const body = readBody(call, createSchema);
      const { owner, schedule_by: _place, delete_after_run: _kept, status, ...definition } = body;
      assertOwner(access, owner.user_id);
      assertTrigger(definition.trigger);
      assertTarget(definition.target);
      return view.toTask(scheduler.create(access.identity.id, definition, status === 'paused'));
    }),
    route('GET', '/tasks/:id', (access, call) => view.toTask(find(access, call))),
    route('PATCH', '/tasks/:id', (access, call) => {
      const { user_id: userId, ...change } = readBody(call, updateSchema);
      assertOwner(access, userId);
      const schedule = find(access, call);
      const { trigger = schedule.trigger, target = schedule.target } = change;
      if (target.payload.prompt !== schedule.target.payload.prompt) assertTarget(target);
      // A schedule that is over can still be renamed.
      if (toExactJson(trigger) !== toExactJson(schedule.trigger)) assertTrigger(trigger);
      return view.toTask(scheduler.update(schedule, change));
    }),
    route('DELETE', '/tasks/:id', (access, call) => {
      assertOwner(access, call.url.searchParams.get('user_id'));
      scheduler.delete(find(access, call));
      return {};
    }),
    manage('run-once', (schedule) => {
      if (schedule.status !== 'active') throw refusal(409, { code: 'CONFLICT' });
      if (!scheduler.runNow(schedule)) throw refusal(409, { code: 'TASK_BUSY' });
      return store.get(schedule.id);
    }),
    manage('pause', (schedule) => scheduler.update(schedule, { status: 'paused' })),
    manage('resume', (schedule) => scheduler.update(schedule, { status: 'active' })),
    route('GET', '/executions', ({ identity }, call) =>
      view.listExecutions(store.list(identity.id), call),
    ),
    route('GET', '/tasks/:id/executions', (access, call) =>
      view.listExecutions([find(access, call)], call),
    ),
    route('GET', '/tasks/:id/sessions', (access, call) => {
      return view.listSessions(find(access, call), call);
    }),
  ];
}

function assertOwner({ identity }: Access, userId: string | null): void {
  if (userId !== identity.userId) throw refusal(403, { code: 'FORBIDDEN' });
}

function assertTrigger(trigger: StoredSchedule['trigger']): void {
  const known = readWireTrigger(trigger);
  const problem = known ? findScheduleProblem(toSchedule(known), Date.now()) : 'incomplete';
  if (problem) throw refusal(400, { code: 'INVALID_TRIGGER', problem });
}
