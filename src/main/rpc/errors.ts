import { dirname } from 'node:path';
import { TRPCError } from '@trpc/server';
import type { TRPC_ERROR_CODE_KEY } from '@trpc/server/rpc';
import * as z from 'zod';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { reportDatabaseFailure } from '#main/lib/data/db/damage.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { CodedError, errorCode, type ErrorDetails, isDiskFull } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { readStaleContextDiagnostic } from './stale-context.ts';

const log = createCategoryLogger('Rpc');
const maxValidationCodes = 8;

/** Returns the first `trpcDetails` record on the error or along its cause chain. */
export function readTrpcErrorDetails(error: unknown): ErrorDetails | undefined {
  const seen = new Set<unknown>();
  for (let level = error; isRecord(level) && !seen.has(level); level = level.cause) {
    if (isRecord(level.trpcDetails)) return level.trpcDetails as ErrorDetails;
    if (level instanceof z.ZodError) return readIssueDetails(level);
    seen.add(level);
  }
  return undefined;
}

/** Returns the details of the annotation error that a failed input validation carries, if any. */
function readIssueDetails({ issues }: z.ZodError): ErrorDetails | undefined {
  const issue = issues.find((candidate) => candidate.code === 'custom');
  return readTrpcErrorDetails(issue?.params?.annotationInputError);
}

/** Builds the error that a page receives: the message, the code and the details, but never the stack. */
export function errorFormatter<Shape extends { message: string; data: { stack?: string } }>({
  shape,
  error,
  path,
}: {
  shape: Shape;
  error: TRPCError;
  path?: string;
}): Shape & { data: { details?: ErrorDetails } } {
  const diagnostic = readStaleContextDiagnostic(error);
  const requestValidation = summarizeRequestValidation(error, path);
  const { cause } = error;
  const details = {
    // A message for developers hides the code, which selects the text that the user reads.
    ...(cause instanceof CodedError && cause.message !== cause.code && { reason: cause.code }),
    ...readTrpcErrorDetails(error),
    ...(diagnostic && { diagnostic }),
    ...(requestValidation && { requestValidation }),
  };
  const { stack: _stack, ...data } = shape.data;
  return {
    ...shape,
    message: requestValidation ? 'Personal assistant request validation failed' : shape.message,
    data: Object.keys(details).length > 0 ? { ...data, details } : data,
  };
}

/** Returns the issue codes only, because the validator's message may quote the user's request. */
function summarizeRequestValidation({ cause }: TRPCError, path?: string): string | undefined {
  if (path !== 'personalAssistant.request' || !(cause instanceof z.ZodError)) return undefined;
  const codes = new Set(cause.issues.map(({ code }) => code));
  return [...codes].slice(0, maxValidationCodes).join(', ');
}

const identityErrorCodes: Record<string, TRPC_ERROR_CODE_KEY> = {
  IDENTITY_REQUIRED: 'UNAUTHORIZED',
  IDENTITY_ACCESS_DENIED: 'FORBIDDEN',
  IDENTITY_OWNER_MISMATCH: 'FORBIDDEN',
  IDENTITY_SCOPE_STALE: 'CONFLICT',
};

/**
 * Rethrows a procedure's error, with a code of its own for failures that pages explain to the user. Unexpected
 * errors are logged here, because the page does not receive their stack.
 */
export function rethrowAsRpcError(error: unknown, path: string): never {
  const cause = error instanceof TRPCError ? error.cause : error;
  if (reportDatabaseFailure(cause)) {
    log.error('The database is damaged', cause);
    throw new TRPCError({ code: 'INTERNAL_SERVER_ERROR', message: 'DATABASE_DAMAGED', cause });
  }
  if (isDiskFull(cause)) {
    log.error('The disk is full', { path });
    throw new TRPCError({ code: 'INTERNAL_SERVER_ERROR', message: 'DISK_FULL', cause });
  }
  const folder = findForbiddenFolder(cause);
  if (folder) {
    log.error('The system forbids the use of a folder', { path, cause });
    const details = { kind: 'file-system', reason: 'FOLDER_FORBIDDEN', folder };
    throw new CodedError('FOLDER_FORBIDDEN', { details, cause });
  }
  if (cause !== undefined && !(cause instanceof CodedError))
    log.error('Failed to handle an RPC call', { path, cause });
  localIdentityTrpcError(error);
}

/** Returns the folder that the system has refused to let the application use, if that has happened. */
function findForbiddenFolder(error: unknown): string | undefined {
  const isForbidden = ['EACCES', 'EPERM', 'EROFS'].includes(errorCode(error) ?? '');
  if (!isForbidden || !isRecord(error) || typeof error.path !== 'string') return undefined;
  return dirname(error.path);
}

/** Throws the RPC error that matches a local identity error, and rethrows any other error unchanged. */
export function localIdentityTrpcError(error: unknown): never {
  const cause = error instanceof TRPCError ? error.cause : error;
  if (!(cause instanceof LocalIdentityError)) throw error;
  const code = identityErrorCodes[cause.code] ?? 'PRECONDITION_FAILED';
  throw new TRPCError({ code, message: cause.code, cause });
}
