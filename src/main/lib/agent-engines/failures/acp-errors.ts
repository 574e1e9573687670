import { CodedError } from '#shared/errors.ts';
import { fieldsOf, textOf } from '../events/wire-values.ts';

export const JSON_RPC_CODES = {
  invalidRequest: -32_600,
  methodNotFound: -32_601,
  invalidParams: -32_602,
  internalError: -32_603,
  authenticationRequired: -32_000,
  resourceNotFound: -32_002,
} as const;

/** An error response, received from an engine or to be sent to it. */
export class JsonRpcError extends CodedError {
  readonly method: string;
  readonly rpcCode: number | undefined;
  readonly data: unknown;

  constructor(method: string, error: unknown) {
    const { code, message, data } = fieldsOf(error);
    super('ENGINE_REQUEST_FAILED', { message: textOf(message) ?? 'ACP engine request failed' });
    this.method = method;
    this.rpcCode = Number.isSafeInteger(code) ? (code as number) : undefined;
    this.data = data;
  }
}

export type TransportReason =
  | 'stdout-closed'
  | 'stdout-error'
  | 'stdin-error'
  | 'message-too-large'
  | 'connection-closed'
  | 'health-timeout';

/** Fails a request whose response can no longer arrive. */
export class AcpTransportError extends CodedError {
  readonly method: string;
  readonly reason: TransportReason;

  constructor(message: string, method: string, reason: TransportReason) {
    super('ENGINE_TRANSPORT_FAILED', { message });
    this.method = method;
    this.reason = reason;
  }
}

/** Wraps the system's error for a program that could not be started. */
export class EngineLaunchError extends CodedError {
  constructor(cause: unknown) {
    super('ENGINE_LAUNCH_FAILED', { message: 'The engine program could not be started', cause });
  }
}

/** Stands for a prompt that got a regular response although its turn failed. */
export class AcpStopError extends CodedError {
  readonly stopReason: string;
  /** The `_meta` of the response, which may hold a failure envelope. */
  readonly data: unknown;

  constructor(stopReason: string, { message, data }: { message?: string; data?: unknown } = {}) {
    super('ENGINE_TURN_STOPPED', {
      message: message?.trim() || `The engine stopped the turn (${stopReason})`,
    });
    this.stopReason = stopReason;
    this.data = data;
  }
}
