import { CodedError } from '#shared/errors.ts';
import type { SelectiveEnvironmentState } from './environment-state.ts';

type ReadBlocked = () => boolean;

/**
 * Keeps updates of the application and the migration of its data apart: neither begins while the other runs.
 * Every check is followed by its step without a wait in between.
 */
export class UpdateMigrationGuard {
  #readMigrationBlocked: ReadBlocked = () => false;
  #readAutomaticMigrationBlocked: ReadBlocked = () => false;
  readonly #preparations = new Set<symbol>();
  #activeUpdates = 0;
  #restartCommitted = false;

  /** Says whether a migration needs the program as it is. */
  bindMigrationState(reader: ReadBlocked): void {
    this.#readMigrationBlocked = reader;
  }

  /** Says whether updates that nobody has asked for must wait. */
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

  /** Holds updates back from the first look at the data on, until the returned function is called. */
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

  /** Answers `skipped` instead of updating while a migration is in the way. */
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
    if (result instanceof Promise) return result.finally(finish) as Result;
    finish();
    return result;
  }

  /** A program outside this process replaces the application now; nothing may begin any more. */
  markRestartCommitted(): void {
    this.#restartCommitted = true;
  }
}

export const updateMigrationGuard = new UpdateMigrationGuard();

/** While data is being moved, and until the first launch on the moved data has worked. */
export function shouldPreserveSelectiveMigrationExecutable(
  state: Pick<SelectiveEnvironmentState, 'status' | 'isolatedReadyAt'> | null,
): boolean {
  if (!state) return false;
  const isUnproven = state.status === 'isolated' && state.isolatedReadyAt === null;
  return state.status === 'preparing' || isUnproven;
}

/** Better one update too late than one in the middle of a migration. */
function isBlocked(read: ReadBlocked): boolean {
  try {
    return read();
  } catch {
    return true;
  }
}
