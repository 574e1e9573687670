import type { NavigationFailureReason } from './navigation/artifact-file-access.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    files:
      | 'ARTIFACT_PREVIEW_FAILED'
      | 'ATTACHMENT_UNAVAILABLE'
      | 'CHAT_NOT_FOUND'
      | 'FILE_ACCESS_DENIED'
      | 'FILE_NOT_FOUND'
      | 'FILE_NOT_REGULAR'
      | 'FILE_OPERATION_FAILED'
      | 'FILE_TOO_LARGE'
      | 'WORKSPACE_BROWSER_FAILED'
      | 'FILE_CHANGED'
      | 'INVALID_BINDING'
      | 'INVALID_REQUEST'
      | 'NOT_SUPPORTED'
      | 'SOURCE_INVALID'
      | NavigationFailureReason;
  }
}
