import type { CloudMessageErrorCode } from './cloud-tasks/cloud-records.ts';
import type { AnnotationInputErrorCode } from './messages/annotations/records.ts';
import type { UserMessageAnnotationErrorCode } from './messages/annotations/error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    shared:
      | CloudMessageErrorCode
      | AnnotationInputErrorCode
      | UserMessageAnnotationErrorCode
      | 'CAPABILITY_UNAVAILABLE'
      | 'INVALID_INPUT'
      | 'INVALID_REQUEST'
      | 'RESPONSE_UNAVAILABLE'
      | 'RUNTIME_UNAVAILABLE'
      | 'SESSION_NOT_FOUND'
      | 'STORAGE_CORRUPTED'
      | 'AUTHORIZATION_TIMEOUT'
      | 'RPC_CHANNEL_CLOSED';
  }
}
