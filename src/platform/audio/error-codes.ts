export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    audio:
      | 'ASR_AUDIO_ASSET_TOO_LARGE'
      | 'ASR_AUDIO_ASSET_UNAVAILABLE'
      | 'AUDIO_BACKPRESSURE'
      | 'AUDIO_CODEC'
      | 'AUDIO_INPUT'
      | 'AUDIO_LOAD'
      | 'AUDIO_STATE';
  }
}
