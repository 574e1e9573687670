import { CodedError } from '#shared/errors.ts';

export type ConnectorErrorCode =
  | 'IDENTITY_CONNECTOR_NOT_INITIALIZED'
  | 'IDENTITY_CONNECTOR_INVALID_STORE'
  | 'IDENTITY_CONNECTOR_ENCRYPTION_UNAVAILABLE'
  /** A stored value or a catalogue belongs to another identity or row. */
  | 'IDENTITY_CONNECTOR_OWNER_MISMATCH'
  /** A configuration file is a link, is not a regular file, or lies outside the data directory. */
  | 'IDENTITY_CONNECTOR_UNSAFE_SOURCE'
  /** A published file already exists with other content. */
  | 'IDENTITY_CONNECTOR_FILE_CONFLICT'
  /** A configuration file changed while it was read, or does not match its digest. */
  | 'IDENTITY_CONNECTOR_FILE_CHANGED'
  /** An in-process client needs a connector record of the identity. */
  | 'IDENTITY_EXTERNAL_CONNECTOR_NOT_BOUND'
  | 'PELLUM_INVALID_MCP_URL'
  /** The name or id is taken, or a record is invalid. */
  | 'IDENTITY_CONNECTOR_CONFLICT'
  | 'IDENTITY_CONNECTOR_NOT_FOUND'
  | 'IDENTITY_CONNECTOR_INVALID_CONFIG'
  /** The connector or field is managed by the application, not by the user. */
  | 'IDENTITY_CONNECTOR_PROTECTED_FIELD'
  /** An API key can be stored only through the key test. */
  | 'API_KEY_TEST_REQUIRED'
  /** The connector has changed since the caller read it. */
  | 'IDENTITY_CONNECTOR_REVISION_STALE'
  | 'MCP_CONFIG_REVISION_STALE'
  /** An import must not point an existing connector, with its credentials, at another server. */
  | 'IDENTITY_CONNECTOR_IMPORT_AUTH_CONTEXT_CHANGED'
  /** A synchronous change was attempted while an asynchronous one is running. */
  | 'IDENTITY_CONNECTOR_MUTATION_BUSY'
  /** A batch is synchronous, so it cannot hold an asynchronous change. */
  | 'IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED'
  | 'IDENTITY_CONNECTOR_ACCESS_DENIED'
  /** The preference key or value is not allowed. */
  | 'IDENTITY_CONNECTOR_PREFERENCE_DENIED'
  /** The stored preference cannot be decrypted or understood. */
  | 'IDENTITY_CONNECTOR_PREFERENCE_UNAVAILABLE'
  | 'IDENTITY_CONNECTOR_AUTH_REQUIRED'
  /** The connector's authentication type is not supported. */
  | 'IDENTITY_CONNECTOR_AUTH_NOT_ADAPTED'
  | 'IDENTITY_CONNECTOR_NOT_CONNECTED'
  | 'IDENTITY_CONNECTOR_TOOL_NOT_FOUND'
  /** The client is not an application's, or another application holds its name. */
  | 'IDENTITY_APP_RUNTIME_NOT_BOUND'
  | 'IDENTITY_APP_RUNTIME_OWNER_CONFLICT'
  /** The caller lacks the capability, or it was revoked. */
  | 'MCP_CAPABILITY_DENIED'
  /** The caller names another conversation than the one its capability belongs to. */
  | 'MCP_RUNTIME_BINDING_MISMATCH'
  /** The resource was never listed to this session. */
  | 'IDENTITY_CONNECTOR_RESOURCE_NOT_OWNED'
  /** The connector was changed or removed, or its identity signed out, during the operation. */
  | 'IDENTITY_CONNECTOR_INSTANCE_STALE';

export class ConnectorError extends CodedError {
  declare readonly code: ConnectorErrorCode;

  constructor(code: ConnectorErrorCode, cause?: unknown) {
    super(code, { details: { kind: 'connector', reason: code }, cause });
  }
}
