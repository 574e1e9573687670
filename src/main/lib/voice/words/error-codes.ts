export {};
declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    voiceWords: 'VOICE_MEMORY_ENTRY_CONFLICT';
  }
}
