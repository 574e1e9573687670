export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    desktop:
      | 'DESKTOP_API_ACCESS_DENIED'
      | 'GPU_CONFIG_INVALID'
      | 'GPU_CONFIG_VERSION_UNSUPPORTED'
      | 'GPU_FILE_INVALID'
      | 'GPU_STATE_CHANGED_DURING_DEVICE_SAVE'
      | 'GPU_STATE_INVALID'
      | 'INVALID_REQUEST';
  }
}
