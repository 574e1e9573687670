import { CodedError } from '#shared/errors.ts';

export type LocalSessionErrorCode =
  | 'ACCESS_DENIED'
  | 'HISTORY_LIMIT'
  /** What the client knows of the session must be read again. */
  | 'HISTORY_STALE'
  | 'INVALID_ARGUMENT'
  | 'NOT_FOUND'
  /** The user, the app mode or the computer is no longer the one that was asked for. */
  | 'SCOPE_STALE'
  | 'UNSUPPORTED';

/** A failure that is reported to a client that reads or follows the sessions of this computer. */
export class LocalSessionError extends CodedError {
  constructor(code: LocalSessionErrorCode, reason?: string) {
    super(code, reason === undefined ? {} : { details: { reason } });
  }
}
