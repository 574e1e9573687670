export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    embeddedAppResources:
      | 'CONNECTOR_NOT_CONFIGURABLE'
      | 'INVALID_PARAMS'
      | 'REJECTED_BY_USER'
      | 'SHARE_FAILED'
      | 'TOO_MANY_QUESTIONS';
  }
}
