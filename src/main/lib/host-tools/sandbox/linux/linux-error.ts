import { CodedError } from '#shared/errors.ts';

export type VzxLinuxErrorCode =
  | 'VZX_LINUX_BWRAP_UNAVAILABLE'
  | 'VZX_LINUX_USERNS_UNAVAILABLE'
  | 'VZX_LINUX_PATH_ESCAPE'
  | 'VZX_LINUX_PROTOCOL_MISMATCH'
  | 'VZX_LINUX_RESOURCE_INTEGRITY_FAILED';

interface Payload {
  code: VzxLinuxErrorCode;
  /** The stage in which the error arose. */
  phase: 'prepare' | 'policy' | 'runtime' | 'ipc';
  message: string;
  retryable: boolean;
  details?: Record<string, unknown>;
}

export class VzxLinuxError extends CodedError {
  override readonly name = 'VzxLinuxError';
  declare readonly code: VzxLinuxErrorCode;
  readonly phase: Payload['phase'];
  readonly retryable: boolean;
  readonly details?: Payload['details'];

  constructor(
    code: VzxLinuxErrorCode,
    options: Omit<Payload, 'code' | 'retryable'> & { retryable?: boolean; cause?: unknown },
  ) {
    super(code, { message: options.message, cause: options.cause });
    this.phase = options.phase;
    this.retryable = options.retryable ?? false;
    this.details = options.details;
  }

  toPayload(): Payload {
    const { code, phase, message, retryable, details } = this;
    return { code, phase, message, retryable, ...(details && { details }) };
  }
}
