import { realpathSync } from 'node:fs';
import path from 'node:path';
import type { AppDatabase } from '#main/lib/data/db/database.ts';
import { getMigrationsPath } from '#main/lib/data/db/migrations.ts';
import { type OpenOptions, openApplicationDatabase } from '#main/lib/data/db/open-database.ts';
import type { DatabaseRecovery } from '#main/lib/data/db/recover-database.ts';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import type { DatabaseLocation } from '#main/lib/data/paths/static-paths.ts';
import { IdentityClaimError } from '#main/lib/system/claim-files/identity-claim-error.ts';
import { assertClaimRegularFile } from '#main/lib/system/claim-files/regular-file.ts';
import type { SelectiveEnvironmentStore } from '#main/lib/selective-migration/environment-store.ts';

/** Whether identities have data of their own, and since which stage. */
interface Policy {
  active: boolean;
  stage: string;
}

interface SessionOptions extends OpenOptions {
  /** Throws unless this process owns the device's data. */
  assertExclusive: () => void;
  policy: Policy;
  /** The user-data directory of this launch. */
  userDataPath: string;
}

/** The main database, opened and checked, until start-up installs it. */
export type PreparedDatabase = Readonly<{
  database: AppDatabase;
  recovery: DatabaseRecovery | undefined;
}>;

const prepared = new WeakMap<
  PreparedDatabase,
  { userDataPath: string; filename: string; assertExclusive: () => void }
>();

/** Opens the database in which the identities of this device have their data. */
export function prepareExistingIdentityDatabase({
  assertExclusive,
  location,
  policy,
  userDataPath,
  ...options
}: SessionOptions & { location: DatabaseLocation }): PreparedDatabase {
  assertExclusive();
  assertSession(isIdentityPhase(policy) && location.userDataPath === userDataPath);
  // The database of a migration in place has no marker.
  if (location.filename !== PathManager.selectiveDatabase(userDataPath).filename) {
    for (const file of [location.path, location.markerPath]) assertClaimRegularFile(file);
  }
  const opened = openApplicationDatabase(location.path, getMigrationsPath(), options);
  const session: PreparedDatabase = Object.freeze(opened);
  const { filename } = location;
  prepared.set(session, { userDataPath: path.resolve(userDataPath), filename, assertExclusive });
  return session;
}

/** Opens the database of the environment that a migration in place has left. */
export function prepareActivatedIdentityDatabase({
  store,
  ...options
}: SessionOptions & { store: SelectiveEnvironmentStore }): PreparedDatabase {
  options.assertExclusive();
  assertSession(store.readActiveEnvironment() !== null);
  const location = PathManager.selectiveDatabase(store.source.userData);
  return prepareExistingIdentityDatabase({ ...options, location });
}

/** Hands over the database. Works once, and only for the location that it was opened at. */
export function consumePreparedIdentityClaimDatabase(
  session: PreparedDatabase,
  location: DatabaseLocation,
  policy: Policy,
): AppDatabase {
  const known = prepared.get(session);
  const { $client } = session.database;
  assertSession(
    isIdentityPhase(policy) &&
      known?.userDataPath === path.resolve(location.userDataPath) &&
      known.filename === location.filename &&
      $client.open &&
      realpathSync($client.name) === realpathSync(location.path),
  );
  known!.assertExclusive();
  prepared.delete(session);
  return session.database;
}

function isIdentityPhase({ active, stage }: Policy): boolean {
  return active && stage === 'phase7';
}

function assertSession(isValid: boolean): void {
  if (!isValid) throw new IdentityClaimError('CLAIM_DATABASE_SESSION_INVALID');
}
