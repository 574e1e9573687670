export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    files: 'CHAT_NOT_FOUND' | 'FILE_ACCESS_DENIED' | 'FILE_NOT_FOUND' | 'FILE_TOO_LARGE';
  }
}
