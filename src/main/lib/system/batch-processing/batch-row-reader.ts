import { BatchCapacityBudget, type BatchWorkspace } from './capacity-budget.ts';
import { BatchError } from './batch-errors.ts';

export interface BatchLimits {
  /** The memory that the rows of one batch may take. */
  maxWorkspaceBytes: number;
  /** Whether a single row may be larger than that. It then forms a batch of its own. */
  allowOversizedItem: boolean;
}

/** Reads rows in key order. `next` returns undefined at the end, and never an empty batch. */
export interface BatchSource<Row> {
  next(limits: BatchLimits, workspace: BatchWorkspace): { rows: readonly Row[] } | undefined;
  close(): void;
}

/** Reads tables of any size with bounded memory. */
export class BatchRowReader {
  readonly #assertCurrent: () => void;
  readonly #limits: BatchLimits;
  readonly #budget: BatchCapacityBudget;

  constructor(assertCurrent: () => void, limits: BatchLimits) {
    this.#assertCurrent = assertCurrent;
    this.#limits = limits;
    this.#budget = new BatchCapacityBudget(limits.maxWorkspaceBytes);
  }

  *read<Row>(openSource: () => BatchSource<Row>): Generator<Row, void> {
    this.#assertCurrent();
    const { allowOversizedItem, maxWorkspaceBytes } = this.#limits;
    const workspace = allowOversizedItem
      ? this.#budget.acquireExclusiveSync()
      : this.#budget.acquireSync(maxWorkspaceBytes);
    let source: BatchSource<Row> | undefined;
    try {
      source = openSource();
      for (;;) {
        this.#assertCurrent();
        const batch = source.next(this.#limits, workspace);
        if (!batch) return;
        if (batch.rows.length === 0) throw new BatchError('BATCH_NO_PROGRESS');
        yield* batch.rows;
      }
    } finally {
      source?.close();
      workspace.release();
    }
  }
}

interface KeysetQueries<Row> {
  /** Returns, in key order, the keys after `after` and the estimated sizes of their rows. */
  readSizes: (after: string | number | null) => readonly { key: string | number; bytes: number }[];
  /** Returns the rows after `after` up to and including `last`. */
  readRows: (after: string | number | null, last: string | number) => readonly Row[];
  close?: () => void;
}

/** Creates a source that reads as many rows at a time as fit the workspace. */
export function keysetSource<Row>({
  readSizes,
  readRows,
  close,
}: KeysetQueries<Row>): BatchSource<Row> {
  let after: string | number | null = null;
  return {
    next({ maxWorkspaceBytes }, workspace) {
      const sizes = readSizes(after);
      if (sizes.length === 0) return undefined;
      let total = 0;
      const beyond = sizes.findIndex(({ bytes }) => (total += bytes) > maxWorkspaceBytes);
      const fitting = beyond === -1 ? sizes.length : beyond;
      const count = fitting === 0 && workspace.allowOversizedItem ? 1 : fitting;
      const last = sizes[count - 1];
      if (!last) return { rows: [] };
      const rows = readRows(after, last.key);
      after = last.key;
      return { rows };
    },
    close: () => close?.(),
  };
}
