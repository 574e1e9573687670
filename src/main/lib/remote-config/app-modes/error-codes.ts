export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    appModes:
      | 'UNAUTHENTICATED'
      | 'FORBIDDEN'
      | 'UNAVAILABLE'
      | 'CANCELLED'
      | 'APP_MODE_REMOTE_FAILED'
      | 'ENTERPRISE_APP_MODE_PREFERENCE_UNSUPPORTED';
  }
}
