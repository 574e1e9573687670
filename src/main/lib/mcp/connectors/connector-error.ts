import { CodedError } from '#shared/errors.ts';

export type ConnectorErrorCode =
  /** There is one of that name already, or a record does not hold together. */
  | 'IDENTITY_CONNECTOR_CONFLICT'
  | 'IDENTITY_CONNECTOR_NOT_FOUND'
  | 'IDENTITY_CONNECTOR_INVALID_CONFIG'
  /** It belongs to somebody who manages it, not to the user. */
  | 'IDENTITY_CONNECTOR_PROTECTED_FIELD'
  /** An API key is stored only after it was tried. */
  | 'API_KEY_TEST_REQUIRED'
  /** Somebody else has changed it since the caller has read it. */
  | 'IDENTITY_CONNECTOR_REVISION_STALE'
  | 'MCP_CONFIG_REVISION_STALE'
  /** An import may not lead an existing connector, with its credentials, somewhere else. */
  | 'IDENTITY_CONNECTOR_IMPORT_AUTH_CONTEXT_CHANGED'
  /** A change that waits is under way, and this one cannot wait for it. */
  | 'IDENTITY_CONNECTOR_MUTATION_BUSY'
  /** A group of changes is stored at once, so none of them can wait. */
  | 'IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED'
  | 'IDENTITY_CONNECTOR_ACCESS_DENIED'
  | 'IDENTITY_CONNECTOR_AUTH_REQUIRED'
  /** Its way of signing in is not one that we know. */
  | 'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED'
  | 'IDENTITY_CONNECTOR_NOT_CONNECTED'
  | 'IDENTITY_CONNECTOR_TOOL_NOT_FOUND'
  /** It is no server of an application, or another application has the name. */
  | 'IDENTITY_APP_RUNTIME_NOT_BOUND'
  | 'IDENTITY_APP_RUNTIME_OWNER_CONFLICT'
  /** The caller may not do that, or not any more. */
  | 'MCP_CAPABILITY_DENIED'
  /** The agent was never shown it. */
  | 'IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED'
  /** It was changed or removed, or its identity left, while it was at work. */
  | 'IDENTITY_CONNECTOR_INSTANCE_STALE';

export class ConnectorError extends CodedError {
  declare readonly code: ConnectorErrorCode;

  constructor(code: ConnectorErrorCode, cause?: unknown) {
    super(code, { details: { kind: 'connector', reason: code }, cause });
  }
}
