export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    inAppBrowser:
      | 'BROWSER_SESSION_INVALID'
      | 'BROWSER_SCOPE_UNAVAILABLE'
      | 'BROWSER_SCOPE_OWNED'
      | 'BROWSER_SOURCE_UNAVAILABLE'
      | 'BROWSER_SOURCE_CHANGED'
      | 'BROWSER_IDENTITY_LEASE_UNAVAILABLE'
      | 'BROWSER_DRAFT_LIFETIME_EXISTS';
  }
}
