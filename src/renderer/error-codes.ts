export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    renderer: 'COMMAND_UNKNOWN' | 'IDENTITY_REQUIRED' | 'REMOTE_CONTROL_UNAVAILABLE';
  }
}
