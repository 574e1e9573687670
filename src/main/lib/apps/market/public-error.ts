import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { type AppPublicErrorCode, appPublicErrorCodes } from '#shared/apps/public-errors.ts';
import { CodedError, errorMessage, hasErrorCode, isDiskFull } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import {
  isCompatibilityError,
  NkappPackageManagementError,
  type PackageManagementErrorCode,
} from '../packages/management/errors.ts';
import { HttpAppMarketplaceSourceError } from './marketplace-source.ts';

const maxDepth = 5;

const packageCodes: Partial<Record<PackageManagementErrorCode, AppPublicErrorCode>> = {
  APP_PACKAGE_CANCELLED: 'app-package-cancelled',
  APP_PACKAGE_CONFLICT: 'app-package-conflict',
  APP_PACKAGE_INVALID: 'app-package-invalid',
  APP_PACKAGE_NOT_FOUND: 'app-package-not-found',
  APP_PACKAGE_PROTECTED: 'app-package-protected',
  APP_PACKAGE_STAGE_EXPIRED: 'app-package-expired',
};

/** Reports why an application cannot be listed, installed, changed or removed. */
export class AppsError extends CodedError {
  constructor(code: AppPublicErrorCode, options?: { cause?: unknown }) {
    super(code, options);
  }
}

/** Returns the code under which pages explain the failure. It never contains anything that came from outside. */
export function publicOperationError(error: unknown): AppPublicErrorCode | 'DISK_FULL' {
  const chain: unknown[] = [];
  for (let level = error; level !== undefined && chain.length < maxDepth;) {
    chain.push(level);
    level = isRecord(level) ? level.cause : undefined;
  }
  if (chain.some(isDiskFull)) return 'DISK_FULL';
  // What the package manager refuses as invalid may be sound, but made for another version.
  if (chain.some(isCompatibilityError)) return 'app-incompatible';
  if (chain.some((level) => hasErrorCode(level, 'PACKAGE_NAME_MISLEADING'))) {
    return 'app-package-misleading';
  }
  let found: AppPublicErrorCode | undefined;
  for (const level of chain) {
    if (level instanceof NkappPackageManagementError) {
      const known = findPublicCode(errorMessage(level.cause));
      return known ?? packageCodes[level.code] ?? 'app-package-operation-failed';
    }
    const message = errorMessage(level);
    const known = findPublicCode(message);
    if (known) return known;
    if (message.startsWith('RUNTIME_')) found = 'app-incompatible';
    else if (level instanceof HttpAppMarketplaceSourceError) found ??= 'source-unavailable';
  }
  return found ?? 'app-operation-failed';
}

function findPublicCode(message: string): AppPublicErrorCode | undefined {
  return appPublicErrorCodes.find((code) => code === message);
}

/** Runs `work` for a page, which gets a public code for whatever fails. Errors of the identity stay as they are. */
export async function withPublicErrors<Result>(
  work: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if (error instanceof LocalIdentityError || error instanceof AppsError) throw error;
    const code = publicOperationError(error);
    if (code === 'DISK_FULL') throw error;
    throw new AppsError(code, { cause: error });
  }
}
