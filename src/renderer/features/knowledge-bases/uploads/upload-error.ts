import { CodedError } from '#shared/errors.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

type Reason = 'unsupported' | 'too-large' | 'unavailable' | 'no-files' | 'archive' | 'transfer';

/** A failure to upload, with the reason that the user reads. The message is for logs. */
export class UploadError extends CodedError {
  readonly reason: Reason;

  constructor(reason: Reason, message: string) {
    super('KNOWLEDGE_UPLOAD_FAILED', { message });
    this.reason = reason;
  }
}

export function uploadFailureKey(error: unknown): LabelKey {
  const reason = error instanceof UploadError ? error.reason : 'transfer';
  return `knowledgeBase.uploadFailure.${reason}`;
}
