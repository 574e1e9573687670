/** What went wrong with a request of another device, in the words of its protocol. */
export type SessionSdkStatus =
  | 'ABORTED'
  | 'ALREADY_EXISTS'
  | 'DATA_LOSS'
  | 'DEADLINE_EXCEEDED'
  | 'FAILED_PRECONDITION'
  | 'INTERNAL'
  | 'INVALID_ARGUMENT'
  | 'NOT_FOUND'
  | 'PERMISSION_DENIED'
  | 'UNAVAILABLE'
  | 'UNIMPLEMENTED';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    sessionSdk: SessionSdkStatus;
    personalAssistant: 'INVALID_REQUEST' | 'RESULT_UNAVAILABLE' | 'SESSION_NOT_FOUND';
  }
}
