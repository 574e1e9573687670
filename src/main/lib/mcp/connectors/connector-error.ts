import { CodedError } from '#shared/errors.ts';

export type ConnectorErrorCode =
  /** There is one of that name already. */
  | 'IDENTITY_CONNECTOR_CONFLICT'
  | 'IDENTITY_CONNECTOR_NOT_FOUND'
  /** It belongs to somebody who manages it, not to the user. */
  | 'IDENTITY_CONNECTOR_PROTECTED_FIELD'
  | 'IDENTITY_CONNECTOR_ACCESS_DENIED'
  | 'IDENTITY_CONNECTOR_AUTH_REQUIRED'
  /** Its way of signing in is not one that we know. */
  | 'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED'
  | 'IDENTITY_CONNECTOR_NOT_CONNECTED'
  | 'IDENTITY_CONNECTOR_TOOL_NOT_FOUND'
  /** It was changed or removed, or its identity left, while it was at work. */
  | 'IDENTITY_CONNECTOR_INSTANCE_STALE';

export class ConnectorError extends CodedError {
  declare readonly code: ConnectorErrorCode;

  constructor(code: ConnectorErrorCode, cause?: unknown) {
    super(code, { details: { kind: 'connector', reason: code }, cause });
  }
}
