import { lstat, mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { sha256OfFile } from '#main/lib/system/digest.ts';
import { defaultPackageLimits, DELETION_MARK_FILE } from '../constants.ts';
import { type ArchiveSnapshot, snapshotBundle } from './archive/snapshots.ts';
import { inspectSnapshot, type PackageEntry } from './inspect.ts';
import type { InstallationRecord } from './store/installation-record.ts';

type InstalledPackage = Pick<
  InstallationRecord,
  'appId' | 'archiveSha256' | 'manifest' | 'packageRoot' | 'originVerification'
>;

interface OriginOptions {
  /** Makes further checks of the archive. */
  readonly inspect?: (snapshot: ArchiveSnapshot) => void | Promise<void>;
  /** Unpacks the archive as its installation does, with everything that the installation adds. */
  readonly unpack: (
    snapshot: ArchiveSnapshot,
    directory: string,
    entries: readonly PackageEntry[],
  ) => Promise<void>;
}

/** Throws unless an installed package is exactly what its archive gives. */
export async function verifyInstalledPackageOrigin(
  installed: InstalledPackage,
  archivePath: string,
  { inspect, unpack }: OriginOptions,
): Promise<void> {
  const directory = await mkdtemp(path.join(tmpdir(), 'nkapp-origin-'));
  try {
    const stats = await lstat(archivePath).catch(() => undefined);
    if (!stats?.isFile()) throw new Error('installed-origin-unavailable');
    const copy = path.join(directory, 'source.nkapp');
    const limits = defaultPackageLimits;
    const snapshot = await snapshotBundle(archivePath, copy, limits.maxArchiveBytes);
    if (snapshot.sha256 !== installed.archiveSha256) throw changed();
    await inspect?.(snapshot);
    const origin = installed.originVerification;
    const { inspection, entries } = await inspectSnapshot(snapshot, limits, { origin });
    const { manifest } = inspection;
    if (manifest.id !== installed.appId || !isDeepStrictEqual(manifest, installed.manifest)) {
      throw changed();
    }
    const payload = path.join(directory, 'payload');
    await unpack(snapshot, payload, entries);
    await compareInstalledPackageTree(payload, installed.packageRoot);
  } finally {
    await rm(directory, { recursive: true, force: true });
  }
}

/** Throws unless both directories hold the same files. */
export async function compareInstalledPackageTree(
  expected: string,
  installed: string,
): Promise<void> {
  const compare = async (wanted: string, given: string, ignored?: string): Promise<void> => {
    if (!(await lstat(given)).isDirectory()) throw changed();
    const names = (await readdir(wanted)).toSorted();
    const givenNames = (await readdir(given)).filter((name) => name !== ignored).toSorted();
    if (!isDeepStrictEqual(names, givenNames)) throw changed();
    for (const name of names) {
      const [a, b] = [path.join(wanted, name), path.join(given, name)];
      const [first, second] = await Promise.all([lstat(a), lstat(b)]);
      if (first.isDirectory()) {
        await compare(a, b);
        continue;
      }
      const isEqual =
        first.isFile() &&
        second.isFile() &&
        first.size === second.size &&
        (await sha256OfFile(a)) === (await sha256OfFile(b));
      if (!isEqual) throw changed();
    }
  };
  await compare(expected, installed, DELETION_MARK_FILE);
}

function changed(): Error {
  return new Error('installed-origin-changed');
}
