import type * as z from 'zod';
import type {
  CloudExecution,
  CloudScheduledTask,
  schedulerExecutionInputSchema,
  SchedulerExecutionPage,
  schedulerExecutionsInputSchema,
  schedulerGetInputSchema,
  schedulerListInputSchema,
  SchedulerPage,
  schedulerPeekInputSchema,
  SchedulerSessionPage,
  schedulerSessionsInputSchema,
} from '#shared/cloud-schedules/records.ts';
import type { CloudScope } from '#shared/cloud-tasks/cloud-scope.ts';
import type { ScheduleBaselines } from './schedule-baselines.ts';
import type { SchedulerAccess } from './scheduler-access.ts';
import { SchedulerError } from './scheduler-error.ts';
import {
  mapSchedulerExecutions,
  mapSchedulerList,
  mapSchedulerSessions,
  mapSchedulerTask,
  schedulerConfigurationFingerprint,
} from './scheduler-wire.ts';

const maxLookupPages = 5;

interface DirectoryDeps {
  access: SchedulerAccess;
  baselines: ScheduleBaselines;
  /** Lets the window open the tasks that schedules have started. */
  admitSessions: (window: string, scope: CloudScope, taskIds: string[]) => void;
}

/** Reads schedules, their runs and the tasks that these have started. */
export class ScheduleDirectory {
  readonly #deps: DirectoryDeps;

  constructor(deps: DirectoryDeps) {
    this.#deps = deps;
  }

  async list(
    window: string,
    { scope, page, size, sort, keyword, background }: z.infer<typeof schedulerListInputSchema>,
  ): Promise<SchedulerPage<CloudScheduledTask>> {
    const query = { page, size, sort, keyword };
    const result = await this.#deps.access.read(
      window,
      scope,
      { path: '/tasks', query, background },
      (body) => mapSchedulerList(body, page, size),
    );
    this.#admit(
      window,
      scope,
      result.items.map(({ latestExecution }) => latestExecution?.sessionId),
    );
    return result;
  }

  async get(
    window: string,
    { scope, taskId, retainBaseline }: z.infer<typeof schedulerGetInputSchema>,
  ): Promise<{ task: CloudScheduledTask; baselineId: string }> {
    const { raw, task } = await this.readTask(window, scope, taskId);
    this.#deps.baselines.prune(scope);
    const baseline = { owner: window, scope, taskId, raw };
    const baselineId = this.#deps.baselines.add(baseline, retainBaseline === true);
    return { task, baselineId };
  }

  /** Tells whether the task has changed since `get` returned the baseline. */
  async peek(
    window: string,
    { scope, baselineId, taskId }: z.infer<typeof schedulerPeekInputSchema>,
  ): Promise<{ missing: boolean; changed: boolean; task?: CloudScheduledTask }> {
    this.#deps.access.guard(window, scope);
    const baseline = this.#deps.baselines.require(window, scope, taskId, baselineId);
    try {
      const { raw, task } = await this.readTask(window, scope, taskId);
      return { missing: false, changed: !isSameConfiguration(baseline.raw, raw), task };
    } catch (error) {
      if (error instanceof SchedulerError && error.code === 'NOT_FOUND' && error.status === 404)
        return { missing: true, changed: true };
      throw error;
    }
  }

  async executions(
    window: string,
    input: z.infer<typeof schedulerExecutionsInputSchema>,
  ): Promise<SchedulerExecutionPage> {
    const { scope, taskId, from, to, limit, cursor, background } = input;
    const path = taskId === undefined ? '/executions' : `${pathOf(taskId)}/executions`;
    const query = { from, to, limit, cursor, statuses: input.statuses?.join(',') };
    const page = await this.#deps.access.read(window, scope, { path, query, background }, (body) =>
      mapSchedulerExecutions(body, limit),
    );
    this.#admit(
      window,
      scope,
      page.items.map(({ sessionId }) => sessionId),
    );
    return page;
  }

  /** Looks for one run among those that were due at its time. */
  async execution(
    window: string,
    { scope, taskId, executionId, scheduledAt }: z.infer<typeof schedulerExecutionInputSchema>,
  ): Promise<{ kind: 'found'; execution: CloudExecution } | { kind: 'unresolved' }> {
    const instant = Date.parse(scheduledAt);
    const from = new Date(instant - 1).toISOString();
    const to = new Date(instant + 2).toISOString();
    const followed = new Set<string>();
    let cursor: string | undefined;
    for (let page = 0; page < maxLookupPages; page++) {
      const found = await this.executions(window, { scope, from, to, limit: 100, cursor });
      const execution = found.items.find((run) => run.id === executionId && run.taskId === taskId);
      if (execution) return { kind: 'found', execution };
      if (!found.hasMore) break;
      cursor = found.nextCursor;
      if (cursor === undefined || followed.has(cursor))
        throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      followed.add(cursor);
    }
    return { kind: 'unresolved' };
  }

  async sessions(
    window: string,
    { scope, taskId, offset, limit }: z.infer<typeof schedulerSessionsInputSchema>,
  ): Promise<SchedulerSessionPage> {
    const path = `${pathOf(taskId)}/sessions`;
    const page = await this.#deps.access.read(
      window,
      scope,
      { path, query: { offset, limit } },
      (body) => mapSchedulerSessions(body, offset, limit),
    );
    this.#admit(
      window,
      scope,
      page.items.map(({ sessionId }) => sessionId),
    );
    return page;
  }

  async readTask(
    window: string,
    scope: CloudScope,
    taskId: string,
    signal?: AbortSignal,
  ): Promise<{ raw: Record<string, unknown>; task: CloudScheduledTask }> {
    const read = { path: pathOf(taskId), signal };
    const result = await this.#deps.access.read(window, scope, read, (body) => {
      const task = mapSchedulerTask(body);
      if (task.id !== taskId) throw new SchedulerError('PROTOCOL_UNSUPPORTED');
      return { raw: body as Record<string, unknown>, task };
    });
    this.#admit(window, scope, [result.task.latestExecution?.sessionId]);
    return result;
  }

  #admit(window: string, scope: CloudScope, ids: (string | undefined)[]): void {
    const known = ids.filter((id) => id !== undefined);
    if (known.length > 0) this.#deps.admitSessions(window, scope, known);
  }
}

export function pathOf(taskId: string): string {
  return `/tasks/${encodeURIComponent(taskId)}`;
}

export function isSameConfiguration(a: unknown, b: unknown): boolean {
  return schedulerConfigurationFingerprint(a) === schedulerConfigurationFingerprint(b);
}
