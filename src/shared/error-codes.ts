import type { AgentCapabilityErrorCode, HostErrorCode } from './apps/errors.ts';
import type { CloudMessageErrorCode } from './cloud-tasks/cloud-records.ts';
import type { AnnotationInputErrorCode } from './messages/annotations/records.ts';
import type { UserMessageAnnotationErrorCode } from './messages/annotations/error.ts';
import type { DictationErrorCode } from './voice/dictation.ts';
import type { SdkErrorCode } from './voice/sdk-error.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    shared:
      | CloudMessageErrorCode
      | AnnotationInputErrorCode
      | UserMessageAnnotationErrorCode
      | AgentCapabilityErrorCode
      | HostErrorCode
      | SdkErrorCode
      | DictationErrorCode
      | 'APP_STRUCTURE_INVALID'
      | 'AUTHORIZATION_TIMEOUT'
      | 'PACKAGE_NAME_MISLEADING'
      | 'RPC_CHANNEL_CLOSED';
  }
}
