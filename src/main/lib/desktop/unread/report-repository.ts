import { checkChatIdentityAccess } from '#main/lib/data/ownership.ts';
import { prepared } from '#main/lib/data/db/database.ts';

const reportKey = 'pending-report';

/** Remembers which sessions the sync service still has to hear of, across restarts. */
export class SessionUnreadReportRepository {
  /** Records that the task's read state must be reported. A later report replaces an earlier one. */
  add(chatId: string, sessionId: string): void {
    if (!checkChatIdentityAccess(chatId)) return;
    prepared(
      `INSERT INTO desktop_unread_state (chat_id, key, value, created_at, updated_at)
       VALUES ($chatId, '${reportKey}', json_object('sessionId', $sessionId), unixepoch(), unixepoch())
       ON CONFLICT (chat_id, key) DO UPDATE SET value = excluded.value, updated_at = unixepoch()`,
    ).run({ chatId, sessionId });
  }

  /** Forgets the report once the service has accepted it. */
  settle(sessionId: string): void {
    prepared(
      `DELETE FROM desktop_unread_state
       WHERE key = '${reportKey}' AND value ->> 'sessionId' = $sessionId`,
    ).run({ sessionId });
  }

  /** Returns those of the sessions that still have to be reported. */
  pendingSessionIds(sessionIds: readonly string[]): Set<string> {
    const rows = prepared<{ sessionId: string }>(
      `SELECT value ->> 'sessionId' AS sessionId FROM desktop_unread_state
       WHERE key = '${reportKey}'
         AND value ->> 'sessionId' IN (SELECT value FROM json_each($sessionIds))`,
    ).all({ sessionIds: JSON.stringify(sessionIds) });
    return new Set(rows.map(({ sessionId }) => sessionId));
  }
}

export const sessionUnreadReportRepository = new SessionUnreadReportRepository();
