import { DataImportDomainError, type DataImportIssue } from '#main/lib/data/imports/import-lock.ts';
import { CodedError, errorMessage, isDiskFull } from '#shared/errors.ts';

type ArchiveErrorCode = 'PACKAGE_TOO_LARGE' | 'PACKAGE_INVALID';
type DownloadErrorCode = ArchiveErrorCode | 'PACKAGE_URL_INVALID' | 'PACKAGE_DOWNLOAD_INACTIVE';
type ImportErrorCode = DownloadErrorCode | 'IMPORT_ALREADY_RUNNING' | 'IMPORT_FAILED';

/** The content of a package cannot be used. */
export class TaskPackageArchiveError extends CodedError {
  declare readonly code: ArchiveErrorCode;

  constructor(code: ArchiveErrorCode, message: string, cause?: unknown) {
    super(code, { message, cause });
  }
}

/** A package could not be fetched. */
export class TaskPackageDownloadError extends CodedError {
  declare readonly code: DownloadErrorCode;

  constructor(code: DownloadErrorCode, message: string, cause?: unknown) {
    super(code, { message, cause });
  }
}

/** The only error of an import, apart from those of the identity. */
export class TaskPackageImportError extends CodedError {
  declare readonly code: ImportErrorCode;
  /** What the data import reported. */
  readonly issue?: DataImportIssue;

  constructor(
    code: ImportErrorCode,
    message: string,
    { cause, issue }: { cause?: unknown; issue?: DataImportIssue } = {},
  ) {
    super(code, { message, cause });
    if (issue) this.issue = issue;
  }
}

export function toTaskPackageImportError(error: unknown): TaskPackageImportError {
  if (error instanceof TaskPackageImportError) return error;
  const message = errorMessage(error);
  if (error instanceof TaskPackageArchiveError || error instanceof TaskPackageDownloadError) {
    return new TaskPackageImportError(error.code, message, { cause: error });
  }
  if (error instanceof DataImportDomainError) {
    const { issue } = error;
    const isBusy = issue.code === 'IMPORT_ALREADY_RUNNING';
    const code = isBusy ? 'IMPORT_ALREADY_RUNNING' : 'IMPORT_FAILED';
    return new TaskPackageImportError(code, message, { cause: error, issue });
  }
  // Pages have a text for this one.
  const shown = isDiskFull(error) ? 'DISK_FULL' : message;
  return new TaskPackageImportError('IMPORT_FAILED', shown, { cause: error });
}

/** Returns whether the check of an operation's context still passes. */
export function isCurrent(assertCurrent: () => void): boolean {
  try {
    assertCurrent();
    return true;
  } catch {
    return false;
  }
}
