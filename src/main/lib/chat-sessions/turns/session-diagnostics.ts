import type { RunningTurn } from './running-turn.ts';

/** How much is going on, for those who look into a slow or full application. */
export interface SessionDiagnostics {
  runningTurnCount: number;
  /** 0 when nothing runs. */
  oldestRunningAgeMs: number;
  queuedSubChatCount: number;
  queuedMessageCount: number;
  /** By the end of the conversation's id; only the first ones. */
  queuedBySubChat: Record<string, number>;
}

const maxListed = 20;

export function describeSessions(
  turns: readonly RunningTurn[],
  queues: readonly { subChatId: string; count: number }[],
): SessionDiagnostics {
  const startTimes = turns.map(({ startedAt }) => startedAt.getTime());
  const listed = queues.slice(0, maxListed);
  return {
    runningTurnCount: turns.length,
    oldestRunningAgeMs: turns.length > 0 ? Date.now() - Math.min(...startTimes) : 0,
    queuedSubChatCount: queues.length,
    queuedMessageCount: queues.reduce((sum, { count }) => sum + count, 0),
    queuedBySubChat: Object.fromEntries(
      listed.map(({ subChatId, count }) => [subChatId.slice(-8), count]),
    ),
  };
}
