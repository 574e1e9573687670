export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    desktop:
      | 'GPU_CONFIG_INVALID'
      | 'GPU_CONFIG_VERSION_UNSUPPORTED'
      | 'GPU_FILE_INVALID'
      | 'GPU_STATE_INVALID';
  }
}
