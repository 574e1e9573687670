export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    webSignOn:
      | 'AUTH_CONTEXT_CHANGED'
      | 'FRAME_PAGE_GONE'
      | 'SSO_COOKIE_CONFLICT_REMAINING'
      | 'SSO_COOKIE_INVALID_PROTOCOL'
      | 'SSO_COOKIE_RECOVERY_INCOMPLETE'
      | 'SSO_COOKIE_REPAIR_CONCURRENT_CHANGE'
      | 'SSO_REQUEST_ABORTED'
      | 'SSO_REQUEST_FAILED'
      | 'SSO_REQUEST_TIMED_OUT'
      | 'SSO_SIGN_IN_REQUIRED';
  }
}
