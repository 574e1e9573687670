import { CodedError, type ErrorCode } from '#shared/errors.ts';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    referenceKitEditing:
      | 'conflict'
      | 'denied'
      | 'invalid_input'
      | 'not_found'
      | 'save_failed'
      | 'source_denied';
  }
}

/** Says why a kit was not created. The agent reads the message. */
export class ReferenceKitCreateError extends CodedError {
  constructor(code: 'invalid_input' | 'save_failed', message: string, cause?: unknown) {
    super(code, { message, cause });
  }
}

interface EditErrorOptions {
  message?: string;
  /** Names the argument, or the place in the draft, that the agent has to correct. */
  field?: string;
  cause?: unknown;
}

/** Says why a kit was not changed. */
export class ReferenceKitEditError extends CodedError {
  readonly field: string | undefined;

  constructor(code: ErrorCode, { message, field, cause }: EditErrorOptions = {}) {
    super(code, { message, cause });
    this.field = field;
  }
}
