export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    diagnosticArchive:
      | 'COMMAND_CONFLICT'
      | 'LOCAL_ACCEPTANCE_EXPIRED'
      | 'PERSISTENCE_UNAVAILABLE'
      | 'PREPARATION_FAILED'
      | 'PREPARATION_RETRY_EXHAUSTED'
      | 'REMOTE_LOG_REQUEST_CONFLICT'
      | 'REMOTE_LOG_REQUEST_EXPIRED'
      | 'SELECTIVE_DIAGNOSTIC_TOO_LARGE';
  }
}
