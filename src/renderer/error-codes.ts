import type { PreviewReferenceErrorCode } from './platform/annotations/annotation-store.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    renderer:
      | 'APP_CHANNEL_CLOSED'
      | 'BINDING_REFRESH_FAILED'
      | 'COMMAND_UNKNOWN'
      | 'IDENTITY_REQUIRED'
      | 'REMOTE_CONTROL_UNAVAILABLE'
      | 'encode'
      | 'fetch'
      | 'metadata-mismatch'
      | 'too-large'
      | 'unsupported'
      | PreviewReferenceErrorCode
      | 'KNOWLEDGE_UPLOAD_FAILED'
      | 'source-unavailable'
      | 'stale-target'
      | 'target-unavailable';
  }
}
