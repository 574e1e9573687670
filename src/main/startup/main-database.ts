import { lstatSync } from 'node:fs';
import * as z from 'zod';
import { initDatabase } from '#main/lib/data/db/database.ts';
import { getMigrationsPath } from '#main/lib/data/db/migrations.ts';
import { openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import { followMovedHome } from '#main/lib/data/imports/moved-home.ts';
import type { DatabaseRecovery } from '#main/lib/data/db/recover-database.ts';
import { assertDatabaseFilePaths } from '#main/lib/system/claim-files/database-files.ts';
import type { DatabaseLocation } from '#main/lib/data/paths/static-paths.ts';
import { getDatabaseLocation, pathManager } from '#main/lib/data/paths/path-manager.ts';
import { readBoundedFileSync } from '#main/lib/system/claim-files/bounded-read.ts';
import { writeClaimFileSync } from '#main/lib/system/claim-files/write-file.ts';
import { assertSelectiveSourceExclusive } from '#main/lib/system/identity-startup/instance-lock.ts';
import { createSelectiveDurability } from '#main/lib/system/identity-startup/durability.ts';
import { buildValues } from '#shared/build-values.ts';
import { CodedError } from '#shared/errors.ts';
import { buildIdentityPolicy, canReadLocalIdentityStage } from '#shared/identity-phase.ts';
import {
  consumePreparedIdentityClaimDatabase,
  prepareActivatedIdentityDatabase,
  prepareExistingIdentityDatabase,
} from '#main/lib/identity-claims/ledger/database-session.ts';
import {
  finishMovesSync,
  hasUnfinishedMoves,
} from '#main/lib/identity-claims/runtime/staged-moves.ts';
import { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';
import {
  consumeLegacySharedDatabasePermit,
  prepareLegacySharedDatabasePermit,
} from '#main/lib/selective-migration/legacy-database.ts';
import { getSelectiveEnvironmentContext } from '#main/lib/selective-migration/selective-environment.ts';

/** The marker file beside the identity database says which releases can read it. */
const markerSchema = () => z.object({ version: z.literal(1), stage: z.string() });

/**
 * Opens the main database, creating it on a new device. Returns a report for the user if it had to be repaired.
 */
export function openMainDatabase(
  isPackaged = buildValues.isPackaged,
): DatabaseRecovery | undefined {
  const location = getDatabaseLocation();
  const { userDataPath } = location;
  const assertExclusive = () => assertSelectiveSourceExclusive(userDataPath);
  assertExclusive();
  assertDatabaseFilePaths(userDataPath);
  // The older database that all accounts shared has no marker file.
  const hasMarker = location.filename === buildIdentityPolicy.databaseFilename;
  if (hasMarker) prepareIdentityDatabase(location, assertExclusive);
  else if (fileSize(location.path) === undefined) throw missing(location.path);
  // The shared database is the source of claims, so no build may rebuild it.
  const policy = buildIdentityPolicy;
  const repairSchemaDrift = !isPackaged && hasMarker;
  const options = { assertExclusive, userDataPath, policy, repairSchemaDrift };
  const dataFolders = { sdkRoot: pathManager.getDevizovevDir(), userData: userDataPath };
  if (!policy.active) {
    const shared = openSharedDatabase(location, options);
    initDatabase({ consume: () => shared.database });
    followMovedHome(shared.database, dataFolders);
    return shared.recovery;
  }
  const store = getSelectiveEnvironmentContext()?.store;
  const session = store
    ? prepareActivatedIdentityDatabase({ ...options, store })
    : prepareExistingIdentityDatabase({ ...options, location });
  initDatabase({ consume: () => consumePreparedIdentityClaimDatabase(session, location, policy) });
  if (hasUnfinishedMoves(session.database)) finishMovesSync(session.database);
  followMovedHome(session.database, dataFolders);
  return session.recovery;
}

/** Opens the database of a release without identities, unless a migration has divided its data. */
function openSharedDatabase(
  { path: file, userDataPath: userData }: DatabaseLocation,
  { assertExclusive, ...options }: { assertExclusive: () => void; repairSchemaDrift: boolean },
) {
  const source = { userData, sdkRoot: pathManager.getDevizovevDir() };
  const store = new SelectiveEnvironmentStore(source, createSelectiveDurability(assertExclusive));
  consumeLegacySharedDatabasePermit(prepareLegacySharedDatabasePermit(userData, store), userData);
  return openApplicationDatabase(file, getMigrationsPath(), options);
}

/**
 * Creates an empty database and then its marker, so that an interrupted first start can resume. Throws instead
 * of overwriting what may be left of an earlier database.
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
    // The file stays empty here, because the auto-vacuum mode must be set before the first table exists.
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

/** Start-up stops instead of creating a new database, so that the user can restore the missing file. */
function missing(file: string, cause?: unknown): CodedError {
  return new CodedError('MAIN_DATABASE_INCOMPLETE', {
    details: { kind: 'start', path: file },
    cause,
  });
}
