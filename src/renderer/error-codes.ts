import type { PreviewReferenceErrorCode } from './platform/annotations/annotation-store.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    renderer:
      | PreviewReferenceErrorCode
      | 'APP_CHANNEL_CLOSED'
      | 'BINDING_REFRESH_FAILED'
      | 'COMMAND_UNKNOWN'
      | 'IDENTITY_REQUIRED'
      | 'INTERRUPTIONS_UNAVAILABLE'
      | 'INVALID_PARAMS'
      | 'KNOWLEDGE_UPLOAD_FAILED'
      | 'REMOTE_CONTROL_UNAVAILABLE'
      | 'encode'
      | 'fetch'
      | 'metadata-mismatch'
      | 'source-unavailable'
      | 'stale-target'
      | 'target-unavailable'
      | 'too-large'
      | 'unsupported';
  }
}
