import { CodedError } from '#shared/errors.ts';
import type { GatewayErrorCode } from './error-codes.ts';

interface GatewayFailure {
  /** The status of the called service. */
  upstreamStatus?: number;
  /** The service's own error code. */
  upstreamCode?: string;
  retryAfterMs?: number;
  /** The body of the service's answer. */
  payload?: Uint8Array;
}

/** Says why a call of the device gateway has failed. */
export class GatewayError extends CodedError {
  declare readonly code: GatewayErrorCode;
  readonly upstreamStatus: number | undefined;
  readonly upstreamCode: string | undefined;
  readonly retryAfterMs: number | undefined;
  readonly payload: Uint8Array | undefined;

  constructor(code: GatewayErrorCode, message: string, failure: GatewayFailure = {}) {
    super(code, { message });
    this.upstreamStatus = failure.upstreamStatus;
    this.upstreamCode = failure.upstreamCode;
    this.retryAfterMs = failure.retryAfterMs;
    this.payload = failure.payload;
  }
}
