import * as z from 'zod';
import { parseExactJson, toExactJson } from '#shared/cloud-schedules/exact-json.ts';
import { SCHEDULER_PATH } from '#shared/cloud-schedules/records.ts';
import { readWireTrigger, toNanoseconds, toSchedule } from '#shared/cloud-schedules/trigger.ts';
import { findScheduleProblem } from '#shared/scheduled-tasks/occurrences.ts';
import { type Call, HttpError, type Reply, type Route } from '../core/call.ts';
import type { Access, Accounts } from '../sign-in/accounts.ts';
import { TaskError } from '../task-runner/task-error.ts';
import type { CloudScheduler } from './cloud-scheduler.ts';
import { definitionSchema, type Execution, type StoredSchedule } from './schedule-store.ts';

const ownerSchema = z.object({ user_id: z.string() });
const createSchema = definitionSchema.extend({
  owner: ownerSchema,
  schedule_by: z.literal('cloud'),
  status: z.enum(['active', 'paused']).default('active'),
  delete_after_run: z.literal(false).default(false),
});
const updateSchema = definitionSchema.partial().extend(ownerSchema.shape);

const pageSchema = z.object({
  page: z.coerce.number().int().min(1).default(1),
  size: z.coerce.number().int().min(1).max(100).default(50),
  sort: z.enum(['created_at', 'name']).default('created_at'),
  keyword: z.string().default(''),
});
const rangeSchema = z.object({
  offset: z.coerce.number().int().min(0).default(0),
  limit: z.coerce.number().int().min(1).max(100).default(50),
});
const executionsSchema = z.object({
  from: z.iso.datetime().optional(),
  to: z.iso.datetime().optional(),
  limit: z.coerce.number().int().min(1).max(100).default(50),
  /** The time and the id of the last run of the previous page. */
  cursor: z
    .string()
    .regex(/^\d{1,15}\.[\da-f-]{36}$/)
    .optional(),
  statuses: z.string().optional(),
});

interface Run {
  schedule: StoredSchedule;
  run: Execution;
}

