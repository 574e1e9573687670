export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appModes:
      | 'UNAUTHENTICATED'
      | 'FORBIDDEN'
      | 'UNAVAILABLE'
      | 'CANCELLED'
      | 'APP_MODE_REMOTE_FAILED'
      | 'INDUSTRY_ASSET_COUNT_EXCEEDED'
      | 'INDUSTRY_ASSET_INVALID'
      | 'INDUSTRY_ASSET_TOO_LARGE'
      | 'INDUSTRY_ASSET_UNAVAILABLE'
      | 'ENTERPRISE_APP_MODE_PREFERENCE_UNSUPPORTED';
  }
}
