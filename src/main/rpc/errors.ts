import { TRPCError } from '@trpc/server';
import type { TRPC_ERROR_CODE_KEY } from '@trpc/server/rpc';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { reportDatabaseFailure } from '#main/lib/data/db/damage.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorCode, type ErrorDetails } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { readStaleContextDiagnostic } from './stale-context.ts';

const log = createCategoryLogger('Rpc');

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
  const diagnostic = readStaleContextDiagnostic(error);
  if (!details && !diagnostic) return shape;
  return {
    ...shape,
    data: { ...shape.data, details: { ...details, ...(diagnostic && { diagnostic }) } },
  };
}

const identityErrorCodes: Record<string, TRPC_ERROR_CODE_KEY> = {
  IDENTITY_REQUIRED: 'UNAUTHORIZED',
  IDENTITY_ACCESS_DENIED: 'FORBIDDEN',
  IDENTITY_OWNER_MISMATCH: 'FORBIDDEN',
  IDENTITY_SCOPE_STALE: 'CONFLICT',
};

/** Of the database and of files. */
const diskFullCodes = ['SQLITE_FULL', 'ENOSPC'];

/**
 * Passes a failure on. What pages tell people apart gets its own code; what nobody foresaw is kept in the
 * log, since the page is told only that it happened.
 */
export function passFailureOn(error: unknown, path: string): never {
  const cause = error instanceof TRPCError ? error.cause : error;
  if (reportDatabaseFailure(cause)) {
    log.error('The database is damaged', cause);
    throw new TRPCError({ code: 'INTERNAL_SERVER_ERROR', message: 'DATABASE_DAMAGED', cause });
  }
  if (diskFullCodes.includes(errorCode(cause) ?? '')) {
    log.error('The disk is full', { path });
    throw new TRPCError({ code: 'INTERNAL_SERVER_ERROR', message: 'DISK_FULL', cause });
  }
  if (cause !== undefined && !(cause instanceof CodedError))
    log.error('A call of a page failed', { path, cause });
  localIdentityTrpcError(error);
}

function localIdentityTrpcError(error: unknown): never {
  const cause = error instanceof TRPCError ? error.cause : error;
  if (!(cause instanceof LocalIdentityError)) throw error;
  const code = identityErrorCodes[cause.code] ?? 'PRECONDITION_FAILED';
  throw new TRPCError({ code, message: cause.code, cause });
}
