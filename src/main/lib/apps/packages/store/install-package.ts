import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import type { AppPackageLimits } from '../../constants.ts';
import { type ArchiveSnapshot, snapshotBundle } from '../archive/snapshots.ts';
import { AppPackageError } from '../errors.ts';
import { inspectSnapshot, type PackageInspection } from '../inspect.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import { assertExpected, changed, type ExpectedInstallation } from './expected-installation.ts';
import { type InstallationRecord, isSameSource } from './installation-record.ts';
import type { InstallJournal } from './journal.ts';
import type { AppPackageStore } from './package-store.ts';
import type { StoreTransactions } from './store-transactions.ts';
import { unpackPackage } from './unpack-package.ts';

/** A checked package just before it becomes the current version. */
export interface InstallCandidate {
  readonly installationId: string;
  readonly inspection: PackageInspection;
  readonly previous?: InstallationRecord;
}

export interface PackageInstallOptions {
  /** "abort" refuses to replace an installed application. */
  readonly conflictStrategy?: 'replace' | 'abort';
  readonly expectedArchiveSha256?: string;
  /** Refuses the package unless it replaces exactly this installation. */
  readonly expectedInstallation?: ExpectedInstallation;
  readonly originVerification?: OriginVerification;
  readonly installationSource?: InstallationRecord['installationSource'];
  readonly isFromFile?: boolean;
  readonly beforeCommit?: (candidate: InstallCandidate) => void | Promise<void>;
  /** Runs last before the new version becomes the current one. If it throws, the old one stays. */
  readonly assertCurrent?: () => void;
  readonly signal?: AbortSignal;
}

export interface InstallResult {
  readonly record: InstallationRecord;
  readonly previous?: InstallationRecord;
}

/** What an installation works with, while it holds the write lock. */
interface InstallContext {
  readonly store: AppPackageStore;
  readonly transactions: StoreTransactions;
  readonly limits: AppPackageLimits;
}

/** Checks a copy of a package. */
export function inspectArchive(
  snapshot: ArchiveSnapshot,
  limits: AppPackageLimits,
  origin: OriginVerification | undefined,
) {
  const options = { requireInstallableFormat: true, ...(origin && { origin }) };
  return inspectSnapshot(snapshot, limits, options);
}

/** Copies a package to where nobody else can change it. */
export function copyArchive(
  archivePath: string,
  directory: string,
  limits: AppPackageLimits,
  signal: AbortSignal | undefined,
): Promise<ArchiveSnapshot> {
  const target = path.join(directory, 'source.nkapp');
  return snapshotBundle(archivePath, target, limits.maxArchiveBytes, signal);
}

/** Installs a package by way of the directory of its operation. */
export async function installPackage(
  context: InstallContext,
  archivePath: string,
  { operationId, directory }: { operationId: string; directory: string },
  options: PackageInstallOptions,
): Promise<InstallResult> {
  const { store, transactions, limits } = context;
  const { originVerification, installationSource, isFromFile, signal } = options;
  const snapshot = await copyArchive(archivePath, directory, limits, signal);
  if ((options.expectedArchiveSha256 ?? snapshot.sha256) !== snapshot.sha256) {
    throw changed('The package is not the one that was approved');
  }
  const { inspection, entries } = await inspectArchive(snapshot, limits, originVerification);
  const { id: appId, name, version } = inspection.manifest;
  transactions.assertWritable(appId);
  const previous = (await store.readRegistry()).apps.get(appId);
  if (previous && options.conflictStrategy === 'abort') {
    throw new AppPackageError('APP_PACKAGE_ALREADY_INSTALLED', 'install', '应用已安装。');
  }
  assertExpected(previous, options.expectedInstallation);
  if (!previous) await transactions.finishRemovals(appId);
  const staged = path.join(directory, 'package');
  const managedSkills = await unpackPackage(snapshot, staged, entries, version, limits, signal);
  const journal: InstallJournal = {
    schemaVersion: 2,
    operation: 'install',
    operationId,
    appId,
    phase: 'prepared',
    createdAt: new Date().toISOString(),
    ...(previous && { previousApp: previous }),
  };
  await store.writeJournal(directory, journal);
  await transactions.reach('install:after-prepared', journal);
  signal?.throwIfAborted();
  const installationId =
    previous && isSameSource(previous, options) ? previous.installationId : randomUUID();
  await options.beforeCommit?.({ installationId, inspection, ...(previous && { previous }) });
  signal?.throwIfAborted();
  const packageRoot = store.resolvePackageLocation({
    layout: 'flat',
    appId,
    directory: path.basename(store.operationDirectory(operationId, false)),
  });
  const record: InstallationRecord = {
    appId,
    name,
    version,
    manifest: inspection.manifest,
    packageRoot,
    archiveSha256: snapshot.sha256,
    operationId,
    installationId,
    installedAt: previous?.installedAt ?? journal.createdAt,
    ...(originVerification && { originVerification }),
    ...(installationSource && { installationSource }),
    ...(isFromFile && { isFromFile }),
    ...(managedSkills && { managedSkills }),
  };
  await makeCurrent(context, staged, record, journal, options.assertCurrent);
  await transactions.reach('install:after-registry', journal);
  await transactions.complete(directory, journal);
  return { record, ...(previous && { previous }) };
}

/** Puts an unpacked package in its place, and its record into the registry. */
async function makeCurrent(
  { store, transactions }: InstallContext,
  staged: string,
  record: InstallationRecord,
  journal: InstallJournal,
  assertCurrent: (() => void) | undefined,
): Promise<void> {
  const { appId, packageRoot } = record;
  try {
    await renameWithRetry(staged, packageRoot);
    await syncDirectory(store.packagesDir);
    await transactions.reach('install:after-package-stored', journal);
    await store.changeRegistry((registry) => {
      registry.apps.set(appId, record);
      registry.rejectedApps.delete(appId);
      // Who installs an application again wants to have it.
      registry.builtinInstallSuppressions = registry.builtinInstallSuppressions?.filter(
        (id) => id !== appId,
      );
    }, assertCurrent);
  } catch (error) {
    // A failure after the registry was replaced must not take the files of what it names.
    const registry = await store.readRegistry().catch(() => undefined);
    if (registry && registry.apps.get(appId)?.operationId !== record.operationId) {
      await rm(packageRoot, { recursive: true, force: true }).catch(() => {});
    }
    throw error;
  }
}
