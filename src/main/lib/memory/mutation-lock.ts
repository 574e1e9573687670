import { KeyedMutex } from '#shared/async/keyed-mutex.ts';

/** Held by the job that currently changes an agent's memory. */
export interface AwarenessMutationLease {
  readonly scopeId: string;
}

/** Runs the jobs that change one agent's memory one after the other, in the order of their requests. */
export class AwarenessMutationJobLock {
  readonly #queue = new KeyedMutex();
  readonly #running = new Set<AwarenessMutationLease>();

  runExclusive<Result>(
    scopeId: string,
    job: (lease: AwarenessMutationLease) => Promise<Result>,
  ): Promise<Result> {
    return this.#queue.run(scopeId, async () => {
      const lease = Object.freeze({ scopeId });
      this.#running.add(lease);
      try {
        return await job(lease);
      } finally {
        this.#running.delete(lease);
      }
    });
  }

  /** Runs the job at once if `lease` belongs to the job that is running, and otherwise waits for its turn. */
  runWithOptionalLease<Result>(
    scopeId: string,
    lease: AwarenessMutationLease | undefined,
    job: (lease: AwarenessMutationLease) => Promise<Result>,
  ): Promise<Result> {
    const isHeld = lease?.scopeId === scopeId && this.#running.has(lease);
    return isHeld ? job(lease) : this.runExclusive(scopeId, job);
  }
}

export const awarenessMutationJobLock = new AwarenessMutationJobLock();
