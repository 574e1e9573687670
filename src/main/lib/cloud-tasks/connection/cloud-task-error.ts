import { CodedError, type ErrorDetails } from '#shared/errors.ts';

export type CloudTaskErrorCode =
  /** What the operation had captured at its start is no longer current, or its caller has left. */
  | 'STALE_CONTEXT'
  | 'CAPABILITY_UNAVAILABLE'
  /** An input or an answer does not have the expected form. */
  | 'PROTOCOL_UNSUPPORTED'
  | 'FORBIDDEN'
  | 'NOT_FOUND'
  | 'AUTH_REQUIRED'
  | 'NETWORK_UNAVAILABLE'
  | 'PROXY_UNAVAILABLE'
  | 'CONNECTION_TIMEOUT'
  | 'IDENTITY_NOT_READY'
  | 'TASK_BUSY'
  | 'ATTEMPT_UNRESOLVED'
  | 'ATTEMPT_CONFLICT'
  | 'QUOTA_EXCEEDED'
  /** The computer that was to run the task admits no other devices. */
  | 'REMOTE_ACCESS_OFF'
  | 'INVALID_ATTACHMENT'
  | 'ARTIFACT_DELETED'
  | 'ARTIFACT_EXPIRED'
  | 'ARTIFACT_CANCELLED'
  | 'ARTIFACT_TOO_LARGE'
  | 'ARTIFACT_INTEGRITY_FAILED'
  | 'ARTIFACT_INVALID_PATH'
  | 'ARTIFACT_FILE_CHANGED'
  | 'ARTIFACT_UPLOAD_FAILED'
  | 'ARTIFACT_PREVIEW_TOO_LARGE'
  | 'ARTIFACT_PREVIEW_UNSUPPORTED'
  | 'ARTIFACT_PREVIEW_FAILED';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    cloudTasks: CloudTaskErrorCode;
  }
}

/** The error of every cloud task service. Pages choose their text by `cloudErrorCode` in its details. */
export class CloudTaskError extends CodedError {
  declare readonly code: CloudTaskErrorCode;
  declare readonly trpcDetails: ErrorDetails;

  constructor(code: CloudTaskErrorCode, details: ErrorDetails = {}) {
    super(code, { details: { ...details, cloudErrorCode: code } });
  }
}
