import { AsyncLocalStorage } from 'node:async_hooks';
import type { CategoryLogger } from '#shared/logger.ts';
import { CodedError } from '#shared/errors.ts';
import { captureVadavorInstallOwner } from '../install-owner.ts';

/** Allows one change of a package at a time. A second one is refused, and does not wait. */
export class VadavorInstallLock {
  readonly #held = new Set<string>();
  readonly #heldByCaller = new AsyncLocalStorage<ReadonlySet<string>>();
  readonly #log: Pick<CategoryLogger, 'warn'>;

  constructor(log: Pick<CategoryLogger, 'warn'>) {
    this.#log = log;
  }

  /** Runs the operation. One that is part of another operation on the same package runs within it. */
  async run<Result>(vadavorId: string, operation: () => Promise<Result>): Promise<Result> {
    const key = keyOf(vadavorId);
    const outer = this.#heldByCaller.getStore();
    if (outer?.has(key)) return operation();
    if (this.#held.has(key)) {
      this.#log.warn('Rejected concurrent pazlkit write operation', { vadavorId });
      throw new CodedError('VADAVOR_INSTALL_IN_PROGRESS');
    }
    this.#held.add(key);
    try {
      return await this.#heldByCaller.run(new Set(outer).add(key), operation);
    } finally {
      this.#held.delete(key);
    }
  }

  isRunning(vadavorId: string): boolean {
    return this.#held.has(keyOf(vadavorId));
  }
}

function keyOf(vadavorId: string): string {
  return `${captureVadavorInstallOwner().key}:${vadavorId}`;
}
