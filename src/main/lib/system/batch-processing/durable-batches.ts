import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';

/** The hooks that every writer of files is given. */
export interface BatchDurability {
  /** Throws unless this process owns the data exclusively. */
  assertExclusive: () => void;
  /** Flushes the directory's entries to disk, or remembers to do so at the next checkpoint. */
  syncDirectory: (directory: string) => void;
}

interface DurableBatchOptions<Item> {
  /** Without one, the items are processed one by one. */
  scheduler?: BatchScheduler;
  items: Iterable<Item> | AsyncIterable<Item>;
  operation: (item: Item, durability: BatchDurability) => Promise<void>;
  durability: BatchDurability;
  assertCurrent: () => void;
  targetRoot: string;
  /** Returns the path that the item writes. */
  target: (item: Item) => string;
  isDirectory?: (item: Item) => boolean;
  /** An item that is neither a directory nor a file, such as a link, is written alone after everything before it. */
  isFile?: (item: Item) => boolean;
}

const groupSize = 64;
const concurrentOperations = 8;

/** Runs the file operations of a large step, several at a time, until one fails or the step is aborted. */
export class BatchScheduler {
  readonly #targets = new Set<string>();
  readonly #running = new Set<Promise<unknown>>();
  #failure: { error: unknown } | undefined;

  /** The targets of all completed items. */
  get targets(): ReadonlySet<string> {
    return this.#targets;
  }

  assertActive(): void {
    if (this.#failure) throw this.#failure.error;
  }

  async run<Item>(items: readonly Item[], operation: (item: Item) => Promise<void>): Promise<void> {
    this.assertActive();
    const work = mapWithConcurrency(items, concurrentOperations, operation);
    this.#running.add(work);
    try {
      await work;
    } finally {
      this.#running.delete(work);
    }
  }

  recordTarget(file: string): void {
    this.#targets.add(file);
  }

  abort(error: unknown): void {
    this.#failure ??= { error };
  }

  /** Resolves when no operation is running any more. */
  async drain(): Promise<void> {
    await Promise.allSettled(this.#running);
  }
}

/** Collects the directories that were changed, and flushes each of them once per checkpoint. */
class CheckpointedDurability implements BatchDurability {
  readonly #changed = new Set<string>();
  readonly #durability: BatchDurability;
  readonly #targetRoot: string;
  readonly assertExclusive: () => void;

  constructor(durability: BatchDurability, targetRoot: string) {
    this.#durability = durability;
    this.#targetRoot = targetRoot;
    this.assertExclusive = durability.assertExclusive;
  }

  readonly syncDirectory = (directory: string): void => void this.#changed.add(directory);

  checkpoint(isFull = false): void {
    this.assertExclusive();
    if (isFull) this.#changed.add(this.#targetRoot);
    for (const directory of this.#changed) {
      this.#durability.syncDirectory(directory);
      this.#changed.delete(directory);
    }
  }
}

/** Writes many files, in groups that run concurrently, and makes each group durable before the next. */
export async function runDurableBatches<Item>(options: DurableBatchOptions<Item>): Promise<void> {
  const { scheduler, items, operation, durability, assertCurrent, targetRoot, target } = options;
  if (!scheduler) {
    for await (const item of items) await operation(item, durability);
    return;
  }
  const check = (): void => {
    scheduler.assertActive();
    assertCurrent();
    scheduler.assertActive();
  };
  const batch = new CheckpointedDurability(durability, targetRoot);
  const write = async (item: Item, writer: BatchDurability): Promise<void> => {
    check();
    await operation(item, writer);
    check();
    scheduler.recordTarget(target(item));
  };
  let group: Item[] = [];
  const flush = async (isFull = false): Promise<void> => {
    const waiting = group;
    group = [];
    await scheduler.run(waiting, (item) => write(item, batch));
    check();
    batch.checkpoint(isFull);
  };
  try {
    for await (const item of items) {
      if (options.isDirectory?.(item)) {
        await flush();
        await write(item, batch);
        batch.checkpoint();
      } else if (options.isFile?.(item) === false) {
        await flush(true);
        await write(item, durability);
      } else if (group.push(item) === groupSize) await flush();
    }
    await flush(true);
  } catch (error) {
    scheduler.abort(error);
    await scheduler.drain();
    throw error;
  }
}
