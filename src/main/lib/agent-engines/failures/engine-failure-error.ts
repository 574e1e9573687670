import { CodedError } from '#shared/errors.ts';
import type { EngineFailure, EngineFailureReason } from '#shared/messages/engine-failure.ts';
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

export type HostFailureFact = 'input-validation' | 'runtime-exception' | EngineFailureReason;

type HostFailureRule = Pick<EngineFailure, 'kind' | 'reason' | 'retryDisposition'>;

const hostFailureRules: Partial<Record<HostFailureFact, HostFailureRule>> = {
  'input-validation': {
    kind: 'invalid-request',
    reason: 'invalid-request',
    retryDisposition: 'non-retryable',
  },
  'sandbox-approval-expired': {
    kind: 'permission-denied',
    reason: 'sandbox-approval-expired',
    retryDisposition: 'non-retryable',
  },
  'runtime-exception': { kind: 'unknown', retryDisposition: 'unknown' },
};

const plainCode = /^[\w.:-]{1,128}$/;

/** Returns the record of a failure in the host, as opposed to one in the engine. */
export function createHostFailure(seen: {
  fact: HostFailureFact;
  code?: number | string;
  phase?: EngineFailure['phase'];
  cause?: unknown;
}): EngineFailure {
  const { fact, code, phase = 'turn', cause } = seen;
  const isCodeSafe = typeof code === 'string' ? plainCode.test(code) : Number.isSafeInteger(code);
  const rule = hostFailureRules[fact] ?? {
    kind: 'protocol-error',
    reason: fact as EngineFailureReason,
    retryDisposition: 'unknown',
  };
  return createEngineFailure({
    observation: { phase, protocol: 'host', cause },
    decoderId: 'host-failure-v1',
    safeMessage: 'Host task failed',
    source: { namespace: 'desktop-host', type: fact, ...(isCodeSafe && { code }) },
    ...rule,
  });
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
