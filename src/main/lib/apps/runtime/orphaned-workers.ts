import { terminateProcessTree, type TreeDiagnostic } from './terminate-process-tree.ts';

const orphanCleanupMs = 30_000;

/** The process groups of workers, which an exited App Host may leave behind. */
export class OrphanedWorkers {
  readonly #groups = new Set<number>();
  readonly #confirmationTimeoutMs: number;
  readonly #onDiagnostic: ((diagnostic: TreeDiagnostic) => void) | undefined;
  #deadlineAt: number | null = null;
  #cleanup: Promise<boolean> | undefined;

  constructor(
    confirmationTimeoutMs: number,
    onDiagnostic: ((diagnostic: TreeDiagnostic) => void) | undefined,
  ) {
    this.#confirmationTimeoutMs = confirmationTimeoutMs;
    this.#onDiagnostic = onDiagnostic;
  }

  get areGone(): boolean {
    return this.#groups.size === 0;
  }

  describe(): string {
    return [...this.#groups].join(', ');
  }

  /** Replaces the known groups with those that run now. */
  note(groups: readonly number[]): void {
    this.#groups.clear();
    for (const group of groups) this.#groups.add(group);
  }

  /** Gives up after a while from now on. Their ids may then belong to others. */
  limitCleanup(): void {
    this.#deadlineAt = Date.now() + orphanCleanupMs;
  }

  /** Ends the groups. Returns whether none is left. */
  async end(): Promise<boolean> {
    if (this.areGone) {
      this.#deadlineAt = null;
      return true;
    }
    if (this.#cleanup) return this.#cleanup;
    if (this.#deadlineAt !== null && Date.now() > this.#deadlineAt) return false;
    this.#cleanup = this.#endAll().finally(() => (this.#cleanup = undefined));
    return this.#cleanup;
  }

  async #endAll(): Promise<boolean> {
    const options = {
      force: true,
      confirmationTimeoutMs: this.#confirmationTimeoutMs,
      onDiagnostic: this.#onDiagnostic,
    };
    await Promise.all(
      [...this.#groups].map(async (group) => {
        if (await terminateProcessTree(group, options).catch(() => false)) {
          this.#groups.delete(group);
        }
      }),
    );
    if (!this.areGone) return false;
    this.#deadlineAt = null;
    return true;
  }
}
