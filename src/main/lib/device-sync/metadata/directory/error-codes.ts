export type MetadataDirectoryErrorCode =
  | 'METADATA_COMMAND_FAILED'
  /** The computer that owns the entry is off. */
  | 'METADATA_COMPUTER_OFFLINE'
  /** Too many different pages are being read. */
  | 'METADATA_DIRECTORY_BUSY'
  /** The window has asked for the directory of another identity, or after it was switched off. */
  | 'METADATA_DIRECTORY_STALE';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    metadataDirectory: MetadataDirectoryErrorCode;
  }
}
