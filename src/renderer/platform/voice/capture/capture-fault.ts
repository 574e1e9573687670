import { CodedError } from '#shared/errors.ts';

type CaptureFaultCode = 'MICROPHONE_DISCONNECTED' | 'SDK_BACKPRESSURE' | 'SDK_RECORDER_ERROR';

/** A capture that failed: on invalid input, on a call out of order, or because a limit was reached. */
export class CaptureFault extends CodedError {
  constructor(code: CaptureFaultCode = 'SDK_RECORDER_ERROR') {
    super(code);
  }
}
