import { waitForChatIdentityScope } from '#main/auth/identity/scope.ts';
import {
  type ContextUsageSnapshot,
  hasContextWindowDetails,
  updateSubChatContextUsageSnapshot,
} from '#main/lib/data/chats/context-usage.ts';
import { delay, untilAborted } from '#shared/async/abort.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { RunningTurn } from '../turns/running-turn.ts';
import type { ContextUsageSource } from '../turns/turn-engine.ts';

const detailDelaysMs = [0, 250, 750];
const compactionDelaysMs = [300, 800, 1500];
const compactionDeadlineMs = 5000;

interface Refresh {
  turn: Pick<RunningTurn, 'subChatId' | 'identityScope'>;
  source: ContextUsageSource;
  log: BoundLogger;
}

interface ReadPlan {
  /** The wait before each read. */
  delaysMs: readonly number[];
  /** Returns false if the reading is of no use, in which case the next read follows. */
  isUsable: (usage: ContextUsageSnapshot) => boolean;
  signal?: AbortSignal;
}

/** Stores what fills the agent's context after a turn. It never rejects. */
export async function refreshContextUsageDetailsInBackground(refresh: Refresh): Promise<void> {
  try {
    await storeFirstReading(refresh, {
      delaysMs: detailDelaysMs,
      isUsable: hasContextWindowDetails,
    });
  } catch (error) {
    const reason = { error: errorMessage(error) };
    refresh.log.warn('Failed to refresh detailed context usage snapshot', reason);
  }
}

/** Stores the context usage once the engine has applied a compaction, or gives up at a deadline. It never rejects. */
export async function refreshContextUsageAfterCompact(refresh: Refresh): Promise<void> {
  const signal = AbortSignal.timeout(compactionDeadlineMs);
  try {
    await storeFirstReading(refresh, {
      delaysMs: compactionDelaysMs,
      isUsable: () => true,
      signal,
    });
  } catch (error) {
    if (signal.aborted) return;
    const reason = { error: errorMessage(error) };
    refresh.log.warn('Failed to refresh context usage after compact', reason);
  }
}

async function storeFirstReading(
  { turn, source }: Refresh,
  { delaysMs, isUsable, signal }: ReadPlan,
): Promise<void> {
  const runtimeScope = source.getRuntimeScope();
  if (!runtimeScope) return;
  // The numbers of a runtime that has replaced the turn's own belong to a later turn.
  const isReplaced = (): boolean =>
    source.getRuntimeScope()?.runtimeEpochId !== runtimeScope.runtimeEpochId;
  for (const delayMs of delaysMs) {
    if (delayMs > 0) await delay(delayMs, signal);
    await waitForChatIdentityScope(turn.identityScope);
    if (isReplaced()) return;
    const usage = await untilAborted(source.read(), signal);
    if (isReplaced()) return;
    if (usage && isUsable(usage)) {
      updateSubChatContextUsageSnapshot(turn.subChatId, { ...usage, runtimeScope });
      return;
    }
  }
}
