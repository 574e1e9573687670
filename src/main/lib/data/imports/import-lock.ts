import { CodedError, type ErrorCode } from '#shared/errors.ts';

/** Why data could not be imported. */
export interface DataImportIssue {
  code: ErrorCode;
  [detail: string]: unknown;
}

export class DataImportDomainError extends CodedError {
  readonly issue: DataImportIssue;

  constructor(issue: DataImportIssue, cause?: unknown) {
    super(issue.code, { cause });
    this.issue = issue;
  }
}

let isRunning = false;

/** Runs an import. Throws `IMPORT_ALREADY_RUNNING` during another one, of whatever source. */
export async function withDataImportExclusiveLock<Result>(
  task: () => Promise<Result>,
): Promise<Result> {
  if (isRunning) throw new DataImportDomainError({ code: 'IMPORT_ALREADY_RUNNING' });
  isRunning = true;
  try {
    return await task();
  } finally {
    isRunning = false;
  }
}
