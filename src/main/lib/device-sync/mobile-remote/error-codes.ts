export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    mobileRemote: 'ARTIFACT_TRANSFER_FAILED' | 'REMOTE_ACCESS_FORBIDDEN';
  }
}
