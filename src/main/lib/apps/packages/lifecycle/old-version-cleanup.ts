import type { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { MaintenanceResult } from '../store/maintenance.ts';
import type { AppPackageManager } from '../store/package-manager.ts';

const firstCleanupDelayMs = 2000;
const nextCleanupDelayMs = 250;

interface CleanupOptions {
  readonly packages: Pick<AppPackageManager, 'markForDeletion' | 'collectGarbage'>;
  /** Nothing is deleted while an application changes. */
  readonly mutations: KeyedMutex;
  /** Old versions are deleted only while applications are switched on. */
  readonly isPlatformEnabled?: () => boolean;
  readonly log: Pick<CategoryLogger, 'info' | 'warn'>;
  /** Ends the cleanup. */
  readonly signal: AbortSignal;
}

/** Deletes the versions of applications that updates and removals have left, bit by bit. */
export class OldVersionCleanup {
  readonly #options: CleanupOptions;
  #timer: NodeJS.Timeout | undefined;
  /** Settles once the old versions are marked. It never fails. */
  #marking = Promise.resolve();

  constructor(options: CleanupOptions) {
    this.#options = options;
  }

  /** Marks versions that are no longer used, which are deleted in the background. */
  markOldVersions(trigger: string): void {
    this.#marking = this.#mark(trigger);
  }

  async #mark(trigger: string): Promise<void> {
    if (!this.#isMaintained()) return;
    try {
      const result = await this.#options.packages.markForDeletion();
      const { issues, candidates, skipped, remaining } = result;
      if (issues.length > 0) {
        const message = 'NKAPP package deletion marking completed with issues';
        this.#options.log.warn(message, { trigger, result });
      } else if (candidates.length > 0 || skipped) {
        this.#options.log.info('NKAPP package deletion marking completed', { trigger, result });
      }
      if (remaining) this.#schedule();
    } catch (error) {
      this.#options.log.warn('Failed to mark old NKAPP packages for deletion', { trigger, error });
    }
  }

  #schedule(delayMs = firstCleanupDelayMs): void {
    if (this.#timer || !this.#isMaintained()) return;
    this.#timer = setTimeout(() => {
      this.#timer = undefined;
      void this.#options.mutations.run('', () => this.#collectGarbage());
    }, delayMs).unref();
  }

  async #collectGarbage(): Promise<void> {
    if (!this.#isMaintained()) return;
    try {
      const result: MaintenanceResult = await this.#options.packages.collectGarbage();
      const { issues, removed, skipped, remaining } = result;
      if (issues.length > 0) {
        this.#options.log.warn('NKAPP background package cleanup completed with issues', {
          result,
        });
        return;
      }
      if (removed.length > 0 || skipped) {
        this.#options.log.info('NKAPP background package cleanup completed', { result });
      }
      if (remaining && !skipped) this.#schedule(nextCleanupDelayMs);
    } catch (error) {
      this.#options.log.warn('Failed to run NKAPP background package cleanup', { error });
    }
  }

  #isMaintained(): boolean {
    const { signal, isPlatformEnabled } = this.#options;
    return !signal.aborted && (isPlatformEnabled?.() ?? true);
  }

  /** Waits for what runs, once the signal has ended the cleanup. */
  async stop(): Promise<void> {
    clearTimeout(this.#timer);
    await this.#marking;
  }
}
