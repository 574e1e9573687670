/**
 * The error codes of every area. An area adds its union in its own `error-codes.ts`:
 *
 *     declare module '#shared/errors.ts' {
 *       interface ErrorCodesByArea { chats: 'CHAT_NOT_FOUND' | 'CHAT_IN_TRASH' }
 *     }
 */
export interface ErrorCodesByArea {}

export type ErrorCode = ErrorCodesByArea[keyof ErrorCodesByArea];

/** Diagnostic fields that the RPC layer sends to the page together with the error code. */
export interface ErrorDetails {
  kind?: string;
  reason?: string;
  [field: string]: unknown;
}

interface CodedErrorOptions {
  /** Replaces the code as the message, for errors whose text is shown or passed on. */
  message?: string;
  details?: ErrorDetails;
  cause?: unknown;
}

/**
 * The base class of every error that callers handle. The message defaults to the code, so that the code
 * survives any boundary. User-facing texts are derived from the code where the error is shown.
 */
export class CodedError extends Error {
  readonly code: ErrorCode;
  /** Sent to the page by the RPC layer. Never holds secrets or stacks. */
  readonly trpcDetails?: ErrorDetails;

  constructor(code: ErrorCode, options: CodedErrorOptions = {}) {
    super(options.message ?? code, 'cause' in options ? { cause: options.cause } : undefined);
    this.name = new.target.name;
    this.code = code;
    if (options.details) this.trpcDetails = options.details;
  }
}

/** Returns the code of a coded error or of a failed system call ("ENOENT"), if it has one. */
export function errorCode(error: unknown): string | undefined {
  if (typeof error !== 'object' || error === null || !('code' in error)) return undefined;
  return typeof error.code === 'string' ? error.code : undefined;
}

/** Returns whether a write has failed because the disk, or the user's share of it, is full. */
export function isDiskFull(error: unknown): boolean {
  return ['ENOSPC', 'EDQUOT', 'SQLITE_FULL'].includes(errorCode(error) ?? '');
}

/** Tests for one of our own error codes. Unlike a comparison with `errorCode`, a misspelt code fails to compile. */
export function hasErrorCode(error: unknown, ...codes: ErrorCode[]): boolean {
  const actual = errorCode(error);
  return codes.some((code) => code === actual);
}

/** Returns a one-line description of any thrown value. */
export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Returns the class name of a thrown value, for logs that must not quote its message. */
export function errorName(error: unknown): string {
  return error instanceof Error ? error.name : typeof error;
}