/** Serves the schedules of each identity in the format "scheduler-v1". */
export function createSchedulerRoutes(
  scheduler: CloudScheduler,
  accounts: Pick<Accounts, 'route'>,
): Route[] {
  const { store } = scheduler;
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
  const toTask = (schedule: StoredSchedule): object => {
    const { id, name, description, trigger, target, status } = schedule;
    const next = scheduler.nextRunOf(schedule);
    const latest = schedule.executions.at(-1);
    return {
      id,
      name,
      description,
      trigger,
      target,
      status,
      schedule_by: 'cloud',
      delete_after_run: false,
      created_at: new Date(schedule.createdAt),
      updated_at: new Date(schedule.updatedAt),
      next_fire: next === null ? null : new Date(next),
      latest_execution: latest ? toExecution({ schedule, run: latest }) : null,
    };
  };
  const toExecution = ({ schedule, run }: Run): object => {
    const session = scheduler.sessionOf(schedule, run);
    const isWaiting = run.status === 'running' && session?.status === 'action_required';
    return {
      id: run.id,
      task_id: schedule.id,
      task_name: schedule.name,
      scheduled_at: new Date(run.scheduledAt),
      scheduled_time_ns: toNanoseconds(run.scheduledAt),
      duration_ms: durationOf(run),
      status: isWaiting ? session.status : run.status,
      error_code: run.error,
      missed_count: run.missedCount,
      session_id: session?.record.id,
    };
  };
  const listExecutions = (schedules: StoredSchedule[], call: Call): object => {
    const { from, to, limit, cursor, statuses } = readQuery(call, executionsSchema);
    const wanted = statuses?.split(',');
    const [after = Infinity, afterId = ''] = cursor?.split('.') ?? [];
    const found = schedules
      .flatMap((schedule) => schedule.executions.map((run) => ({ schedule, run })))
      .filter(
        ({ run: { scheduledAt, status, id } }) =>
          scheduledAt >= (from ? Date.parse(from) : -Infinity) &&
          scheduledAt < (to ? Date.parse(to) : Infinity) &&
          (!wanted || wanted.includes(status)) &&
          (scheduledAt < Number(after) || (scheduledAt === Number(after) && id < afterId)),
      )
      .sort((a, b) => b.run.scheduledAt - a.run.scheduledAt || (a.run.id < b.run.id ? 1 : -1));
    const last = found[limit - 1]?.run;
    const hasMore = found.length > limit;
    return {
      items: found.slice(0, limit).map(toExecution),
      has_more: hasMore,
      ...(hasMore && last && { next_cursor: `${last.scheduledAt}.${last.id}` }),
    };
  };
  const manage = (
    action: string,
    act: (schedule: StoredSchedule) => StoredSchedule | undefined,
  ): Route =>
    route('POST', `/tasks/:id/${action}`, (access, call) => {
      assertOwner(access, readBody(call, ownerSchema).user_id);
      const schedule = act(find(access, call));
      return schedule ? toTask(schedule) : {};
    });
  return [
    route('GET', '/tasks', ({ identity }, call) => {
      const { page, size, sort, keyword } = readQuery(call, pageSchema);
      const all = store
        .list(identity.id)
        .filter(({ name }) => name.toLowerCase().includes(keyword.toLowerCase()));
      if (sort === 'name') all.sort((a, b) => a.name.localeCompare(b.name));
      const paging = { page, size, total: all.length, has_more: page * size < all.length };
      return { items: all.slice((page - 1) * size, page * size).map(toTask), paging };
    }),
    route('POST', '/tasks', (access, call) => {
      const body = readBody(call, createSchema);
      const { owner, schedule_by: _place, delete_after_run: _kept, status, ...definition } = body;
      assertOwner(access, owner.user_id);
      assertTrigger(definition.trigger);
      assertTarget(definition.target);
      return toTask(scheduler.create(access.identity.id, definition, status === 'paused'));
    }),
    route('GET', '/tasks/:id', (access, call) => toTask(find(access, call))),
    route('PATCH', '/tasks/:id', (access, call) => {
      const { user_id: userId, ...change } = readBody(call, updateSchema);
      assertOwner(access, userId);
      const schedule = find(access, call);
      const { trigger = schedule.trigger, target = schedule.target } = change;
      if (target.payload.prompt !== schedule.target.payload.prompt) assertTarget(target);
      // A schedule that is over can still be renamed.
      if (toExactJson(trigger) !== toExactJson(schedule.trigger)) assertTrigger(trigger);
      return toTask(scheduler.update(schedule, change));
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
      listExecutions(store.list(identity.id), call),
    ),
    route('GET', '/tasks/:id/executions', (access, call) =>
      listExecutions([find(access, call)], call),
    ),
    route('GET', '/tasks/:id/sessions', (access, call) => {
      const { offset, limit } = readQuery(call, rangeSchema);
      const schedule = find(access, call);
      const all = schedule.executions.toReversed().flatMap((run) => {
        const id = scheduler.sessionOf(schedule, run)?.record.id;
        const at = new Date(run.scheduledAt);
        return id === undefined
          ? []
          : { session_id: id, first_execution_at: at, latest_execution_at: at, execution_count: 1 };
      });
      const hasMore = offset + limit < all.length;
      const page = { offset, limit, total: all.length, has_more: hasMore };
      return { items: all.slice(offset, offset + limit), page };
    }),
  ];
}

function durationOf({ startedAt, endedAt }: Execution): number | undefined {
  // The clock may have been changed during the run.
  return startedAt !== undefined && endedAt !== undefined
    ? Math.max(0, endedAt - startedAt)
    : undefined;
}

function assertOwner({ identity }: Access, userId: string | null): void {
  if (userId !== identity.userId) throw refusal(403, { code: 'FORBIDDEN' });
}

function assertTrigger(trigger: StoredSchedule['trigger']): void {
  const known = readWireTrigger(trigger);
  const problem = known ? findScheduleProblem(toSchedule(known), Date.now()) : 'incomplete';
  if (problem) throw refusal(400, { code: 'INVALID_TRIGGER', problem });
}

function readBody<Body>({ body }: Call, schema: z.ZodType<Body>): Body {
  try {
    return schema.parse(parseExactJson(body.toString()));
  } catch {
    throw refusal(400, { code: 'INVALID_REQUEST' });
  }
}

function readQuery<Query>({ url }: Call, schema: z.ZodType<Query>): Query {
  const query = schema.safeParse(Object.fromEntries(url.searchParams));
  if (query.success) return query.data;
  throw refusal(400, { code: 'INVALID_REQUEST' });
}

function refusal(status: number, body: { code: string; reason?: string; problem?: string }) {
  return new HttpError(body.code, reply(body, status));
}

function reply(value: object, status = 200): Reply {
  const headers = { 'content-type': 'application/json', 'cache-control': 'no-store' };
  return { status, headers, body: toExactJson(value) };
}
