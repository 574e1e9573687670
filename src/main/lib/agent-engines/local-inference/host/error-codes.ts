declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    localInferenceHost: 'WINDOWS_COMMAND_FAILED';
  }
}

export {};
