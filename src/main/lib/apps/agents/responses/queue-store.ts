import type { AppAgentDatabases } from '../database/database-manager.ts';
import type { AgentSessionKey } from './session-queue.ts';

/** Stores how the user has left the queues of sessions: their order, and which of them are paused. */
export class QueueStore {
  readonly #forApp: AppAgentDatabases['forApp'];

  constructor({ forApp }: AppAgentDatabases) {
    this.#forApp = forApp;
  }

  /** Stores the order in which responses wait. Later ones come after them. */
  saveOrder(appId: string, responseIds: readonly string[]): void {
    const database = this.#forApp(appId);
    const update = database.prepare(
      `UPDATE agent_responses SET response_json = json_set(response_json, '$.queuePosition', ?) WHERE id = ?`,
    );
    database
      .transaction(() => responseIds.forEach((id, position) => update.run(position, id)))
      .immediate();
  }

  /** Notes why the queue of a session is paused, or that it no longer is. */
  savePause({ appId, appSessionId }: AgentSessionKey, reason: string | undefined): void {
    const database = this.#forApp(appId);
    if (reason === undefined) {
      database.prepare('DELETE FROM agent_queue_pauses WHERE session_id = ?').run(appSessionId);
    } else {
      database
        .prepare('INSERT OR REPLACE INTO agent_queue_pauses (session_id, reason) VALUES (?, ?)')
        .run(appSessionId, reason);
    }
  }

  listPauses(appId: string): (AgentSessionKey & { readonly reason: string })[] {
    return this.#forApp(appId)
      .prepare<[], { appSessionId: string; reason: string }>(
        'SELECT session_id AS appSessionId, reason FROM agent_queue_pauses',
      )
      .all()
      .map((pause) => ({ appId, ...pause }));
  }
}
