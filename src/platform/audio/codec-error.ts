import { CodedError } from '#shared/errors.ts';
import type { AudioCodecErrorCode } from './types.ts';

/** The only error that codecs, streams, inspectors and audio workers throw. */
export class AudioCodecError extends CodedError {
  declare readonly code: AudioCodecErrorCode;

  constructor(code: AudioCodecErrorCode, message: string, cause?: unknown) {
    super(code, { message, ...(cause !== undefined && { cause }) });
    // Pages are minified, which shortens the names of classes.
    this.name = 'AudioCodecError';
  }
}
