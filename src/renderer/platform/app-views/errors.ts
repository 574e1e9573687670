import { RPC_SERVER_ERROR, RpcError } from '#shared/embedded-apps/errors.ts';
import { CodedError, errorCode, type ErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** A failure between a page and a view. The view receives its code and details. */
export class AppViewError extends CodedError {
  readonly details?: { readonly reason: string };

  constructor(code: ErrorCode, message: string, reason?: string) {
    super(code, { message });
    if (reason !== undefined) this.details = { reason };
  }
}

/** Reports that a request belonged to a binding that has been replaced. The view may repeat it. */
export function bindingChanged(message: string): AppViewError {
  return new AppViewError('INVOCATION_CANCELLED', message, 'binding-reset');
}

/** Creates an error whose code the view finds in `data.code`. */
export function viewError(code: string, message: string): RpcError {
  return new RpcError(RPC_SERVER_ERROR, message, { code });
}

/** Returns the error that a view receives. The message of an unexpected one stays in this page. */
export function toViewError(error: unknown): unknown {
  if (!(error instanceof CodedError)) return error;
  const details = error instanceof AppViewError ? error.details : undefined;
  return new RpcError(RPC_SERVER_ERROR, error.message, { code: error.code, ...details });
}

const knownNames = [
  'AbortError',
  'AppViewError',
  'ConfigurationError',
  'ConnectionClosedError',
  'ConnectionStateError',
  'ProtocolError',
  'ResourceLimitError',
  'RpcError',
  'TimeoutError',
  'TransportError',
  'TypeError',
];

const knownCodes = [
  'APP_CHANNEL_CLOSED',
  'BINDING_REFRESH_FAILED',
  'CANCELLED',
  'CAPABILITY_TIMEOUT',
  'CAPABILITY_UNSUPPORTED',
  'HANDLER_FAILED',
  'INPUT_UNAVAILABLE',
  'INVALID_INPUT',
  'INVOCATION_CANCELLED',
  'INVOCATION_TIMEOUT',
  'NOT_FOUND',
  'PERMISSION_DENIED',
  'ROUTE_FORBIDDEN',
  'STORAGE_CORRUPTED',
  'TARGET_INVALID',
  'VERSION_CONFLICT',
  'WORKER_EXITED',
];
const knownNumbers = [-32_000, -32_602, -32_603];

/** Describes a failure for the log. A view controls its errors, so none of their text is repeated. */
export function classifyFailure(error: unknown): { errorName: string; errorCode: string } {
  try {
    const { name, code, data } = (isRecord(error) ? error : {}) as Record<string, unknown>;
    const textCode = isRecord(data) && typeof data.code === 'string' ? data.code : errorCode(error);
    const numbered = knownNumbers.find((known) => known === code);
    return {
      errorName: knownNames.find((known) => known === name) ?? 'OTHER',
      errorCode:
        knownCodes.find((known) => known === textCode) ?? numbered?.toString() ?? 'UNKNOWN',
    };
  } catch {
    return { errorName: 'OTHER', errorCode: 'UNKNOWN' };
  }
}
