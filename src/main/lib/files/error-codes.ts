export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    files:
      | 'ARTIFACT_PREVIEW_FAILED'
      | 'ARTIFACT_PREVIEW_TOO_LARGE'
      | 'ATTACHMENT_UNAVAILABLE'
      | 'CHAT_NOT_FOUND'
      | 'FILE_ACCESS_DENIED'
      | 'FILE_NOT_FOUND'
      | 'FILE_NOT_REGULAR'
      | 'FILE_OPERATION_FAILED'
      | 'FILE_TOO_LARGE'
      | 'WORKSPACE_BROWSER_FAILED';
  }
}
