import { setTimeout } from 'node:timers/promises';
import type { MainSessionRuntimes } from '#main/lib/agent-engines/main-session/main-session-runtimes.ts';
import type { QueryRuntime } from '#main/lib/agent-engines/main-session/query-runtime.ts';
import { hasErrorCode } from '#shared/errors.ts';

const pollIntervalMs = 50;

interface HotRewind {
  runtime: Pick<QueryRuntime, 'subChatId' | 'sessionId' | 'isRewindReady' | 'isClosed'>;
  engineUserId: string;
  /** Throws if the replay no longer applies. */
  check: () => void;
  /** The time, in milliseconds since the epoch, after which a busy runtime fails the replay. */
  deadline: number;
}

/** Rewinds an open session to before a user message, waiting for a run that is still ending. */
export async function rewindHotSessionWhenReady(
  { runtime, engineUserId, check, deadline }: HotRewind,
  runtimes: Pick<MainSessionRuntimes, 'rewindMainSessionUserTurn'>,
): ReturnType<MainSessionRuntimes['rewindMainSessionUserTurn']> {
  const { subChatId, sessionId } = runtime;
  for (; ; await setTimeout(pollIntervalMs)) {
    check();
    const isLate = Date.now() >= deadline;
    if (!runtime.isRewindReady && !runtime.isClosed && !isLate) continue;
    try {
      return await runtimes.rewindMainSessionUserTurn(subChatId, sessionId, engineUserId);
    } catch (error) {
      if (isLate || !hasErrorCode(error, 'TURN_REPLAY_BUSY')) throw error;
    }
  }
}
