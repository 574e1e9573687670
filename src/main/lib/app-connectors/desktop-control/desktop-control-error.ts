import { CodedError, type ErrorCodesByArea } from '#shared/errors.ts';

type DesktopControlErrorCode = ErrorCodesByArea['desktopControl'];

/** Tells a program that controls the application why its request has failed. */
export class DesktopControlError extends CodedError {
  constructor(code: DesktopControlErrorCode, message: string) {
    super(code, { message });
  }
}
