/** The kinds of connection errors. Callers tell them apart by name, also across separately built copies. */
export type AppErrorName =
  | 'AbortError'
  | 'AgentEventError'
  | 'ConfigurationError'
  | 'ConnectionClosedError'
  | 'ConnectionStateError'
  | 'ListenerError'
  | 'ProtocolError'
  | 'ResourceLimitError'
  | 'ResponseValidationError'
  | 'TimeoutError'
  | 'ToolListChangedError'
  | 'TransportError';

export interface AppError extends Error {
  name: AppErrorName;
  /** Set on a transport failure after which the connection cannot go on. */
  fatal?: true;
}

/** Creates an error of a connection. Its message is a fixed sentence and never quotes data of the other end. */
export function appError(
  name: AppErrorName,
  message: string,
  options: { cause?: unknown; fatal?: boolean } = {},
): AppError {
  const error = new Error(message, 'cause' in options ? { cause: options.cause } : undefined);
  return Object.assign(error, { name, ...(options.fatal && { fatal: true as const }) });
}

export function isAppError(error: unknown, name: AppErrorName): error is AppError {
  return error instanceof Error && error.name === name;
}

/** Wraps a failure of the channel. The wrapper is fatal if the channel cannot carry further messages. */
export function transportError(message: string, cause: unknown): AppError {
  const isFatal =
    isAppError(cause, 'ConnectionClosedError') ||
    (cause instanceof Error && 'fatal' in cause && cause.fatal === true);
  return appError('TransportError', message, { cause, fatal: isFatal });
}

export const connectionClosed = (): AppError =>
  appError('ConnectionClosedError', 'Connection is closed');
export const requestCancelled = (): AppError => appError('AbortError', 'Request cancelled');
export const resourcesExhausted = (): AppError =>
  appError('ResourceLimitError', 'SDK communication resources exhausted');
export const messageTooLarge = (): AppError =>
  appError('ResourceLimitError', 'Message exceeds the configured byte limit');

export const RPC_INVALID_PARAMS = -32602;
export const RPC_INTERNAL_ERROR = -32603;
export const RPC_SERVER_ERROR = -32000;

/** A failure that is meant for the other end: its code, message and data cross the connection. */
export class RpcError extends Error {
  override readonly name = 'RpcError';
  readonly code: number;
  readonly data?: unknown;

  constructor(code: number, message: string, data?: unknown) {
    super(message);
    this.code = code;
    if (data !== undefined) this.data = data;
  }
}
