import { CodedError } from '#shared/errors.ts';

/** Why the extension has not read a selected page. */
export const capturePauseReasons = ['site_changed', 'stopped_by_user'] as const;
export type CapturePauseReason = (typeof capturePauseReasons)[number];

type HandoffErrorCode =
  | 'CLIENT_NOT_ACTIVE'
  | 'CAPABILITY_NOT_SUPPORTED'
  | 'CAPTURE_UNAVAILABLE'
  | 'BAD_REQUEST';

export const changedSiteMessage = 'The selected page changed site. Reselect the page.';

/** A page that the user selected cannot be read until the user does something about it. */
export class BrowserTabCaptureError extends CodedError {
  readonly reason: CapturePauseReason;

  constructor(reason: CapturePauseReason, message: string) {
    super('CAPTURE_UNAVAILABLE', { message, details: { reason } });
    this.reason = reason;
  }
}

export function createBrowserTabHandoffError(code: HandoffErrorCode, message: string): CodedError {
  return new CodedError(code, { message });
}
