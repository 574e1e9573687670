export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    confinedWorker:
      | 'CONFINEMENT_UNAVAILABLE'
      | 'HANDLER_FAILED'
      | 'INVOCATION_TIMEOUT'
      | 'MESSAGE_TOO_LARGE'
      | 'TOO_MANY_REQUESTS'
      | 'WORKER_EXITED';
  }
}
