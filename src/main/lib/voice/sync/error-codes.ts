import type { AsrDevErrorCode } from '#shared/voice/asr-sdk-dev.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    voiceSync: AsrDevErrorCode;
  }
}
