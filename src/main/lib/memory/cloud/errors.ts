import type { ServiceFailure } from '#main/auth/api/service-client.ts';
import { DeadlineError } from '#shared/async/deadline.ts';
import { CodedError, type ErrorCode } from '#shared/errors.ts';

interface ErrorFacts {
  /** The HTTP status, if the service has refused the request. */
  status?: number;
  requestId?: string;
  /** How long the service asks to wait before the next attempt. */
  retryAfterMs?: number;
}

/** The cloud memory refused a request or gave an unexpected answer. `code` says which, also for the service's codes. */
export class CloudMemoryError extends CodedError {
  readonly status: number | undefined;
  readonly requestId: string | undefined;
  readonly retryAfterMs: number | undefined;

  constructor(code: string, { status, requestId, retryAfterMs }: ErrorFacts = {}) {
    super(code as ErrorCode, { message: `Cloud memory failed: ${code}` });
    this.status = status;
    this.requestId = requestId;
    this.retryAfterMs = retryAfterMs;
  }
}

/** The request got no HTTP answer, so it may or may not have reached the service. */
export class ApiTransportError extends CodedError {
  constructor(cause: unknown) {
    super('API_UNREACHABLE', { message: 'Cloud memory is unreachable', cause });
  }
}

/** Local memory that cannot be moved to the cloud without a decision. */
export class CloudMemoryMigrationIssue extends CodedError {
  readonly kind = 'conflict';
  readonly reason: string;

  constructor(reason: string) {
    const message = `Memory migration conflict: ${reason}`;
    super('CLOUD_MEMORY_MIGRATION_CONFLICT', { message });
    this.reason = reason;
  }
}

/** A directory of the local copy has been replaced by something else. */
export class ReplicaPathError extends CodedError {
  constructor(message: string) {
    super('MEMORY_REPLICA_MOVED', { message });
  }
}

/** Converts a failed call. A deadline and the errors of the account stay as they are. */
export function toCloudMemoryError(failure: ServiceFailure): Error {
  const { status, requestId, retryAfterMs, cause } = failure;
  if (status !== undefined) {
    const code = typeof failure.code === 'string' ? failure.code : 'HTTP_ERROR';
    return new CloudMemoryError(code, { status, requestId, retryAfterMs });
  }
  const isKnown = cause instanceof CodedError || cause instanceof DeadlineError;
  return isKnown ? cause : new ApiTransportError(cause);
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
