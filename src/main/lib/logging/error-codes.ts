export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    logging: 'LOGGER_NOT_INITIALIZED' | 'SESSION_LOG_PATH_INVALID';
  }
}
