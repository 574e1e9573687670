declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    localInferenceArtifacts:
      | 'LOCAL_ARTIFACT_DOWNLOAD_FAILED'
      | 'LOCAL_ARTIFACT_REFUSED'
      | 'LOCAL_MODEL_SOURCE_INVALID'
      | 'LOCAL_RUNTIME_UPDATE_FAILED';
  }
}

export {};
