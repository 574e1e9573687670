import type Database from 'better-sqlite3';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import type { ClaimComponentName } from '../claim-records.ts';

/** Something that a claim takes over, such as a row or a folder. */
export interface ClaimItem {
  /**
   * Names the item within its component, for example `chats/<id>`. An item that every identity receives also
   * needs the identity in its key, because a job registers each key once.
   */
  sourceKey: string;
  /** The digest that the item must have once it is written. */
  digest: string;
}

/** What one identity receives from the old data. All components of the identity work on the same object. */
export interface IdentityClaim {
  readonly jobId: string;
  readonly identityKey: string;
  /** Whether the identity also receives what cannot be assigned: settings, connectors, channels and so on. */
  readonly isClaimant: boolean;
  /** Whether the rows are changed where they are, and only the files are copied. Otherwise the source is only read. */
  readonly isDirect: boolean;
  readonly cutoverAt: number;
  readonly chatIds: ReadonlySet<string>;
  readonly taskIds: ReadonlySet<string>;
  readonly extensionIds: ReadonlySet<string>;

  readonly source: {
    /** A read-only connection to `agents.db`. An earlier version wrote it, so tables and columns may be missing. */
    readonly database: Database.Database;
    readonly databasePath: string;
    /** The directories that all accounts shared. */
    readonly roots: SelectiveRoots;
  };

  /** The database that receives the rows. In `commit`, `getDatabase()` returns it too. */
  readonly database: AppDatabase;
  /** The roots below which the identity's files lie. Both are the source's unless the claim is direct. */
  readonly roots: SelectiveRoots;
  /** Returns the identity's directory for a resource, such as "workspace", "skills" or "awareness". */
  directory(resource: string): string;
  /** A private directory for intermediate files, which is removed with the claim. */
  readonly temporaryDirectory: string;

  /** Aborts when the user cancels. */
  readonly signal: AbortSignal;
  /** Throws once the claim may not go on. Call it after each wait and between batches of rows. */
  readonly assertCurrent: () => void;
  /** Returns whether an earlier finished claim took the item over. Such an item must not come again. */
  readonly wasClaimed: (component: ClaimComponentName, sourceKey: string) => boolean;
  /**
   * Returns the path beside `target` to which a new file or folder is copied. It is renamed to `target` after the
   * rows are committed, also if the application is killed in between, and removed if the claim ends without them.
   * If something else is at `target` by then, the copy gets a free name beside it.
   */
  readonly stage: (target: string) => string;
  /** Reports how many items have been prepared since the last call. */
  advance(count?: number): void;
}

/**
 * One kind of data in the claim of one identity. The runtime calls `prepare` and `verify`, and then `commit` in the
 * transaction that also publishes the claim. An error in any step ends the claim without a trace.
 */
export interface ClaimComponent {
  /** All items that the claim writes. Iterated more than once, so use `lazyCollection` over a spool if there are many. */
  readonly items: Iterable<ClaimItem>;
  /** The size of the files that `prepare` copies. */
  readonly copiedBytes: number;
  /** Copies the files to staged paths. */
  prepare(): Promise<void>;
  /** Reads the copied files again and returns their items with the digests found. */
  verify(): Promise<Iterable<ClaimItem>>;
  /** Writes the rows, reads them again, and returns their items with the digests found. Must be synchronous. */
  commit(): Iterable<ClaimItem>;
  /** Runs after everything is in its place: starts timers, tells the windows. Skipped if the application was killed. */
  published?(): void;
  /** Releases spools and handles. Runs whatever happened before. */
  dispose?(): Promise<void> | void;
}

/** Reads and validates the source. Writes nothing. Returns null if the identity receives nothing of this kind. */
export type OpenClaimComponent = (claim: IdentityClaim) => Promise<ClaimComponent | null>;
