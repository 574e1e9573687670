import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { CodedError, errorCode, type ErrorCode, type ErrorDetails } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

type GuardReason =
  | 'context_changed'
  | 'signal_aborted'
  | 'view_context_mismatch'
  | 'conversation_mismatch';

const durableStatuses = ['PENDING', 'UNKNOWN', 'ACCEPTED', 'SUCCEEDED', 'FAILED'] as const;

/** What is known of a failed command. */
interface CommandFields {
  diagnostic?: Record<string, unknown>;
  operationId?: string;
  lastDurableStatus?: (typeof durableStatuses)[number];
  /** True if the command may have been carried out. */
  executionUncertain?: boolean;
  retryExpired?: boolean;
}

/** The reasons are kept apart from the errors, because they are for diagnostics only. */
const guardReasons = new WeakMap<object, string>();

/** Tells a view why it cannot show or change something. */
export class CollaborationClientError extends CodedError {
  readonly fields: CommandFields | undefined;

  constructor(code: string, fields?: CommandFields, cause?: unknown) {
    // The space service has codes of its own.
    super(code as ErrorCode, cause === undefined ? {} : { cause });
    this.fields = fields;
  }
}

/** Creates the error for a result that no longer belongs to what was asked. */
export function createGuardFailure(reason: GuardReason): CollaborationClientError {
  const failure = new CollaborationClientError('STALE_CONTEXT');
  guardReasons.set(failure, reason);
  return failure;
}

export function readGuardReason(failure: unknown): string | undefined {
  const own = isRecord(failure) ? guardReasons.get(failure) : undefined;
  const { guardReason } = readDiagnostic(failure) ?? {};
  return own ?? (typeof guardReason === 'string' ? guardReason : undefined);
}

/** Returns the diagnostic that the main process has added to a "STALE_CONTEXT" failure. */
export function readDiagnostic(failure: unknown): Record<string, unknown> | undefined {
  if (failure instanceof CollaborationClientError) return failure.fields?.diagnostic;
  const { diagnostic } = readDetails(failure);
  const isKnown = codeOf(failure) === 'STALE_CONTEXT' && isRecord(diagnostic);
  return isKnown && Object.keys(diagnostic).length > 0 ? diagnostic : undefined;
}

export function toCollaborationCommandError(failure: unknown): CollaborationClientError {
  if (failure instanceof CollaborationClientError) return failure;
  const details = readDetails(failure);
  const { operationId, executionUncertain, retryExpired } = details;
  const status = details.lastDurableStatus ?? details.durableStatus;
  const lastDurableStatus = durableStatuses.find((known) => known === status);
  const diagnostic = readDiagnostic(failure);
  const hasOperation = typeof operationId === 'string' && /^[\da-fA-F-]{36}$/.test(operationId);
  const fields: CommandFields = {
    ...(diagnostic && { diagnostic }),
    ...(hasOperation && { operationId }),
    ...(lastDurableStatus && { lastDurableStatus }),
    ...(typeof executionUncertain === 'boolean' && { executionUncertain }),
    ...(typeof retryExpired === 'boolean' && { retryExpired }),
  };
  const hasFields = Object.keys(fields).length > 0;
  const error = new CollaborationClientError(
    codeOf(failure),
    hasFields ? fields : undefined,
    failure,
  );
  const reason = readGuardReason(failure);
  if (reason) guardReasons.set(error, reason);
  return error;
}

const permanentCodes: readonly string[] = [
  'HISTORY_PROTOCOL_UNSUPPORTED',
  'IDENTITY_SCOPE_STALE',
  'INVALID_INPUT',
  'UNTRUSTED_WINDOW',
];
const transientStatuses = ['401', '408', '409', '425', '429'];

/** Returns whether the same request may succeed later. */
export function isRetryable(failure: unknown): boolean {
  const cause = failure instanceof CollaborationClientError ? (failure.cause ?? failure) : failure;
  const { httpStatus } = readDetails(cause);
  const isRefused = typeof httpStatus === 'string' && httpStatus.startsWith('4');
  if (isRefused) return transientStatuses.includes(httpStatus);
  return !permanentCodes.includes(codeOf(failure));
}

function codeOf(failure: unknown): string {
  return errorCode(failure) ?? readFailureCode(failure) ?? 'REQUEST_FAILED';
}

function readDetails(failure: unknown): ErrorDetails {
  if (!isRecord(failure)) return {};
  const { details, data } = failure;
  const found = [details, isRecord(data) ? data.details : undefined].find(isRecord);
  return found ?? {};
}
