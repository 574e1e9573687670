export type MetadataErrorCode =
  | 'METADATA_COMMAND_INVALID'
  | 'METADATA_DEVICE_INVALID'
  | 'METADATA_DIRECTORY_QUERY_INVALID'
  | 'METADATA_INVALID_ROOT_PATHS'
  | 'METADATA_ITEM_UNAVAILABLE'
  /** A project of this name is being created, and it is not known yet whether that has succeeded. */
  | 'METADATA_PROJECT_CREATION_UNKNOWN'
  | 'METADATA_PROJECT_NOT_FOUND'
  | 'METADATA_RECONCILIATION_CURSOR_INVALID'
  /** The directory has answered with entries of another computer or app mode. */
  | 'METADATA_RECONCILIATION_SCOPE_MISMATCH'
  /** The answer to a command names another computer, project or task. */
  | 'METADATA_REMOTE_RECEIPT_INVALID'
  | 'METADATA_REQUEST_FAILED'
  | 'METADATA_SCOPE_NOT_REGISTERED'
  | 'METADATA_SESSION_NOT_FOUND'
  | 'METADATA_SOURCE_AMBIGUOUS'
  | 'METADATA_SYNC_OPTIONS_INVALID';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    metadataSync: MetadataErrorCode;
  }
}
