export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    homeContent:
      | 'HOMEPAGE_DOWNLOAD_NOT_FOUND'
      | 'HOMEPAGE_IDENTITY_MISMATCH'
      | 'HOMEPAGE_MARKET_UNAVAILABLE'
      | 'HOMEPAGE_NOT_FOUND'
      | 'HOMEPAGE_SOURCE_CHANGED'
      | 'HOMEPAGE_UNSUPPORTED';
  }
}
