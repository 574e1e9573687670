import { setImmediate } from 'node:timers/promises';
import { prepared } from '#main/lib/data/db/database.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import type {
  HistoryScanState,
  SessionEventStream,
} from '#main/lib/desktop/unread/history-scan.ts';
import type { DesktopUnreadRepository } from '#main/lib/desktop/unread/unread-repository.ts';

/** Provides the recorded events of the sessions that other devices follow. */
export interface SessionEventHistory {
  findStream: (chatId: string) => SessionEventStream | undefined;
  scan: (chatId: string, stream: SessionEventStream) => HistoryScanState;
}

/**
 * Marks the tasks as unread that have recorded new events but no finished turn yet. Returns whether there were any.
 */
export async function migrateHistoricalUnread(
  signal: AbortSignal,
  repository: Pick<DesktopUnreadRepository, 'addFinishedTurn' | 'readProjection'>,
  history: SessionEventHistory | undefined,
): Promise<boolean> {
  if (!history) return false;
  const { identityKey } = requireChatIdentityScope();
  const chats = prepared<{ id: string }>(
    `SELECT id FROM chats WHERE identity_key = $identityKey
     AND archived_at IS NULL AND deleted_at IS NULL`,
  ).all({ identityKey });
  let hasMigrated = false;
  for (const { id } of chats) {
    // A long history must not block the windows.
    await setImmediate();
    signal.throwIfAborted();
    const stream = history.findStream(id);
    if (!stream || repository.readProjection(id)) continue;
    const { firstNewSeq, hasNewNonPull } = history.scan(id, stream);
    if (firstNewSeq === null || !hasNewNonPull) continue;
    repository.addFinishedTurn(id, `${stream.eventStreamId}:${firstNewSeq}`);
    hasMigrated = true;
  }
  return hasMigrated;
}
