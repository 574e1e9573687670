export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    externalLinks:
      | 'EXTERNAL_LINK_IDENTITY_CHANGED'
      | 'PENDING_ORGANIZATION_UNAVAILABLE'
      | 'PENDING_ORGANIZATION_MISMATCH'
      | 'PENDING_ORGANIZATION_STALE';
  }
}
