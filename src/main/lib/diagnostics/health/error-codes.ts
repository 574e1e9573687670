export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    applicationHealth: 'CRASH_REPORT_ANSWERED' | 'MODERATION_CREDENTIAL_UNAVAILABLE';
  }
}
