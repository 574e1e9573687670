export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    voiceNative:
      | 'ASR_NATIVE_INVALID_ARGUMENT'
      | 'ASR_NATIVE_UNAVAILABLE'
      /** The capture has ended, or its page, its identity or the connection has changed. */
      | 'ASR_NATIVE_STALE'
      | 'ASR_NATIVE_INVALID_OBSERVATION_TIME'
      | 'ASR_CAPTURE_NOT_STARTED'
      | 'ASR_NATIVE_CAPTURE_FAILED'
      | 'KXAUDIO_HOST_SIGNATURE_REQUIRED'
      | 'KXAUDIO_SIGNATURE_ABORTED';
  }
}
