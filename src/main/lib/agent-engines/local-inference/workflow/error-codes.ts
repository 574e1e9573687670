declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    localInferenceWorkflow:
      | 'DEVICE_PROBE_FAILED'
      | 'LOCAL_ARTIFACTS_MISSING'
      | 'LOCAL_PREPARATION_FAILED'
      | 'LOCAL_RUNTIME_BUSY'
      | 'LOCAL_RUNTIME_EXITED'
      | 'LOCAL_RUNTIME_START_FAILED'
      | 'LOCAL_RUNTIME_STOP_FAILED';
  }
}

export {};
