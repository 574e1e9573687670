import type { MemoryTarget } from '#shared/memory/memory-records.ts';

/** Says why a change did not fit. */
export interface CapacityRejection {
  usedBytes: number;
  /** The size that the file would have had. */
  neededBytes: number;
  limitBytes: number;
}

/** Every session begins with both files, so they have to stay short. */
const byteLimits: Record<MemoryTarget, number> = { memory: 16_384, user: 8192 };
const maxRemembered = 100;

/** Enforces the size of the memory files and remembers what did not fit. */
export class CapacityLimits {
  readonly #rejections = new Map<string, CapacityRejection>();

  getLimit(target: MemoryTarget): number {
    return byteLimits[target];
  }

  /** Returns a rejection if the file would grow beyond its limit. A file that is too large may still shrink. */
  check(
    target: MemoryTarget,
    usedBytes: number,
    neededBytes: number,
    intent?: string,
  ): CapacityRejection | undefined {
    const limitBytes = byteLimits[target];
    if (neededBytes <= limitBytes || neededBytes < usedBytes) return undefined;
    const rejection = { usedBytes, neededBytes, limitBytes };
    if (intent !== undefined) {
      if (this.#rejections.size >= maxRemembered) this.#rejections.clear();
      this.#rejections.set(`${target}:${intent}`, rejection);
    }
    return rejection;
  }

  /** Returns the rejection of the same intent, unless the file's size has changed since. */
  find(target: MemoryTarget, intent: string, usedBytes: number): CapacityRejection | undefined {
    const rejection = this.#rejections.get(`${target}:${intent}`);
    return rejection?.usedBytes === usedBytes ? rejection : undefined;
  }
}
