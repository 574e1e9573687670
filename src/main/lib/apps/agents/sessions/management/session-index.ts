import type Database from 'better-sqlite3';
import { invalidRequest } from '../../capability-requests.ts';

/** The sessions of an application that can be listed, in the order of their creation. */
export class AppSessionIndex {
  readonly #database: Database.Database;

  constructor(database: Database.Database) {
    this.#database = database;
  }

  /** Returns the ids after the given one, the newest first. */
  list({
    limit,
    agentId = null,
    startingAfter,
  }: {
    readonly limit: number;
    readonly agentId?: string | null;
    readonly startingAfter?: string;
  }): { readonly ids: readonly string[]; readonly hasMore: boolean } {
    if (!Number.isSafeInteger(limit) || limit < 1 || limit > 100) {
      throw invalidRequest('Invalid Session page limit', 'limit');
    }
    const after =
      startingAfter === undefined
        ? undefined
        : this.#query('id = $id', { agentId, id: startingAfter, count: 1 })[0];
    if (startingAfter !== undefined && !after) {
      throw invalidRequest('Session cursor is outside this application or filter', 'startingAfter');
    }
    const rows = this.#query('($id IS NULL OR (created_at, id) < ($createdAt, $id))', {
      agentId,
      id: after?.id ?? null,
      createdAt: after?.created_at ?? null,
      count: limit + 1,
    });
    return { ids: rows.slice(0, limit).map(({ id }) => id), hasMore: rows.length > limit };
  }

  #query(condition: string, values: object): { id: string; created_at: string }[] {
    return this.#database
      .prepare<object, { id: string; created_at: string }>(
        `SELECT id, created_at FROM agent_sessions
         WHERE ${condition} AND ($agentId IS NULL OR agent_id = $agentId)
           AND (kind = 'agentDock' OR (kind = 'desk' AND id IN (
             SELECT session_id FROM agent_session_native_bindings WHERE creation_status = 'accepted')))
         ORDER BY created_at DESC, id DESC LIMIT $count`,
      )
      .all(values);
  }
}
