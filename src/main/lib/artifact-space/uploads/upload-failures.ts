import {
  resolveArtifactUploadErrorReason,
  type UploadErrorReason,
} from '#shared/artifact-space/uploads.ts';
import { CodedError, type ErrorCode, errorCode, hasErrorCode } from '#shared/errors.ts';
import { ArtifactApiError } from '../artifact-api-error.ts';

/** The store may or may not have completed the upload. */
export const UNCERTAIN = 'UPLOAD_RESULT_UNCERTAIN';

/** Reports that the store's result does not describe what was sent. */
export class LocalArtifactFailure extends CodedError {
  constructor(message: string) {
    super('INVALID_RESPONSE', { message });
  }
}

/** Passes the failure of a transfer on to its job. */
export class UploadFailure extends CodedError {
  readonly reason: UploadErrorReason | undefined;

  constructor(code: string, reason?: UploadErrorReason) {
    super(code as ErrorCode);
    this.reason = reason;
  }
}

export function describeUploadError(error: unknown): { code: string; reason: UploadErrorReason } {
  const given = errorCode(error) ?? '';
  const code = /^[A-Z0-9_]{1,128}$/.test(given) ? given : 'UPLOAD_FAILED';
  if (error instanceof UploadFailure && error.reason) return { code, reason: error.reason };
  if (hasErrorCode(error, 'API_UNREACHABLE')) return { code, reason: 'network' };
  return {
    code,
    reason: resolveArtifactUploadErrorReason(
      code,
      error instanceof ArtifactApiError ? error.status : undefined,
    ),
  };
}
