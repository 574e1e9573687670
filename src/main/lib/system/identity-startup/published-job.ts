import { existsSync, readdirSync } from 'node:fs';
import Database from '#platform/system/sqlite.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import type { SelectiveRoots } from '#main/lib/data/paths/startup-roots.ts';
import { isSelectiveJobId } from '#shared/selective-job-id.ts';
import { assertClaimRegularFile } from '../claim-files/regular-file.ts';
import type { SelectiveDurability } from './durability.ts';
import { readIdentityIsolationFlag, writeIdentityIsolationFlag } from './isolation-flag.ts';

/** The name that `selectiveDatabaseBackupPaths` gives. */
const backupName = /^agents_\d+\.db$/;

/**
 * Selects the environment of a migration that has changed the shared database in place but was killed before it could
 * write the isolation flag. The rows already point to the files of that environment.
 */
export function restoreIsolationFlag(
  source: SelectiveRoots,
  durability: SelectiveDurability,
): void {
  const { path: file, directory } = PathManager.selectiveDatabase(source.userData);
  // Such a migration begins with a backup, so most devices need not open their old database.
  const hasBackup =
    existsSync(directory) && readdirSync(directory).some((name) => backupName.test(name));
  if (!hasBackup || !assertClaimRegularFile(file, true)) return;
  if ((readIdentityIsolationFlag(source.userData) ?? '0') !== '0') return;
  const jobId = readPublishedJob(file);
  if (jobId) writeIdentityIsolationFlag(source.userData, jobId, durability, () => {});
}

/** Only a migration in place writes its ledger into the shared database. Copied data has it in the identity database. */
function readPublishedJob(file: string): string | undefined {
  let database: Database.Database | undefined;
  try {
    database = new Database(file, { readonly: true, fileMustExist: true });
    const jobs = database
      .prepare(
        `SELECT job_id FROM identity_claim_jobs WHERE state = 'published' AND plan_version = 3`,
      )
      .pluck()
      .all() as string[];
    return jobs.filter(isSelectiveJobId).toSorted((a, b) => Number(b) - Number(a))[0];
  } catch {
    // A database of an earlier version has no ledger. Start-up reports an unreadable one where it matters.
    return undefined;
  } finally {
    database?.close();
  }
}
