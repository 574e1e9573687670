import { CancelledError } from '@tanstack/react-query';
import { TRPCClientError } from '@trpc/client';
import { errorMessage, type ErrorDetails } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** Returns the details that the main process attached to an error. */
export function readRpcErrorDetails(error: unknown): ErrorDetails | undefined {
  if (!(error instanceof TRPCClientError) || !isRecord(error.data)) return undefined;
  return isRecord(error.data.details) ? (error.data.details as ErrorDetails) : undefined;
}

/** Returns an error's code, such as "SESSION_BUSY", or undefined if it has none. */
export function readFailureCode(error: unknown): string | undefined {
  const message = errorMessage(error);
  const code = /^[A-Z][A-Z0-9]*(_[A-Z0-9]+)+$/.test(message) ? message : undefined;
  // Most errors put their specific code in `reason`, but some put a sentence for developers there.
  const reason = readRpcErrorDetails(error)?.reason;
  return reason !== undefined && !/\s/.test(reason) ? reason : code;
}

/** Returns whether the call failed because the main process has exited. */
export function isConnectionLost(error: unknown): boolean {
  return errorMessage(error) === 'RPC_CHANNEL_CLOSED';
}

/** Returns whether the call failed because its identity is no longer active. Such errors can be ignored. */
export function isIdentityStale(error: unknown): boolean {
  return errorMessage(error) === 'IDENTITY_SCOPE_STALE';
}

/** Returns whether the call was aborted by its caller. */
export function isCancelled(error: unknown): boolean {
  if (error instanceof CancelledError) return true;
  const cause = error instanceof TRPCClientError ? error.cause : error;
  return cause instanceof Error && cause.name === 'AbortError';
}
