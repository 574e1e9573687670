import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorName, hasErrorCode } from '#shared/errors.ts';

export { ContainedReadError as ReferenceKitLocalReadError } from '#main/lib/system/contained-files.ts';

export type ReferenceKitErrorCode =
  | 'conflict'
  | 'downloadFailed'
  | 'invalidInput'
  | 'invalidResponse'
  | 'notFound'
  | 'readFailed'
  | 'saveFailed'
  | 'unauthenticated'
  | 'unavailable'
  | 'unsupported';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    referenceKits: ReferenceKitErrorCode;
  }
}

interface ErrorOptions {
  /** What the service said, for the user. */
  serverMessage?: string;
  cause?: unknown;
}

export class ReferenceKitDataError extends CodedError {
  declare readonly code: ReferenceKitErrorCode;
  readonly serverMessage?: string;
  /** Set once the failure is in the log, so that it appears there only once. */
  isLogged = false;

  constructor(code: ReferenceKitErrorCode, { serverMessage, cause }: ErrorOptions = {}) {
    super(code, cause === undefined ? {} : { cause });
    if (serverMessage) this.serverMessage = serverMessage;
  }
}

export const log = createCategoryLogger('ReferenceKits');

/** Logs a failure of the named step, unless that has been done, and returns the error to throw for it. */
export function logFailure(
  error: unknown,
  step: string,
  code: ReferenceKitErrorCode,
  message = 'Reference kit operation failed',
): ReferenceKitDataError {
  const failure =
    error instanceof ReferenceKitDataError
      ? error
      : new ReferenceKitDataError(code, { cause: error });
  if (!failure.isLogged) log.warn(message, { errorName: errorName(failure.cause ?? error), step });
  failure.isLogged = true;
  return failure;
}

/**
 * Runs one step of an operation. Its failures become a `ReferenceKitDataError` with the code, except for those that say
 * that the identity has changed or that its data is being moved.
 */
export async function withFailureCode<Result>(
  step: string,
  code: ReferenceKitErrorCode,
  operation: () => Promise<Result>,
): Promise<Result> {
  try {
    return await operation();
  } catch (error) {
    const isPassedOn =
      error instanceof ReferenceKitDataError ||
      error instanceof LocalIdentityError ||
      hasErrorCode(error, 'SELECTIVE_MIGRATION_IN_PROGRESS');
    throw isPassedOn ? error : logFailure(error, step, code);
  }
}
