export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    siteCredentials:
      | 'SITE_CREDENTIAL_REFUSED'
      | 'SITE_CREDENTIAL_STALE'
      | 'SITE_CREDENTIAL_UNAVAILABLE';
  }
}
