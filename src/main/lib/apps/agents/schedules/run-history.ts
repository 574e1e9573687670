import { and, count, desc, eq } from 'drizzle-orm';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { taskRunLogs } from '#main/lib/data/scheduled-tasks/schema.ts';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppScheduledRun } from '../../capabilities/session-capabilities.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';

/** Reads the runs of the tasks that an application has planned. */
export class RunHistory {
  readonly #databases: Pick<AppAgentDatabaseManager, 'forApp'>;

  constructor(databases: Pick<AppAgentDatabaseManager, 'forApp'>) {
    this.#databases = databases;
  }

  /** Returns the runs of a task, newest first, with the occurrences that were missed. */
  list(
    { taskId, limit, offset }: { taskId: string; limit: number; offset: number },
    appId: string,
  ): { data: AppScheduledRun[]; total: number } {
    const isOfTask = eq(taskRunLogs.taskId, taskId);
    const rows = getDatabase()
      .select()
      .from(taskRunLogs)
      .where(isOfTask)
      .orderBy(desc(taskRunLogs.runAt), desc(taskRunLogs.id))
      .limit(limit)
      .offset(offset)
      .all();
    const total = getDatabase().select({ total: count() }).from(taskRunLogs).where(isOfTask).get();
    return { data: rows.map((run) => this.#toRun(run, appId)), total: total?.total ?? 0 };
  }

  get({ taskId, runId }: { taskId: string; runId: string }, appId: string): AppScheduledRun {
    const isRun = and(eq(taskRunLogs.id, runId), eq(taskRunLogs.taskId, taskId));
    const run = getDatabase().select().from(taskRunLogs).where(isRun).get();
    if (run) return this.#toRun(run, appId);
    throw new AgentCapabilityError('RUN_NOT_FOUND', 'Application task run was not found');
  }

  /** The session and the response of a run are found by the requests that have created them. */
  #toRun(run: typeof taskRunLogs.$inferSelect, appId: string): AppScheduledRun {
    const { id, taskId, scheduledAt, runAt: startedAt, durationMs, status, error } = run;
    const database = this.#databases.forApp(appId);
    const requestId = createRunRequestId(id);
    const sessionId = database
      .prepare<[string], string>(
        'SELECT session_id FROM agent_session_creation_requests WHERE client_request_id = ?',
      )
      .pluck()
      .get(requestId);
    const responseId = database
      .prepare<[string], string>(
        'SELECT response_id FROM agent_session_admissions WHERE idempotency_key = ?',
      )
      .pluck()
      .get(`${sessionId}\0${requestId}`);
    return {
      id,
      taskId,
      scheduledAt,
      startedAt,
      durationMs,
      status,
      error,
      sessionId: sessionId ?? null,
      responseId: responseId ?? null,
    };
  }
}

/** Returns the id of the requests that create the session and the response of a run. */
export function createRunRequestId(runId: string): string {
  return `scheduled-run:${runId}`;
}
