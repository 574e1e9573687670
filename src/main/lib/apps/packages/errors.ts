import { CodedError } from '#shared/errors.ts';

export type AppPackageErrorCode =
  | 'APP_PACKAGE_ALREADY_INSTALLED'
  | 'APP_PACKAGE_ARCHIVE_INVALID'
  | 'APP_PACKAGE_ARCHIVE_LIMIT_EXCEEDED'
  | 'APP_PACKAGE_CANCELLED'
  | 'APP_PACKAGE_CONFLICT'
  | 'APP_PACKAGE_DECLARED_ARTIFACT_MISSING'
  | 'APP_PACKAGE_INVALID'
  | 'APP_PACKAGE_MANIFEST_INVALID'
  | 'APP_PACKAGE_MANIFEST_MISSING'
  | 'APP_PACKAGE_NOT_FOUND'
  | 'APP_PACKAGE_NOT_INSTALLED'
  | 'APP_PACKAGE_OPERATION_FAILED'
  | 'APP_PACKAGE_PROTECTED'
  | 'APP_PACKAGE_RECOVERY_REQUIRED'
  | 'APP_PACKAGE_ROOT_NOT_MANAGED'
  | 'APP_PACKAGE_STAGE_EXPIRED'
  | 'APP_PACKAGE_STATE_CORRUPTED'
  | 'APP_PACKAGE_STORE_IO_FAILED'
  | 'APP_PACKAGE_UNSAFE_ENTRY';

/** What was done with the package when it failed. */
export type AppPackagePhase = 'inspect' | 'state' | 'recover' | 'install';

export interface AppPackageErrorDetails {
  /** The exceeded package limit. */
  limit?: string;
  /** The key path in the manifest, such as "runtime.service.entry". */
  field?: string;
  /** The archive entry or the file of the package. */
  packagePath?: string;
  [name: string]: unknown;
}

interface AppPackageErrorOptions {
  details?: AppPackageErrorDetails;
  cause?: unknown;
}

/** Reports why a package was not accepted. The message names the fault; pages choose their text by the code. */
export class AppPackageError extends CodedError {
  declare readonly code: AppPackageErrorCode;
  readonly phase: AppPackagePhase;
  readonly details: AppPackageErrorDetails;

  constructor(
    code: AppPackageErrorCode,
    phase: AppPackagePhase,
    message: string,
    { details = {}, ...options }: AppPackageErrorOptions = {},
  ) {
    super(code, { message, details: { reason: code, phase, ...details }, ...options });
    this.phase = phase;
    this.details = details;
  }
}
