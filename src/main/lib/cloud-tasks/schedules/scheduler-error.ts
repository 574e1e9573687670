import { CodedError } from '#shared/errors.ts';

type SchedulerErrorCode =
  /** What the call had captured at its start is no longer current. */
  | 'STALE_CONTEXT'
  /** The window is not registered, or the task belongs to somebody else. */
  | 'FORBIDDEN'
  /** The window has reloaded, or the call was aborted. */
  | 'ABORTED'
  | 'IDENTITY_NOT_READY'
  | 'AUTH_REQUIRED'
  | 'NETWORK_UNAVAILABLE'
  | 'CAPABILITY_UNAVAILABLE'
  | 'CAPACITY_EXCEEDED'
  | 'CONFLICT'
  | 'NOT_FOUND'
  | 'OPERATION_EXPIRED'
  | 'TASK_BUSY'
  | 'PROTOCOL_UNSUPPORTED'
  /** The instructions mention a skill or connector that tasks in the background cannot use. */
  | 'RESOURCE_UNAVAILABLE';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    cloudSchedules: SchedulerErrorCode;
  }
}

export class SchedulerError extends CodedError {
  declare readonly code: SchedulerErrorCode;
  /** The HTTP status, if the scheduler has answered. */
  readonly status?: number;

  constructor(code: SchedulerErrorCode, status?: number, reason?: string) {
    super(code, { details: { kind: 'cloud-scheduler', reason, status } });
    this.status = status;
  }
}
