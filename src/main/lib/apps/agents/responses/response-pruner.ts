import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { AppAgentDatabaseManager } from '../database/database-manager.ts';
import { terminalStatusList } from './response-store.ts';

type Databases = Pick<AppAgentDatabaseManager, 'forApp' | 'opened'>;

interface Candidate {
  readonly appId: string;
  readonly id: string;
  readonly completedAt: number | null;
}

const hour = 60 * 60 * 1000;
const pruneIntervalMs = hour;
/** A deleted session may still be open in a view. */
const retentionMs = 24 * hour;
const maxPrunedAtOnce = 500;

/** Deletes the responses of sessions that no longer exist. */
export class ResponsePruner {
  readonly #databases: Databases;

  constructor(databases: Databases) {
    this.#databases = databases;
  }

  /** Deletes them from time to time, until the returned function is called. */
  start(log: CategoryLogger): Dispose {
    const timer = setInterval(() => {
      try {
        const completedBefore = Date.now() - retentionMs;
        this.pruneTerminalResponses({ completedBefore, limit: maxPrunedAtOnce });
      } catch (error) {
        log.warn('Failed to delete the responses of removed sessions', {
          error: errorMessage(error),
        });
      }
    }, pruneIntervalMs);
    timer.unref();
    return () => clearInterval(timer);
  }

  /** Deletes the oldest responses that ended before the given time, and returns their ids. */
  pruneTerminalResponses({
    completedBefore,
    limit,
  }: {
    completedBefore: number;
    limit: number;
  }): string[] {
    if (!Number.isSafeInteger(completedBefore) || !Number.isSafeInteger(limit) || limit < 1) {
      throw new RangeError('Invalid Agent Response retention request');
    }
    const databases = this.#databases.opened();
    const expired = Array.from(databases)
      .flatMap(([appId, database]) =>
        database
          .prepare<[number, number], Omit<Candidate, 'appId'>>(
            `SELECT id, completed_at AS completedAt FROM agent_responses
             WHERE scope_kind = 'app_session' AND status IN (${terminalStatusList}) AND completed_at < ?
               AND NOT EXISTS (SELECT 1 FROM agent_sessions WHERE agent_sessions.id = app_session_id)
             ORDER BY completed_at, id LIMIT ?`,
          )
          .all(completedBefore, limit)
          .map((row): Candidate => ({ appId, ...row })),
      )
      .toSorted((a, b) => (a.completedAt ?? 0) - (b.completedAt ?? 0) || (a.id < b.id ? -1 : 1))
      .slice(0, limit);
    for (const [appId, database] of databases) {
      const ids = expired.filter((one) => one.appId === appId).map(({ id }) => id);
      if (ids.length === 0) continue;
      const remove = database.prepare('DELETE FROM agent_responses WHERE id = ?');
      database.transaction(() => ids.forEach((id) => remove.run(id))).immediate();
    }
    return expired.map(({ id }) => id);
  }

  /** Tests whether a session still has a response that waits or runs. */
  hasNonterminalAppSessionResponses({
    appId,
    appSessionId,
  }: {
    appId: string;
    appSessionId: string;
  }): boolean {
    if (!appId || !appSessionId) throw new Error('Invalid Agent Response App Session identity');
    const row = this.#databases
      .forApp(appId)
      .prepare(
        `SELECT 1 FROM agent_responses
         WHERE scope_kind = 'app_session' AND app_id = ? AND app_session_id = ?
           AND status NOT IN (${terminalStatusList}) LIMIT 1`,
      )
      .get(appId, appSessionId);
    return row !== undefined;
  }
}
