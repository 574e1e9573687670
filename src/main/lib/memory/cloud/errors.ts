import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

interface ErrorFacts {
  /** The HTTP status, if the service has refused the request. */
  status?: number;
  requestId?: string;
  /** How long the service asks to wait before the next attempt. */
  retryAfterMs?: number;
}

/** The cloud memory refused a request or gave an unexpected answer. `code` says which, also for the service's codes. */
export class CloudMemoryError extends Error {
  override readonly name = 'CloudMemoryError';
  readonly code: string;
  readonly status: number | undefined;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(code: string, { status, requestId, retryAfterMs }: ErrorFacts = {}) {
    super(`Cloud memory failed: ${code}`);
    this.code = code;
    this.status = status;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
  }
}

/** The request got no HTTP answer, so it may or may not have reached the service. */
export class ApiTransportError extends Error {
  override readonly name = 'ApiTransportError';

  constructor(cause: unknown) {
    super('Cloud memory is unreachable', { cause });
  }
}

/** Local memory that cannot be moved to the cloud without a decision. */
export class CloudMemoryMigrationIssue extends Error {
  override readonly name = 'CloudMemoryMigrationIssue';
  readonly kind = 'conflict';
  readonly reason: string;

  constructor(reason: string) {
    super(`Memory migration conflict: ${reason}`);
    this.reason = reason;
  }
}

/** A directory of the local copy has been replaced by something else. */
export class ReplicaPathError extends Error {
  override readonly name = 'ReplicaPathError';
}

/** Converts a failure of the product API. Errors of the identity and aborts stay as they are. */
export function toCloudMemoryError(error: unknown): unknown {
  if (error instanceof ApiHttpError) {
    const { payload, status, requestId, retryAfterMs } = error;
    const code = isRecord(payload) && typeof payload.code === 'string' ? payload.code : undefined;
    return new CloudMemoryError(code ?? 'HTTP_ERROR', { status, requestId, retryAfterMs });
  }
  const isAnswered = error instanceof CodedError || error instanceof CloudMemoryError;
  return isAnswered || isAbort(error) ? error : new ApiTransportError(error);
}

/** Returns whether the service refused or could not be reached, as opposed to a failure on this device. */
export function isCloudFailure(error: unknown): boolean {
  return (
    error instanceof CloudMemoryError || error instanceof ApiTransportError || isTimeout(error)
  );
}

/** Returns whether trying again is of no use before the user has changed something. */
export function isFinalFailure(error: unknown): boolean {
  if (error instanceof CloudMemoryMigrationIssue) return true;
  return error instanceof CloudMemoryError && error.status === 400;
}

/** Returns whether the service may have carried out the request although it failed. */
export function isOutcomeUnknown(error: unknown, statuses = [502, 503, 504]): boolean {
  if (error instanceof ApiTransportError) return true;
  return error instanceof CloudMemoryError && statuses.includes(error.status ?? 0);
}

export function isTimeout(error: unknown): boolean {
  return error instanceof Error && ['TimeoutError', 'DeadlineError'].includes(error.name);
}

function isAbort(error: unknown): boolean {
  return isTimeout(error) || (error instanceof Error && error.name === 'AbortError');
}
