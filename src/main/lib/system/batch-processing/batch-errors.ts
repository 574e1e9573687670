import { CodedError } from '#shared/errors.ts';

/** Why a bounded piece of work could not be done. */
export class BatchError extends CodedError {
  /** What was there and what was allowed, where that explains it. */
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
