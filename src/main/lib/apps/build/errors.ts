import { CodedError } from '#shared/errors.ts';

/** Unavailable: no build can run here now. Invalid: the input is not acceptable. Conflict: something has changed. */
export type AppBuildErrorCode =
  | 'APP_BUILD_UNAVAILABLE'
  | 'APP_BUILD_INVALID'
  | 'APP_BUILD_CONFLICT';

/** Reports why an application could not be built. The message names the fault. */
export class AppBuildError extends CodedError {
  declare readonly code: AppBuildErrorCode;

  constructor(code: AppBuildErrorCode, message: string, cause?: unknown) {
    super(code, { message, ...(cause !== undefined && { cause }) });
  }
}
