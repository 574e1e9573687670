import type { Dispose } from '#shared/async/disposable.ts';

/** Knows whether a conversation's runtime still has work running between its turns. */
export class RuntimeBackgroundTaskRegistry {
  readonly #probes = new Map<string, Set<() => Promise<void>>>();

  /** Registers a task until `signal` aborts or `isRunning` answers false. Throws if it has already aborted. */
  register(key: string, signal: AbortSignal, isRunning: () => Promise<boolean>): Dispose {
    signal.throwIfAborted();
    const probes = this.#probes.get(key) ?? new Set();
    const remove = (): void => {
      signal.removeEventListener('abort', remove);
      probes.delete(probe);
      if (probes.size === 0 && this.#probes.get(key) === probes) this.#probes.delete(key);
    };
    const probe = async (): Promise<void> => {
      try {
        if (signal.aborted || !(await isRunning())) remove();
      } catch {
        // A task that cannot be asked may still be running.
      }
    };
    this.#probes.set(key, probes.add(probe));
    signal.addEventListener('abort', remove, { once: true });
    return remove;
  }

  async hasRunning(key: string): Promise<boolean> {
    await Promise.all(Array.from(this.#probes.get(key) ?? [], (probe) => probe()));
    return this.hasRegistered(key);
  }

  hasRegistered(key: string): boolean {
    return this.#probes.has(key);
  }
}
