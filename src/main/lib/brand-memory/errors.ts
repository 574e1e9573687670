import { CodedError } from '#shared/errors.ts';

export type BrandMemoryErrorCode =
  | 'cancelled'
  | 'conflict'
  | 'deferred'
  | 'readFailed'
  | 'saveFailed'
  | 'source-snapshot-save-failed'
  | 'invalid-maintenance-offset';
type InputErrorCode = 'invalid-incremental-window' | 'invalid-index-window';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    brandMemory:
      | BrandMemoryErrorCode
      | InputErrorCode
      | 'BRAND_MODEL_ATTEMPTS_EXHAUSTED'
      | 'BRAND_MODEL_MISSING'
      | 'invalidImage';
  }
}

export class BrandMemoryDataError extends CodedError {
  declare readonly code: BrandMemoryErrorCode;

  constructor(code: BrandMemoryErrorCode, options?: { cause?: unknown }) {
    super(code, options);
  }
}

/** Reports an upload that is not the picture that it claims to be. */
export class BrandDataError extends CodedError {
  constructor(code: 'invalidImage') {
    super(code);
  }
}

/** Reports a window that is too small for the model's input. */
export class BrandInputTooLarge extends CodedError {
  constructor(code: InputErrorCode) {
    super(code);
  }
}

export class BrandModelAttemptsExhausted extends CodedError {
  constructor(cause: unknown) {
    super('BRAND_MODEL_ATTEMPTS_EXHAUSTED', { cause });
  }
}

/** Reports that only the practice model is there, whose answers must never become memory. */
export class BrandModelMissing extends CodedError {
  constructor() {
    super('BRAND_MODEL_MISSING');
  }
}
