export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    readerProcess: 'FILE_NOT_READABLE';
  }
}
