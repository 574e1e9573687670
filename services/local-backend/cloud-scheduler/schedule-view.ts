import * as z from 'zod';
import { toNanoseconds } from '#shared/cloud-schedules/trigger.ts';
import type { Call } from '../core/call.ts';
import type { CloudScheduler } from './cloud-scheduler.ts';
import type { Execution, StoredSchedule } from './schedule-store.ts';
import { readQuery } from './scheduler-wire.ts';

const pageSchema = z.object({
  page: z.coerce.number().int().min(1).default(1),
  size: z.coerce.number().int().min(1).max(100).default(50),
  sort: z.enum(['created_at', 'name']).default('created_at'),
  keyword: z.string().default(''),
});
export const rangeSchema = z.object({
  offset: z.coerce.number().int().min(0).default(0),
  limit: z.coerce.number().int().min(1).max(100).default(50),
});
export const executionsSchema = z.object({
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

/** Shows schedules and their runs in the format "scheduler-v1". */
export class ScheduleView {
  readonly #scheduler: CloudScheduler;

  constructor(scheduler: CloudScheduler) {
    this.#scheduler = scheduler;
  }

  toTask(schedule: StoredSchedule): object {
    const { id, name, description, trigger, target, status } = schedule;
    const next = this.#scheduler.nextRunOf(schedule);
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
      latest_execution: latest ? this.#toExecution({ schedule, run: latest }) : null,
    };
  }

  /** Returns a page of the schedules that match the search. */
  listTasks(schedules: StoredSchedule[], call: Call): object {
    const { page, size, sort, keyword } = readQuery(call, pageSchema);
    const all = schedules.filter(({ name }) => name.toLowerCase().includes(keyword.toLowerCase()));
    if (sort === 'name') all.sort((a, b) => a.name.localeCompare(b.name));
    const paging = { page, size, total: all.length, has_more: page * size < all.length };
    return {
      items: all.slice((page - 1) * size, page * size).map((schedule) => this.toTask(schedule)),
      paging,
    };
  }

  #toExecution({ schedule, run }: Run): object {
    const session = this.#scheduler.sessionOf(schedule, run);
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
  }

  /** Returns a page of the runs of these schedules, newest first. */
  listExecutions(schedules: StoredSchedule[], call: Call): object {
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
      items: found.slice(0, limit).map((found) => this.#toExecution(found)),
      has_more: hasMore,
      ...(hasMore && last && { next_cursor: `${last.scheduledAt}.${last.id}` }),
    };
  }

  /** Returns a page of the tasks that a schedule has started, newest first. */
  listSessions(schedule: StoredSchedule, call: Call): object {
    const { offset, limit } = readQuery(call, rangeSchema);
    const all = schedule.executions.toReversed().flatMap((run) => {
      const id = this.#scheduler.sessionOf(schedule, run)?.record.id;
      const at = new Date(run.scheduledAt);
      return id === undefined
        ? []
        : { session_id: id, first_execution_at: at, latest_execution_at: at, execution_count: 1 };
    });
    const hasMore = offset + limit < all.length;
    const page = { offset, limit, total: all.length, has_more: hasMore };
    return { items: all.slice(offset, offset + limit), page };
  }
}

export function durationOf({ startedAt, endedAt }: Execution): number | undefined {
  // The clock may have been changed during the run.
  return startedAt !== undefined && endedAt !== undefined
    ? Math.max(0, endedAt - startedAt)
    : undefined;
}
