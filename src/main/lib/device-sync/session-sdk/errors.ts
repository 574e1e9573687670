import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { CodedError, hasErrorCode } from '#shared/errors.ts';
import type { SessionSdkStatus } from './error-codes.ts';

export type SessionSdkReason =
  | 'ARTIFACT_TOO_LARGE'
  | 'DEADLINE_EXCEEDED'
  | 'EVENT_HISTORY_UNAVAILABLE'
  /** The event belongs to a log that has been replaced. */
  | 'EVENT_STREAM_REPLACED'
  | 'EXECUTION_CONTEXT_TOO_LARGE'
  | 'FILE_CHANGED'
  | 'FILE_NOT_FOUND'
  | 'IDEMPOTENCY_CONFLICT'
  | 'INTERNAL'
  | 'INVALID_PATH'
  | 'INVALID_REQUEST'
  | 'PROJECT_MEMBERSHIP_CONFLICT'
  | 'PROJECT_NOT_FOUND'
  /** Somebody else has answered, or the turn has ended. */
  | 'QUESTION_CLOSED'
  | 'RESPONSE_TOO_LARGE'
  | 'RUNTIME_NOT_READY'
  | 'SESSION_BUSY'
  | 'SESSION_NOT_FOUND'
  | 'TRANSFER_INTERRUPTED'
  | 'UNSUPPORTED_OPERATION';

/**
 * A failure that is reported to the user's other device. The message and the details leave this computer, so they
 * hold no secrets and no paths.
 */
export class DesktopSessionSdkError extends CodedError {
  declare readonly code: SessionSdkStatus;
  readonly reason: SessionSdkReason;
  readonly details: Readonly<Record<string, string>> | undefined;

  constructor(
    code: SessionSdkStatus,
    reason: SessionSdkReason,
    message: string,
    details?: Readonly<Record<string, string>>,
  ) {
    super(code, { message });
    this.reason = reason;
    this.details = details;
  }
}

/** Creates the error for a request that breaks a rule. `field` names the field that does. */
export function invalidRequest(message: string, field?: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError(
    'INVALID_ARGUMENT',
    'INVALID_REQUEST',
    message,
    field === undefined ? undefined : { field },
  );
}

/** Creates the error for a result of our own that must not leave this computer. */
export function invalidReceipt(message: string): DesktopSessionSdkError {
  return new DesktopSessionSdkError('INTERNAL', 'INTERNAL', message);
}

/** Creates the error for requests that arrive while no account, or another one, is signed in. */
export function runtimeNotReady(): DesktopSessionSdkError {
  return new DesktopSessionSdkError(
    'UNAVAILABLE',
    'RUNTIME_NOT_READY',
    'the local runtime cannot serve the request now',
  );
}

/** A failure of the personal assistant, which acts on this computer's sessions beside the user. */
export class PersonalAssistantError extends CodedError {
  declare readonly code: 'INVALID_REQUEST' | 'RESULT_UNAVAILABLE' | 'SESSION_NOT_FOUND';

  constructor(code: PersonalAssistantError['code'], message?: string) {
    super(code, message === undefined ? {} : { message });
  }
}

const assistantFailures = {
  INVALID_REQUEST: ['INVALID_ARGUMENT', 'INVALID_REQUEST'],
  RESULT_UNAVAILABLE: ['UNAVAILABLE', 'RUNTIME_NOT_READY'],
  SESSION_NOT_FOUND: ['NOT_FOUND', 'SESSION_NOT_FOUND'],
} as const satisfies Record<
  PersonalAssistantError['code'],
  readonly [SessionSdkStatus, SessionSdkReason]
>;

/** Returns the failure as other devices may see it. An unexpected one tells them nothing. */
export function toSessionSdkError(error: unknown): DesktopSessionSdkError {
  if (error instanceof DesktopSessionSdkError) return error;
  if (error instanceof PersonalAssistantError) {
    const [code, reason] = assistantFailures[error.code];
    return new DesktopSessionSdkError(code, reason, error.message);
  }
  if (hasErrorCode(error, 'IDENTITY_OWNER_MISMATCH')) {
    // Other devices do not learn that another account has such a session.
    return new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', 'no such session');
  }
  if (error instanceof LocalIdentityError) return runtimeNotReady();
  return new DesktopSessionSdkError('INTERNAL', 'INTERNAL', 'the request failed on the computer');
}
