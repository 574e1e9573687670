import { AgentCapabilityError } from '#shared/apps/errors.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import { AppPackageError, type AppPackageErrorCode } from '../errors.ts';

export type PackageManagementErrorCode = Extract<
  AppPackageErrorCode,
  | 'APP_PACKAGE_INVALID'
  | 'APP_PACKAGE_STAGE_EXPIRED'
  | 'APP_PACKAGE_OPERATION_FAILED'
  | 'APP_PACKAGE_NOT_FOUND'
  | 'APP_PACKAGE_CONFLICT'
  | 'APP_PACKAGE_CANCELLED'
  | 'APP_PACKAGE_PROTECTED'
>;

/** Reports why a package could not be staged, installed or removed. */
export class NkappPackageManagementError extends CodedError {
  declare readonly code: PackageManagementErrorCode;

  constructor(code: PackageManagementErrorCode, message: string, options?: { cause?: unknown }) {
    super(code, { message, ...options });
  }
}

export function packageInvalid(message: string, cause?: unknown): NkappPackageManagementError {
  return new NkappPackageManagementError(
    'APP_PACKAGE_INVALID',
    message,
    cause === undefined ? undefined : { cause },
  );
}

/** Returns whether an application was refused because it does not run on this version of the product. */
export function isCompatibilityError(error: unknown): boolean {
  return (
    isRecord(error) &&
    typeof error.compatibilityReason === 'string' &&
    error.compatibilityReason.startsWith('RUNTIME_')
  );
}

/** Returns the error that callers see for a failed installation or removal. It keeps the original one as its cause. */
export function mapMutationError(cause: unknown): Error {
  if (cause instanceof AgentCapabilityError || cause instanceof NkappPackageManagementError) {
    return cause;
  }
  const map = (code: PackageManagementErrorCode, message: string) =>
    new NkappPackageManagementError(code, message, { cause });
  const message = errorMessage(cause);
  if (message === 'origin-install-cancelled') return map('APP_PACKAGE_CANCELLED', message);
  if (isCompatibilityError(cause)) return map('APP_PACKAGE_INVALID', message);
  if (isRefusedPackage(cause)) return packageInvalid(message, cause);
  if (hasErrorCode(cause, 'APP_PACKAGE_PROTECTED')) return map('APP_PACKAGE_PROTECTED', message);
  if (hasErrorCode(cause, 'APP_PACKAGE_ALREADY_INSTALLED')) {
    return map('APP_PACKAGE_CONFLICT', 'The NKAPP is already installed');
  }
  if (hasErrorCode(cause, 'APP_PACKAGE_NOT_INSTALLED')) {
    return map('APP_PACKAGE_NOT_FOUND', 'The NKAPP is not installed');
  }
  return map('APP_PACKAGE_OPERATION_FAILED', 'The NKAPP package operation failed');
}

/** Returns the error that callers see for a package that was not accepted. Other failures stay as they are. */
export function mapInspectionError(error: unknown): unknown {
  return isRefusedPackage(error) ? packageInvalid(errorMessage(error), error) : error;
}

function isRefusedPackage(error: unknown): boolean {
  return error instanceof AppPackageError && error.phase === 'inspect';
}
