import { TRPCError } from '@trpc/server';
import type { TRPC_ERROR_CODE_KEY } from '@trpc/server/rpc';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { ErrorDetails } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

/** The details that an error or one of its causes has for the page. */
export function readTrpcErrorDetails(error: unknown): ErrorDetails | undefined {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    if (isRecord(level.trpcDetails)) return level.trpcDetails as ErrorDetails;
    seen.add(level);
  }
  return undefined;
}

/** What a page learns of a failure: message, code and the details meant for it. */
export function errorFormatter<Shape extends { data: object }>({
  shape,
  error,
}: {
  shape: Shape;
  error: TRPCError;
}): Shape & { data: { details?: ErrorDetails } } {
  const details = readTrpcErrorDetails(error);
  return details ? { ...shape, data: { ...shape.data, details } } : shape;
}

const identityErrorCodes: Record<string, TRPC_ERROR_CODE_KEY> = {
  IDENTITY_REQUIRED: 'UNAUTHORIZED',
  IDENTITY_ACCESS_DENIED: 'FORBIDDEN',
  IDENTITY_OWNER_MISMATCH: 'FORBIDDEN',
  IDENTITY_SCOPE_STALE: 'CONFLICT',
};

/** Passes a failure on; one of the local identity gets the code by which pages tell what to do. */
export function localIdentityTrpcError(error: unknown): never {
  const cause = error instanceof TRPCError ? error.cause : error;
  if (!(cause instanceof LocalIdentityError)) throw error;
  const code = identityErrorCodes[cause.code] ?? 'PRECONDITION_FAILED';
  throw new TRPCError({ code, message: cause.code, cause });
}
