export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    voiceCapture: 'MICROPHONE_DISCONNECTED' | 'SDK_BACKPRESSURE' | 'SDK_RECORDER_ERROR';
  }
}
