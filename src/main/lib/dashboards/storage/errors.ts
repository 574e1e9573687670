import * as z from 'zod';
import { ContainedReadError } from '#main/lib/system/contained-files.ts';
import { CodedError, errorCode } from '#shared/errors.ts';
import type { DashboardStorageCode } from './types.ts';

type DashboardErrorCode = 'invalidArtifact' | 'readFailed' | 'notFound' | 'conflict' | 'disabled';

/** Says which file of a dashboard is wrong, and what it has to be. */
export interface DashboardDiagnostic {
  file: string;
  message: string;
  expectation: string;
}

/** A failure that the application handles. */
export class DashboardError extends CodedError {
  declare readonly code: DashboardErrorCode;
  readonly diagnostic: DashboardDiagnostic | undefined;

  constructor(
    code: DashboardErrorCode,
    options: { diagnostic?: DashboardDiagnostic; message?: string; cause?: unknown } = {},
  ) {
    const { diagnostic, cause } = options;
    const message = options.message ?? (diagnostic && `${diagnostic.file}: ${diagnostic.message}`);
    super(code, { message, details: diagnostic && { ...diagnostic }, cause });
    this.diagnostic = diagnostic;
  }
}

/** A failure that the agent reads and can often correct. */
export class DashboardStorageError extends CodedError {
  declare readonly code: DashboardStorageCode;

  constructor(code: DashboardStorageCode, message: string, cause?: unknown) {
    super(code, { message, cause });
  }

  /** Whether another call can succeed, with other arguments or after a step that the message names. */
  get isRecoverable(): boolean {
    return this.code !== 'not_found' && this.code !== 'invalid_registry';
  }
}

/** Returns the error as users learn of it. */
export function toDashboardError(error: unknown): DashboardError {
  if (error instanceof DashboardError) return error;
  const isInvalid =
    error instanceof z.ZodError ||
    error instanceof SyntaxError ||
    error instanceof ContainedReadError ||
    errorCode(error) === 'ENOENT';
  return new DashboardError(isInvalid ? 'invalidArtifact' : 'readFailed', { cause: error });
}
