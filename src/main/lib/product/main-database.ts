import { lstatSync } from 'node:fs';
import * as z from 'zod';
import { initDatabase } from '#main/lib/data/db/database.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import type { DatabaseRecovery } from '#main/lib/data/db/recover-database.ts';
import { assertDatabaseFilePaths } from '#main/lib/data/paths/database-files.ts';
import type { DatabaseLocation } from '#main/lib/data/paths/data-locations.ts';
import { getDatabaseLocation } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { assertSelectiveSourceExclusive } from '#main/lib/system/identity-startup/instance-lock.ts';
import { CodedError } from '#shared/errors.ts';
import { buildIdentityPolicy, canReadLocalIdentityStage } from '#shared/identity-phase.ts';

/** What lies beside the identity database and tells which release can read it. */
const markerSchema = () => z.object({ version: z.literal(1), stage: z.string() });

/**
 * Opens the main database of this launch for everybody, a new one on a new device. Answers what its user
 * must be told when it was damaged.
 */
export function openMainDatabase(): DatabaseRecovery | undefined {
  const location = getDatabaseLocation();
  const assertExclusive = () => assertSelectiveSourceExclusive(location.userDataPath);
  assertExclusive();
  assertDatabaseFilePaths(location.userDataPath);
  // The database that all accounts shared is older than the marker.
  const hasMarker = location.filename === buildIdentityPolicy.databaseFilename;
  if (hasMarker) prepareIdentityDatabase(location, assertExclusive);
  else if (fileSize(location.path) === undefined) throw missing(location.path);
  const { database, recovery } = openApplicationDatabase(location.path);
  initDatabase({ consume: () => database });
  return recovery;
}

/**
 * Creates the empty database of a new device, and its marker last: where a first start was interrupted, the
 * next one goes on. What looks like the rest of an older database is never written over.
 */
export function prepareIdentityDatabase(
  { path: file, markerPath }: DatabaseLocation,
  assertExclusive: () => void,
): void {
  const size = fileSize(file);
  if (fileSize(markerPath) !== undefined) {
    if (size === undefined) throw missing(file);
    assertReadable(markerPath);
    return;
  }
  if (size) throw missing(markerPath);
  if (size === undefined) {
    if (fileSize(`${file}-wal`) !== undefined) throw missing(file);
    // Without a table in it: only then can the database still choose how it gives space back.
    writeClaimFileSync(file, '', { assertCurrent: assertExclusive });
  }
  const marker = JSON.stringify({ version: 1, stage: buildIdentityPolicy.stage });
  writeClaimFileSync(markerPath, marker, { assertCurrent: assertExclusive });
}

function assertReadable(markerPath: string): void {
  let marker: unknown;
  try {
    marker = JSON.parse(readBoundedFileSync(markerPath).toString());
  } catch (error) {
    throw missing(markerPath, error);
  }
  const { success, data } = markerSchema().safeParse(marker);
  if (!success || !canReadLocalIdentityStage(buildIdentityPolicy.stage, data.stage)) {
    throw new CodedError('SELECTIVE_COMPATIBLE_READER_REQUIRED');
  }
}

function fileSize(file: string): number | undefined {
  return lstatSync(file, { throwIfNoEntry: false })?.size;
}

/** Whoever has the file can put it back; starting anew would hide what is left. */
function missing(file: string, cause?: unknown): CodedError {
  return new CodedError('MAIN_DATABASE_INCOMPLETE', {
    details: { kind: 'start', path: file },
    cause,
  });
}
