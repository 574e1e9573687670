import { getOomResourceSampleLimit } from '#main/lib/observability/resource-snapshot.ts';
import type { RunningTurn } from './running-turn.ts';

/** Counts running and queued work, for diagnosing a slow application or high memory use. */
export interface SessionDiagnostics {
  runningTurnCount: number;
  detachedCount: number;
  attachedCount: number;
  /** Is 0 when no turn is running. */
  oldestRunningAgeMs: number;
  queuedSubChatCount: number;
  queuedMessageCount: number;
  /** Maps the last characters of a conversation id to its queue length, for the first few conversations. */
  queuedBySubChat: Record<string, number>;
}

export function describeSessions(
  turns: readonly RunningTurn[],
  queues: readonly { subChatId: string; count: number }[],
): SessionDiagnostics {
  const startTimes = turns.map(({ startedAt }) => startedAt.getTime());
  const listed = queues.slice(0, getOomResourceSampleLimit());
  const detachedCount = turns.filter(({ detached }) => detached).length;
  return {
    runningTurnCount: turns.length,
    detachedCount,
    attachedCount: turns.length - detachedCount,
    oldestRunningAgeMs: turns.length > 0 ? Date.now() - Math.min(...startTimes) : 0,
    queuedSubChatCount: queues.length,
    queuedMessageCount: queues.reduce((sum, { count }) => sum + count, 0),
    queuedBySubChat: Object.fromEntries(
      listed.map(({ subChatId, count }) => [subChatId.slice(-8), count]),
    ),
  };
}
