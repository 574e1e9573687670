import { isPlainRecord } from '#shared/json.ts';
import {
  createSdkError,
  type SdkError,
  type SdkErrorCode,
  sdkErrorCodes,
  SdkException,
} from '#shared/voice/sdk-error.ts';
import { isServiceErrorCode } from '#shared/voice/task-messages.ts';

type Origin = SdkError['origin'];

function isSdkErrorCode(code: unknown): code is SdkErrorCode {
  return (sdkErrorCodes as readonly unknown[]).includes(code);
}

/** Returns the reason of a recorder's or a channel's failure, without what the task must not pass on. */
export function toOperationError(reason: unknown, origin: Origin): SdkError {
  const message = origin === 'recorder' ? '录音操作失败' : '任务通道操作失败';
  // Recorders report their failures as records, too.
  const isRecord = isPlainRecord(reason) && 'code' in reason;
  const known = isRecord ? (reason as Partial<SdkError>) : (reason as Partial<SdkException>)?.error;
  if (!known) {
    const code = origin === 'recorder' ? 'SDK_RECORDER_ERROR' : 'SDK_CHANNEL_ERROR';
    return createSdkError(code, origin, message);
  }
  const { code, serverCode } = known;
  const passedCode = isServiceErrorCode(serverCode) ? serverCode : undefined;
  return createSdkError(isSdkErrorCode(code) ? code : 'SDK_UNKNOWN', origin, message, passedCode);
}

export function toThrownError(error: unknown): SdkError {
  if (error instanceof SdkException) return error.error;
  return createSdkError('SDK_UNKNOWN', 'client', 'A step of the task has failed');
}

export function toServiceError({ code }: { code: string }): SdkError {
  const known = isServiceErrorCode(code) ? code : undefined;
  const message = 'The service has ended the task';
  if (code === 'BUSY') return createSdkError('SDK_BUSY', 'channel', message, known);
  const isRejected = code === 'COMMIT_REJECTED';
  const own = isRejected ? 'SDK_COMMIT_REJECTED' : 'SDK_SERVER_ERROR';
  return createSdkError(own, 'channel', message, known);
}
