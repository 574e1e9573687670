import { CodedError, type ErrorCode } from '#shared/errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    // The page service spells its codes this way, and ours pass through the same error.
    pages:
      | 'custom-certificate-invalid'
      | 'desktop-session-report-failed'
      | 'invalid-pages-publish-directory'
      | 'page-confirmation-invalid'
      | 'page-deletion-in-progress'
      | 'page-mode-mismatch'
      | 'page-not-found'
      | 'page-request-failed'
      | 'page-session-mismatch'
      | 'pages-session-management-unavailable'
      | 'pages-unavailable'
      | 'work-session-not-found';
  }
}

export class PageServiceError extends CodedError {
  /** The HTTP status of the service's answer, or the one that fits a failure of our own. */
  readonly status: number;

  constructor(message: string, status: number, code: ErrorCode = 'page-request-failed') {
    super(code, { message, details: { kind: 'pages', reason: code } });
    this.status = status;
  }
}

export function hasStatus(error: unknown, status: number): boolean {
  return error instanceof PageServiceError && error.status === status;
}

export function deletionInProgressError(): PageServiceError {
  return new PageServiceError('The page is being deleted', 409, 'page-deletion-in-progress');
}
