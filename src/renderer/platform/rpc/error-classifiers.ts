import { CancelledError } from '@tanstack/react-query';
import { TRPCClientError } from '@trpc/client';
import { errorMessage, type ErrorDetails } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** What the main process tells of a failure beside its code. */
export function readRpcErrorDetails(error: unknown): ErrorDetails | undefined {
  if (!(error instanceof TRPCClientError) || !isRecord(error.data)) return undefined;
  return isRecord(error.data.details) ? (error.data.details as ErrorDetails) : undefined;
}

/** The code that says what went wrong ("SESSION_BUSY"); undefined for a failure without one. */
export function readFailureCode(error: unknown): string | undefined {
  const message = errorMessage(error);
  const code = /^[A-Z][A-Z0-9]*(_[A-Z0-9]+)+$/.test(message) ? message : undefined;
  return readRpcErrorDetails(error)?.reason ?? code;
}

/** The main process has gone; the page can do nothing any more. */
export function isConnectionLost(error: unknown): boolean {
  return errorMessage(error) === 'RPC_CHANNEL_CLOSED';
}

/** The work was for an identity that is no longer the active one. Nobody waits for its result. */
export function isIdentityStale(error: unknown): boolean {
  return errorMessage(error) === 'IDENTITY_SCOPE_STALE';
}

/** Somebody no longer wanted the answer. */
export function isCancelled(error: unknown): boolean {
  if (error instanceof CancelledError) return true;
  const cause = error instanceof TRPCClientError ? error.cause : error;
  return cause instanceof Error && cause.name === 'AbortError';
}
