export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    partners:
      | 'FLICKO_GUEST_RELEASED'
      | 'FLICKO_HOST_FILE_TOO_LARGE'
      | 'FLICKO_HOST_FILE_UNKNOWN'
      | 'FLICKO_HOST_METHOD_UNKNOWN'
      | 'FLICKO_HOST_NOT_CONNECTED'
      | 'FLICKO_HOST_SESSION_REVOKED'
      | 'FLICKO_SNAPSHOT_EMPTY'
      | 'PARTNER_NOT_CONFIGURED';
  }
}
