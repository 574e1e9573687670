import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { isRecord } from '#shared/json.ts';

const REFLECTION_RETRY_STATE_KEY = 'internal:memoryReflectionRetry';
const REFLECTION_RETRY_STATE_VERSION = 1;
/** Raise it when reflections change so much that earlier failures no longer matter. */
const REFLECTION_EXECUTION_EPOCH = 'memory-reflection-1';
const REFLECTION_MAX_AUTOMATIC_FAILURES = 3;
const REFLECTION_FAILURE_WINDOW_MS = 24 * 60 * 60_000;

const stateSchema = z
  .object({
    schemaVersion: z.literal(REFLECTION_RETRY_STATE_VERSION),
    executionEpoch: z.literal(REFLECTION_EXECUTION_EPOCH),
    /** Identifies the model that failed. */
    routeFingerprint: z.string().min(1),
    failureCount: z.int().min(1).max(REFLECTION_MAX_AUTOMATIC_FAILURES),
    windowStartedAt: z.int().positive(),
    lastFailureAt: z.int(),
  })
  .refine(({ windowStartedAt, lastFailureAt }) => lastFailureAt >= windowStartedAt);
export type ReflectionRetryState = z.infer<typeof stateSchema>;

type ResetReason = 'route_changed' | 'window_expired' | 'execution_epoch_changed' | 'invalid_state';

interface RetryDecision {
  allowed: boolean;
  failureCount: number;
  resetReason?: ResetReason;
  /** Milliseconds since the epoch. */
  blockedUntil?: number;
}

interface Storage {
  read: () => unknown;
  write: (state: ReflectionRetryState | null) => void;
}

const retrySetting = defineSetting<unknown>({
  key: REFLECTION_RETRY_STATE_KEY,
  schema: z.unknown(),
  default: null,
  scope: 'device',
});
const settingsStorage: Storage = {
  read: () => getSetting(retrySetting),
  write: (state) => setSetting(retrySetting, state),
};

const log = createCategoryLogger('Reflection');

/** Stops automatic reflections for a day if they keep failing on the same model. */
export class ReflectionRetryWindow {
  readonly #storage: Storage;
  /** Undefined until the state has been read. */
  #state: ReflectionRetryState | null | undefined;

  constructor(storage = settingsStorage) {
    this.#storage = storage;
  }

  checkReflectionRetryAllowed(routeFingerprint: string, now = Date.now()): RetryDecision {
    const { state, resetReason } = this.#getCurrent(routeFingerprint, now);
    if (!state) return { allowed: true, failureCount: 0, ...(resetReason && { resetReason }) };
    const { failureCount, windowStartedAt } = state;
    if (failureCount < REFLECTION_MAX_AUTOMATIC_FAILURES) return { allowed: true, failureCount };
    const blockedUntil = windowStartedAt + REFLECTION_FAILURE_WINDOW_MS;
    return { allowed: false, failureCount, blockedUntil };
  }

  recordReflectionFailure(routeFingerprint: string, now = Date.now()): ReflectionRetryState {
    const { state } = this.#getCurrent(routeFingerprint, now);
    const next: ReflectionRetryState = state
      ? {
          ...state,
          failureCount: Math.min(state.failureCount + 1, REFLECTION_MAX_AUTOMATIC_FAILURES),
          lastFailureAt: now,
        }
      : {
          schemaVersion: REFLECTION_RETRY_STATE_VERSION,
          executionEpoch: REFLECTION_EXECUTION_EPOCH,
          routeFingerprint,
          failureCount: 1,
          windowStartedAt: now,
          lastFailureAt: now,
        };
    this.#state = next;
    this.#storage.write(next);
    const isBlocked = next.failureCount >= REFLECTION_MAX_AUTOMATIC_FAILURES;
    log.warn('[Reflection:memory] Automatic failure recorded', {
      executionEpoch: next.executionEpoch,
      failureCount: next.failureCount,
      retryDecision: isBlocked ? 'blocked' : 'allowed',
      blockedUntil: isBlocked ? next.windowStartedAt + REFLECTION_FAILURE_WINDOW_MS : null,
    });
    return next;
  }

  #getCurrent(
    routeFingerprint: string,
    now: number,
  ): { state: ReflectionRetryState | null; resetReason?: ResetReason } {
    const state = this.#loadReflectionRetryState(now);
    if (!state) return { state };
    if (state.routeFingerprint !== routeFingerprint) return this.#clear('route_changed');
    const isExpired = now >= state.windowStartedAt + REFLECTION_FAILURE_WINDOW_MS;
    return isExpired ? this.#clear('window_expired') : { state };
  }

  #loadReflectionRetryState(now: number): ReflectionRetryState | null {
    if (this.#state === undefined) {
      const stored = this.#storage.read();
      if (stored === null || stored === undefined) this.#state = null;
      else if (isOfEarlierEpoch(stored)) this.#clear('execution_epoch_changed');
      else if (isValidReflectionRetryState(stored, now)) this.#state = stored;
      else {
        log.warn('[Reflection:memory] Invalid retry state, clearing');
        this.#clear('invalid_state');
      }
    } else if (this.#state && !isValidReflectionRetryState(this.#state, now)) {
      // The clock has been changed.
      log.warn('[Reflection:memory] Invalid cached retry state, clearing');
      this.#clear('invalid_state');
    }
    return this.#state ?? null;
  }

  #clear(resetReason: ResetReason): { state: null; resetReason: ResetReason } {
    log.info('[Reflection:memory] Retry state cleared', { resetReason });
    this.#state = null;
    this.#storage.write(null);
    return { state: null, resetReason };
  }
}

export function isValidReflectionRetryState(
  state: unknown,
  now: number,
): state is ReflectionRetryState {
  const { data } = stateSchema.safeParse(state);
  return data !== undefined && data.lastFailureAt <= now;
}

function isOfEarlierEpoch(state: unknown): boolean {
  if (!isRecord(state)) return false;
  const { executionEpoch } = state;
  return typeof executionEpoch === 'string' && executionEpoch !== REFLECTION_EXECUTION_EPOCH;
}
