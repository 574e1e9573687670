import { CodedError } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { SelectiveEnvironmentState } from './environment-state.ts';

type ReadBlocked = () => boolean;
type Readiness = Pick<SelectiveEnvironmentState, 'status' | 'isolatedReadyAt'> | null;

/**
 * Keeps application updates and data migrations from overlapping. Each check and the step that follows it run
 * without an `await` between them.
 */
export class UpdateMigrationGuard {
  #readMigrationBlocked: ReadBlocked = () => false;
  #readAutomaticMigrationBlocked: ReadBlocked = () => false;
  readonly #preparations = new Set<symbol>();
  #activeUpdates = 0;
  #restartCommitted = false;

  /** Sets the reader that says whether a migration needs the current executable. */
  bindMigrationState(reader: ReadBlocked): void {
    this.#readMigrationBlocked = reader;
  }

  /** Sets the reader that says whether automatic updates must wait. */
  bindAutomaticMigrationState(reader: ReadBlocked): void {
    this.#readAutomaticMigrationBlocked = reader;
  }

  isMigrationBlocked(): boolean {
    return this.#preparations.size > 0 || isBlocked(this.#readMigrationBlocked);
  }

  isAutomaticUpdateBlocked(): boolean {
    return this.isMigrationBlocked() || isBlocked(this.#readAutomaticMigrationBlocked);
  }

  assertMigrationCanStart(): void {
    if (this.#activeUpdates > 0 || this.#restartCommitted) {
      throw new CodedError('SELECTIVE_UPDATE_IN_PROGRESS');
    }
  }

  /** Blocks updates while a migration is being prepared. Returns the function that releases the block. */
  acquireMigrationPreparation(): () => void {
    this.assertMigrationCanStart();
    const token = Symbol('preparation');
    this.#preparations.add(token);
    return () => void this.#preparations.delete(token);
  }

  acceptMigration<Result>(accept: () => Result): Result {
    this.assertMigrationCanStart();
    return accept();
  }

  /** Runs an update operation, or returns `skipped` if a migration blocks it. */
  runUpdate<Result, Skipped>(
    operation: () => Result,
    skipped: Skipped,
    automatic = false,
  ): Result | Skipped {
    if (automatic ? this.isAutomaticUpdateBlocked() : this.isMigrationBlocked()) return skipped;
    this.#activeUpdates += 1;
    const finish = (): void => {
      this.#activeUpdates -= 1;
    };
    let result: Result;
    try {
      result = operation();
    } catch (error) {
      finish();
      throw error;
    }
    if (isRecord(result) && typeof result.then === 'function') {
      return Promise.resolve(result).finally(finish) as Result;
    }
    finish();
    return result;
  }

  /** Records that the standalone updater has taken over. No migration can start in this process afterwards. */
  markRestartCommitted(): void {
    this.#restartCommitted = true;
  }
}

export const updateMigrationGuard = new UpdateMigrationGuard();

/** Returns true during a migration and until the first launch on the migrated data has succeeded. */
export function shouldPreserveSelectiveMigrationExecutable(state: Readiness): boolean {
  if (!state) return false;
  const isUnconfirmed = state.status === 'isolated' && state.isolatedReadyAt === null;
  return state.status === 'preparing' || isUnconfirmed;
}

/** Returns whether automatic updates must wait, which they do as long as the executable is preserved. */
export function shouldDeferSelectiveAutomaticUpdate(state: Readiness): boolean {
  return shouldPreserveSelectiveMigrationExecutable(state);
}

/** A reader that throws counts as blocking, so that no update can start in the middle of a migration. */
function isBlocked(read: ReadBlocked): boolean {
  try {
    return read();
  } catch {
    return true;
  }
}
