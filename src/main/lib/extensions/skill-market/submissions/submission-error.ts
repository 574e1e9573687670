import { CodedError } from '#shared/errors.ts';

export type SubmissionErrorCode =
  | 'plugin_manifest_missing'
  | 'plugin_manifest_invalid'
  | 'package_size_exceeded'
  | 'invalid_submission_response';

/** A package cannot be submitted. The page shows the text of `submissionCode`. */
export class EnterprisePluginSubmissionError extends CodedError {
  readonly submissionCode: SubmissionErrorCode;
  readonly details: Readonly<Record<string, string>>;

  constructor(code: SubmissionErrorCode, details: Readonly<Record<string, string>> = {}) {
    super('SUBMISSION_PACKAGE_INVALID', {
      message: code,
      details: { ...details, kind: 'submission', code },
    });
    this.submissionCode = code;
    this.details = details;
  }
}

export function packageSizeExceeded(
  maxSize: number,
  actualSize: number,
): EnterprisePluginSubmissionError {
  return new EnterprisePluginSubmissionError('package_size_exceeded', {
    // Selects the text that the user reads.
    reason: 'SHARE_SIZE_EXCEEDED',
    errorCode: '46708',
    maxFileSizeBytes: String(maxSize),
    actualSizeBytes: String(actualSize),
  });
}
