import { CodedError } from '../errors.ts';

export const sdkErrorCodes = [
  'SDK_CONFIG_ERROR',
  'SDK_BUSY',
  /** The previous recording has not released its resources yet. */
  'SDK_RESOURCE_BUSY',
  'SDK_EMPTY_AUDIO',
  'SDK_PROTOCOL_ERROR',
  'SDK_COMMIT_REJECTED',
  /** Audio comes faster than it can be sent. */
  'SDK_BACKPRESSURE',
  'SDK_INBOUND_BACKPRESSURE',
  'SDK_CONNECTION_LOST',
  'SDK_TIMEOUT',
  'SDK_RECORDER_ERROR',
  'SDK_CHANNEL_ERROR',
  'SDK_SERVER_ERROR',
  'SDK_UNKNOWN',
] as const;
export type SdkErrorCode = (typeof sdkErrorCodes)[number];

/** Says why a recognition task has failed. */
export interface SdkError {
  readonly code: SdkErrorCode;
  readonly origin: 'client' | 'recorder' | 'channel';
  readonly message: string;
  /** The recognition service's own error code. */
  readonly serverCode?: string;
  readonly retryable: false;
}

export class SdkException extends CodedError {
  declare readonly code: SdkErrorCode;
  readonly error: SdkError;

  constructor(error: SdkError) {
    super(error.code, { message: error.message });
    this.error = error;
  }
}

export function createSdkError(
  code: SdkErrorCode,
  origin: SdkError['origin'],
  message: string,
  serverCode?: string,
): SdkError {
  return Object.freeze({
    code,
    origin,
    message,
    ...(serverCode !== undefined && { serverCode }),
    retryable: false,
  });
}
