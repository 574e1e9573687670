import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** A failure that is reported to a client that follows a conversation from another device. */
export class LocalSessionError extends CodedError {
  constructor(code: Extract<ErrorCode, 'HISTORY_LIMIT'>) {
    super(code);
  }
}
