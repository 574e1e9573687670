import { errorCode } from '#shared/errors.ts';
import {
  createSdkError,
  SdkException,
  type SdkError,
  type SdkErrorCode,
} from '#shared/voice/sdk-error.ts';

/** Returns the record of a failed recorder. Details go only to the observer of the preparation. */
export function safeError(code: SdkErrorCode = 'SDK_RECORDER_ERROR'): SdkError {
  return createSdkError(code, 'recorder', '本地录音资源或音频处理失败');
}

export function configError(message: string): SdkException {
  return new SdkException(createSdkError('SDK_CONFIG_ERROR', 'client', message));
}

/** Returns the code of `error` if it is one of `kept`, and "SDK_RECORDER_ERROR" for everything else. */
export function toRecorderCode(error: unknown, kept: readonly SdkErrorCode[]): SdkErrorCode {
  const code = errorCode(error);
  if (code === 'AUDIO_BACKPRESSURE') return 'SDK_BACKPRESSURE';
  return kept.find((known) => known === code) ?? 'SDK_RECORDER_ERROR';
}
