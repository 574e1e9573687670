import type { PreviewReferenceErrorCode } from './platform/annotations/annotation-store.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    renderer:
      | PreviewReferenceErrorCode
      | 'APP_CHANNEL_CLOSED'
      | 'BINDING_REFRESH_FAILED'
      | 'COMMAND_UNKNOWN'
      | 'COMPOSER_NOT_READY'
      | 'IDENTITY_REQUIRED'
      | 'IM_SEND_FAILED'
      | 'INTERRUPTIONS_UNAVAILABLE'
      | 'INVALID_PARAMS'
      | 'KNOWLEDGE_UPLOAD_FAILED'
      | 'REMOTE_CONTROL_UNAVAILABLE'
      | 'SPACE_UPLOAD_FAILED'
      | 'STOP_FAILED'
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
