export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    voiceSession:
      | 'SPEECH_NOT_HEARD'
      | 'ASR_CAPTURE_CANCELLED'
      | 'ASR_NATIVE_ALREADY_CLAIMED'
      | 'ASR_NATIVE_STOP_FAILED'
      | 'ASR_NATIVE_INVALID_STOP_REPORT';
  }
}
