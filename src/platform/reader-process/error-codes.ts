export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    readerProcess: 'ARCHIVE_REFUSED' | 'FILE_NOT_READABLE';
  }
}
