import { createHash } from 'node:crypto';
import { createReadStream, lstatSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import Database from '#platform/system/sqlite.ts';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { selectiveDatabaseBackupPaths } from '#main/lib/system/identity-startup/job-directories.ts';
import { selectiveDigest } from '#main/lib/system/identity-startup/selective-digest.ts';
import { openDatabaseSnapshot } from '#main/lib/data-import/foreign-data/database-snapshot.ts';
import type { SelectiveDatabaseBackup } from '#main/lib/selective-migration/plan-records.ts';
import { readDatabase } from '../read-database.ts';

/** One consistent state of the old database, from which a claim reads everything. */
export interface SourceSnapshot extends AsyncDisposable {
  readonly database: Database.Database;
  /** The digest of the manifest that describes the copy which stays untouched. */
  readonly manifestDigest: string;
  /** Throws `CLAIM_SOURCE_CHANGED` if somebody has written into the old database since. */
  assertUnchanged(): void;
}

export function readOldDatabase<Result>(
  userData: string,
  read: (database: Database.Database) => Result,
): Result {
  return readDatabase(PathManager.selectiveDatabase(userData).path, read);
}

/** Copies the old database, which then is not even opened any more. */
export async function openCopiedSource(
  userData: string,
  signal?: AbortSignal,
): Promise<SourceSnapshot> {
  const { path: file } = PathManager.selectiveDatabase(userData);
  const describe = (): string =>
    selectiveDigest(['', '-wal'].map((suffix) => describeFile(file + suffix)));
  const manifestDigest = describe();
  const snapshot = await openDatabaseSnapshot(file, { signal });
  return {
    database: snapshot.database,
    manifestDigest,
    assertUnchanged() {
      if (describe() !== manifestDigest) throw new IdentityClaimError('CLAIM_SOURCE_CHANGED');
    },
    [Symbol.asyncDispose]: () => snapshot[Symbol.asyncDispose](),
  };
}

/** Backs up the old database before a claim changes it in place. The backup stays when the claim has ended. */
export async function openBackedUpSource(
  { $client: source }: AppDatabase,
  { userData, jobId, sourceId }: { userData: string; jobId: string; sourceId: string },
): Promise<{ snapshot: SourceSnapshot; record: SelectiveDatabaseBackup }> {
  const { source: file, backup } = selectiveDatabaseBackupPaths(userData, jobId);
  const readVersion = () => source.pragma('data_version', { simple: true });
  const version = readVersion();
  try {
    await source.backup(backup);
    const hash = createHash('sha256');
    await pipeline(createReadStream(backup), hash);
    const record: SelectiveDatabaseBackup = {
      version: 1,
      jobId,
      sourceId,
      sourceDatabase: file,
      size: statSync(backup).size,
      digest: hash.digest('hex'),
      createdAt: Date.now(),
    };
    const database = new Database(backup, { readonly: true, fileMustExist: true });
    const snapshot: SourceSnapshot = {
      database,
      manifestDigest: selectiveDigest(record),
      assertUnchanged() {
        // The version changes only through other connections.
        if (readVersion() !== version) throw new IdentityClaimError('CLAIM_SOURCE_CHANGED');
      },
      [Symbol.asyncDispose]: async () => void database.close(),
    };
    return { snapshot, record };
  } catch (error) {
    await rm(backup, { force: true });
    throw error;
  }
}

/** An empty log is no change: SQLite creates it to read. */
function describeFile(file: string): unknown {
  const stat = lstatSync(file, { throwIfNoEntry: false, bigint: true });
  return stat?.size ? [String(stat.ino), String(stat.size), String(stat.mtimeNs)] : null;
}
