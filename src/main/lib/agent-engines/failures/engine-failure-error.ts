import { CodedError } from '#shared/errors.ts';
import type { EngineFailure } from '#shared/messages/engine-failure.ts';
import { createEngineFailure } from './engine-failure.ts';

/** Carries a failure record to the code that reports it to the user. */
export class EngineFailureError extends CodedError {
  readonly failure: EngineFailure;

  constructor(failure: EngineFailure, cause?: unknown) {
    super('ENGINE_FAILED', { cause });
    this.failure = failure;
  }
}

export function isEngineFailureError(error: unknown): error is EngineFailureError {
  return error instanceof EngineFailureError;
}

/** Returns the error for an engine that did not shut down cleanly. */
export function createEngineCleanupError(error: unknown): EngineFailureError {
  if (isEngineFailureError(error) && error.failure.reason === 'engine-cleanup-failed') return error;
  const failure = createEngineFailure({
    observation: { phase: 'shutdown', protocol: 'process', cause: error },
    decoderId: 'process-runtime',
    kind: 'dependency-unavailable',
    reason: 'engine-cleanup-failed',
    retryDisposition: 'user-retryable',
    safeMessage: 'Engine process cleanup failed',
    source: { namespace: 'engine-process-cleanup', code: 'cleanup-failed' },
  });
  return new EngineFailureError(failure, error);
}

const maxVisited = 16;
const maxMembers = 8;

/** Returns the failure that ended a run, even if a later clean-up failure wraps it. */
export function readTerminalEngineFailure(error: unknown): EngineFailure | undefined {
  const waiting: unknown[] = [error];
  const seen = new Set<unknown>();
  let ofCleanup: EngineFailure | undefined;
  for (let taken = 0; taken < maxVisited && waiting.length > 0; taken++) {
    const next = waiting.shift();
    if (!next || seen.has(next)) continue;
    seen.add(next);
    if (isEngineFailureError(next)) {
      const { phase, reason } = next.failure;
      if (phase !== 'shutdown' && reason !== 'engine-cleanup-failed') return next.failure;
      ofCleanup ??= next.failure;
    }
    if (next instanceof AggregateError) waiting.unshift(...next.errors.slice(0, maxMembers));
    if (next instanceof Error && next.cause !== undefined) waiting.push(next.cause);
  }
  return ofCleanup;
}
