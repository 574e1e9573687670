import { assertBatchInteger, BatchError } from './batch-errors.ts';

/** Limits how much memory the steps of a large operation use at the same time. */
export class BatchCapacityBudget {
  readonly capacityBytes: number;
  #reserved = 0;

  constructor(capacityBytes: number) {
    assertBatchInteger(capacityBytes);
    this.capacityBytes = capacityBytes;
  }

  /** Reserves a part of the budget. Throws `BATCH_CAPACITY_EXCEEDED` if less is free. */
  acquireSync(bytes: number): BatchWorkspace {
    assertBatchInteger(bytes);
    if (bytes > this.capacityBytes - this.#reserved) throw exceeded(bytes, this.#free);
    return this.#open(bytes, false);
  }

  /** Reserves the whole budget for a workspace in which one item may be larger than the budget. */
  acquireExclusiveSync(): BatchWorkspace {
    if (this.#reserved > 0) throw exceeded(this.capacityBytes, this.#free);
    return this.#open(this.capacityBytes, true);
  }

  snapshot(): { reservedBytes: number } {
    return { reservedBytes: this.#reserved };
  }

  get #free(): number {
    return this.capacityBytes - this.#reserved;
  }

  #open(bytes: number, allowOversizedItem: boolean): BatchWorkspace {
    this.#reserved += bytes;
    return new BatchWorkspace(bytes, allowOversizedItem, () => (this.#reserved -= bytes));
  }
}

/** The memory of one step. Everything that is reserved in it must be released before it. */
export class BatchWorkspace {
  readonly capacityBytes: number;
  readonly allowOversizedItem: boolean;
  readonly #giveBack: () => void;
  #used = 0;
  #isReleased = false;

  constructor(capacityBytes: number, allowOversizedItem: boolean, giveBack: () => void) {
    this.capacityBytes = capacityBytes;
    this.allowOversizedItem = allowOversizedItem;
    this.#giveBack = giveBack;
  }

  get freeBytes(): number {
    return this.allowOversizedItem ? Infinity : this.capacityBytes - this.#used;
  }

  reserve(bytes: number): { readonly bytes: number; release(): void } {
    assertBatchInteger(bytes, true);
    if (this.#isReleased) throw new BatchError('BATCH_WORKSPACE_RELEASED');
    if (bytes > this.freeBytes) throw exceeded(bytes, this.freeBytes);
    assertBatchInteger(this.#used + bytes, true);
    this.#used += bytes;
    let isHeld = true;
    return {
      bytes,
      release: () => {
        if (isHeld) this.#used -= bytes;
        isHeld = false;
      },
    };
  }

  release(): void {
    if (this.#isReleased) return;
    if (this.#used > 0) throw new BatchError('BATCH_WORKSPACE_IN_USE');
    this.#isReleased = true;
    this.#giveBack();
  }
}

function exceeded(requested: number, available: number): BatchError {
  return new BatchError('BATCH_CAPACITY_EXCEEDED', { requested, available });
}
