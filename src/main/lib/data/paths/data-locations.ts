import path from 'node:path';
import { buildIdentityPolicy, OFF_POLICY } from '#shared/identity-phase.ts';

export type DatabaseLocation = Readonly<{
  userDataPath: string;
  directory: string;
  filename: string;
  path: string;
  /** Says which format the identity database beside it has. */
  markerPath: string;
}>;

export function dataDirectory(userData: string): string {
  return path.join(userData, 'data');
}

export function database(userDataPath: string, filename: string): DatabaseLocation {
  const directory = dataDirectory(userDataPath);
  return Object.freeze({
    userDataPath,
    directory,
    filename,
    path: path.join(directory, filename),
    markerPath: path.join(directory, '.local-identity-format.json'),
  });
}

/** The one that all accounts of the device shared before identities had their own data. */
export function selectiveDatabase(sourceUserData: string): DatabaseLocation {
  return database(sourceUserData, OFF_POLICY.databaseFilename);
}

export function identityDatabase(userDataPath: string): DatabaseLocation {
  return database(userDataPath, buildIdentityPolicy.databaseFilename);
}
