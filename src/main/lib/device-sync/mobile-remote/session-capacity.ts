import type { CategoryLogger } from '#shared/logger.ts';
import { DesktopSessionSdkError } from '../session-sdk/errors.ts';

export type CapacityDecision =
  | { granted: true }
  | { granted: false; reason: 'MAX_ACTIVE_SESSIONS_REACHED' };

/** Limits how many sessions phones keep ready at the same time. */
export interface SessionCapacity {
  tryAcquire(sessionId: string): CapacityDecision;
  release(sessionId: string): void;
  isActive(sessionId: string): boolean;
  /** Returns the active sessions in the order in which they became active. */
  activeSessionIds(): string[];
  activeCount(): number;
  limit(): number;
}

export const defaultSessionLimit = 16;

export function createSessionCapacity({
  limit = defaultSessionLimit,
  log,
}: {
  limit?: number;
  log: Pick<CategoryLogger, 'warn'>;
}): SessionCapacity {
  const active = new Set<string>();
  return {
    tryAcquire(sessionId) {
      if (active.has(sessionId)) return { granted: true };
      if (active.size >= limit) {
        log.warn('Refused to activate a session because the local capacity is full', {
          sessionId,
          live: active.size,
          limit,
        });
        return { granted: false, reason: 'MAX_ACTIVE_SESSIONS_REACHED' };
      }
      active.add(sessionId);
      return { granted: true };
    },
    release: (sessionId) => void active.delete(sessionId),
    isActive: (sessionId) => active.has(sessionId),
    activeSessionIds: () => [...active],
    activeCount: () => active.size,
    limit: () => limit,
  };
}

/** Reserves capacity for the session. Throws "RUNTIME_NOT_READY" if there is none. */
export function assertSessionCapacity(
  sessionId: string,
  capacity: Pick<SessionCapacity, 'tryAcquire'>,
  log: Pick<CategoryLogger, 'warn'>,
): void {
  const decision = capacity.tryAcquire(sessionId);
  if (decision.granted) return;
  const limitReason = decision.reason;
  log.warn('Session activation was refused by the local capacity gate', { sessionId, limitReason });
  throw new DesktopSessionSdkError(
    'UNAVAILABLE',
    'RUNTIME_NOT_READY',
    'the local runtime cannot start another session right now',
    { limitReason },
  );
}
