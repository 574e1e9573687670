import { existsSync, readdirSync, readFileSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import { isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { parseJson } from '#shared/json.ts';
import {
  signedDocumentSchema,
  type VersionManifest,
  versionManifestSchema,
} from '#shared/updates/release.ts';
import { flushDirectory } from '../state/flushed-files.ts';

/** Lies in each installed version. Without it, a version directory is not complete. */
export const INSTALL_RECORD_NAME = 'manifest.json';
/** The directory in which the updater writes a version before it gives it its name. */
export const STAGING_NAME = '.staging';
/** Nothing can start a version in a directory with such a name. */
const removedPrefix = '.removed-';

export function getVersionDirectory(installRoot: string, version: string): string {
  // Versions come from files and servers, and name directories that are deleted.
  if (!isValidUpgradeVersion(version)) throw new Error(`"${String(version)}" is not a version`);
  return path.join(installRoot, version);
}

/** Returns what the version consists of, or undefined if its installation has not completed. */
export function readInstallRecord(
  installRoot: string,
  version: string,
): VersionManifest | undefined {
  try {
    const file = path.join(getVersionDirectory(installRoot, version), INSTALL_RECORD_NAME);
    const signed = signedDocumentSchema.parse(parseJson(readFileSync(file, 'utf8')));
    const manifest = versionManifestSchema.parse(parseJson(signed.payload));
    return manifest.version === version ? manifest : undefined;
  } catch {
    return undefined;
  }
}

/** Returns whether the launcher can start the version. */
export function isVersionReady(installRoot: string, version: string): boolean {
  const directory = getVersionDirectory(installRoot, version);
  const record = readInstallRecord(installRoot, version);
  return (
    record !== undefined &&
    record.files.every(({ path: file }) => existsSync(path.join(directory, file)))
  );
}

/** Marks the version as incomplete. Do this before you delete its directory. */
export function revokeInstallRecord(installRoot: string, version: string): void {
  const directory = getVersionDirectory(installRoot, version);
  if (!existsSync(directory)) return;
  rmSync(path.join(directory, INSTALL_RECORD_NAME), { force: true });
  flushDirectory(directory);
}

/** Deletes the directory. Throws, and leaves all of it in place, if a program still uses it on Windows. */
export function deleteVersionDirectory(installRoot: string, version: string): void {
  const directory = getVersionDirectory(installRoot, version);
  const removed = path.join(installRoot, `${removedPrefix}${version}`);
  rmSync(removed, { recursive: true, force: true });
  if (!existsSync(directory)) return;
  renameSync(directory, removed);
  rmSync(removed, { recursive: true, force: true });
}

/** Deletes what interrupted installations and deletions have left. No updater may be at work. */
export function deleteRemains(installRoot: string): void {
  for (const name of readdirSync(installRoot)) {
    if (name === STAGING_NAME || name.startsWith(removedPrefix))
      rmSync(path.join(installRoot, name), { recursive: true, force: true });
  }
}
