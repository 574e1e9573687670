import { CodedError } from '#shared/errors.ts';

/** Reports that a size-limited operation exceeded a limit or that its source changed. */
export class BatchError extends CodedError {
  /** The actual and the allowed sizes, if they explain the failure. */
  readonly sizes: unknown;

  constructor(code: `BATCH_${string}`, sizes?: unknown) {
    super(code);
    this.sizes = sizes;
  }
}

export function assertBatchInteger(value: number, allowZero = false): void {
  const isValid = Number.isSafeInteger(value) && value >= (allowZero ? 0 : 1);
  if (!isValid) throw new BatchError('BATCH_INVALID_LIMIT');
}
