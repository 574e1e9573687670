import { randomUUID } from 'node:crypto';
import { mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { syncDirectory } from '#main/lib/system/atomic-file.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import { isAppId } from '#shared/apps/structure.ts';
import { mapWithConcurrency } from '#shared/async/map-with-concurrency.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type AppPackageLimits,
  defaultPackageLimits,
  DELETION_MARK_FILE,
  MAX_PACKAGE_SKILLS_BYTES,
  PACKAGE_SKILLS_FOLDER,
  packageStoreLayout,
} from '../../constants.ts';
import { extractFiles } from '../archive/read-archive.ts';
import { type ArchiveSnapshot, snapshotBundle } from '../archive/snapshots.ts';
import { AppPackageError } from '../errors.ts';
import { inspectSnapshot, type PackageEntry, type PackageInspection } from '../inspect.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import { type ManagedSkillsRecord, writeManagedSkills } from '../skills/managed-skills.ts';
import { parseSkillMarkdown } from '../skills/skill-markdown.ts';
import type { InstallationRecord } from './installation-record.ts';
import type { InstallJournal, OperationJournal, UninstallJournal } from './journal.ts';
import {
  deleteMarkedVersions,
  type MaintenanceResult,
  type MaintenanceTask,
  markOldVersionDirectories,
} from './maintenance.ts';
import { AppPackageStore, type InstallationRegistry } from './package-store.ts';
import { storeError } from './store-files.ts';
import { StoreWriteLock } from './write-lock.ts';

const maxAllocationAttempts = 32;
const maxConcurrentFlushes = 4;

interface ManagerOptions {
  readonly rootDir: string;
  /** Holds a folder for each application, with what it has stored. */
  readonly dataRoot: string;
  readonly logger: Pick<CategoryLogger, 'info' | 'warn'>;
  readonly limits?: Partial<AppPackageLimits>;
  /** Called at named points of a change, so that tests can interrupt it there. */
  readonly injectFault?: (
    point: string,
    appId: string,
    operationId: string,
  ) => void | Promise<void>;
}

interface RecoveryIssue {
  /**
   * "recovery" is a change that could be neither finished nor undone. "set-aside" is one that nobody can understand: its
   * files are kept, and it is in nobody's way. "staging-cleanup" are files that are left over.
   */
  readonly kind: 'recovery' | 'set-aside' | 'staging-cleanup';
  readonly appId?: string;
  readonly message: string;
}

export interface InitializationReport {
  readonly issues: readonly { readonly appId?: string; readonly message: string }[];
}

export interface DamagedApp {
  readonly appId: string;
  /** Changes with the damaged record. */
  readonly revision: string;
  /** True if installing the application again repairs it. */
  readonly canRepair: boolean;
}

/** The installation that a caller has seen. */
export type ExpectedInstallation = Pick<InstallationRecord, 'installationId' | 'operationId'>;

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

export interface UninstallOptions {
  readonly expectedInstallation?: ExpectedInstallation;
  /** Also deletes what the application has stored. */
  readonly removeData?: boolean;
  readonly suppressBuiltinInstall?: boolean;
  readonly assertCurrent?: () => void;
}

/**
 * Installs and removes packages. After a crash at any moment, the next start finds either the old or the new state of an
 * application.
 */
export class AppPackageManager {
  readonly #options: ManagerOptions;
  readonly #store: AppPackageStore;
  readonly #lock: StoreWriteLock;
  readonly #limits: AppPackageLimits;
  #initialization: Promise<InitializationReport> | undefined;
  #recoveryIssues: readonly RecoveryIssue[] = [];
  #activeOperations = 0;
  #collection: Promise<MaintenanceResult> | undefined;
  #isClosed = false;

  constructor(options: ManagerOptions) {
    this.#options = options;
    this.#store = new AppPackageStore(options.rootDir);
    const lockFile = path.join(this.#store.rootDir, packageStoreLayout.lock);
    this.#lock = new StoreWriteLock(lockFile, options.logger);
    this.#limits = Object.freeze({ ...defaultPackageLimits, ...options.limits });
  }

  /** Creates the store if there is none, and finishes or undoes interrupted changes. Runs until it has succeeded once. */
  initialize(): Promise<InitializationReport> {
    this.#initialization ??= this.#initializeOnce().catch((error: unknown) => {
      this.#initialization = undefined;
      throw error;
    });
    return this.#initialization;
  }

  async #initializeOnce(): Promise<InitializationReport> {
    await this.#store.createLayout();
    return this.#lock.run(async () => {
      await this.#store.assertManagedLayout();
      const registry = await this.#store.readRegistry();
      this.#recoveryIssues = await this.#recover();
      return this.#withRegistryIssues({ issues: this.#recoveryIssues }, registry);
    });
  }

  /** Refuses further changes. Those that run are finished. */
  close(): void {
    this.#isClosed = true;
  }

  /** Returns the installed applications whose files are in place. */
  async list(): Promise<InstallationRecord[]> {
    await this.initialize();
    const { apps } = await this.#store.readRegistry();
    const faults = await this.#findMissingPackages(apps);
    return Array.from(apps.values()).filter(({ appId }) => !faults.has(appId));
  }

  async get(appId: string): Promise<InstallationRecord | undefined> {
    return (await this.list()).find((record) => record.appId === appId);
  }

  /** Returns an installed application. Throws if it is not installed, or not as the caller has seen it. */
  async requireInstalled(
    appId: string,
    expected?: ExpectedInstallation,
  ): Promise<InstallationRecord> {
    const record = await this.get(appId);
    if (!record) throw new AppPackageError('APP_PACKAGE_NOT_INSTALLED', 'state', '应用未安装。');
    assertExpected(record, expected);
    return record;
  }

  /** Checks a package that the user has opened, without installing it. */
  async inspectLocalArchive(
    archivePath: string,
    originVerification?: OriginVerification,
    signal?: AbortSignal,
  ): Promise<PackageInspection> {
    return this.#operate(async () => {
      const { directory } = await this.#allocateOperationDirectory(true);
      try {
        const snapshot = await this.#copyArchive(archivePath, directory, signal);
        return (await this.#inspect(snapshot, originVerification)).inspection;
      } finally {
        await this.#cleanUp(directory);
      }
    });
  }

  #inspect(snapshot: ArchiveSnapshot, origin: OriginVerification | undefined) {
    const options = { requireInstallableFormat: true, ...(origin && { origin }) };
    return inspectSnapshot(snapshot, this.#limits, options);
  }

  #copyArchive(
    archivePath: string,
    directory: string,
    signal: AbortSignal | undefined,
  ): Promise<ArchiveSnapshot> {
    const target = path.join(directory, 'source.nkapp');
    return snapshotBundle(archivePath, target, this.#limits.maxArchiveBytes, signal);
  }

  /** Installs a package, or replaces the installed version of its application. */
  install(archivePath: string, options: PackageInstallOptions = {}): Promise<InstallResult> {
    return this.#operate(async () => {
      const { operationId, directory } = await this.#allocateOperationDirectory(true);
      try {
        return await this.#installUnderLock(archivePath, directory, operationId, options);
      } finally {
        await this.#cleanUp(directory);
      }
    });
  }

  async #installUnderLock(
    archivePath: string,
    directory: string,
    operationId: string,
    options: PackageInstallOptions,
  ): Promise<InstallResult> {
    const { originVerification, installationSource, isFromFile, signal } = options;
    const snapshot = await this.#copyArchive(archivePath, directory, signal);
    if ((options.expectedArchiveSha256 ?? snapshot.sha256) !== snapshot.sha256) {
      throw changed('The package is not the one that was approved');
    }
    const { inspection, entries } = await this.#inspect(snapshot, originVerification);
    const { id: appId, name, version } = inspection.manifest;
    this.#assertAppWritable(appId);
    const previous = (await this.#store.readRegistry()).apps.get(appId);
    if (previous && options.conflictStrategy === 'abort') {
      throw new AppPackageError('APP_PACKAGE_ALREADY_INSTALLED', 'install', '应用已安装。');
    }
    assertExpected(previous, options.expectedInstallation);
    if (!previous) await this.#finishRemovals(appId);
    const staged = path.join(directory, 'package');
    const managedSkills = await this.#unpack(snapshot, staged, entries, version, signal);
    const journal: InstallJournal = {
      schemaVersion: 2,
      operation: 'install',
      operationId,
      appId,
      phase: 'prepared',
      createdAt: new Date().toISOString(),
      ...(previous && { previousApp: previous }),
    };
    await this.#store.writeJournal(directory, journal);
    await this.#reach('install:after-prepared', journal);
    signal?.throwIfAborted();
    const installationId = previous?.installationId ?? randomUUID();
    await options.beforeCommit?.({ installationId, inspection, ...(previous && { previous }) });
    signal?.throwIfAborted();
    const packageRoot = this.#store.resolvePackageLocation({
      layout: 'flat',
      appId,
      directory: path.basename(this.#store.operationDirectory(operationId, false)),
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
    try {
      await renameWithRetry(staged, packageRoot);
      await syncDirectory(this.#store.packagesDir);
      await this.#reach('install:after-package-stored', journal);
      await this.#changeRegistry((registry) => {
        registry.apps.set(appId, record);
        registry.rejectedApps.delete(appId);
        // Who installs an application again wants to have it.
        registry.builtinInstallSuppressions = registry.builtinInstallSuppressions?.filter(
          (id) => id !== appId,
        );
      }, options.assertCurrent);
    } catch (error) {
      // A failure after the registry was replaced must not take the files of what it names.
      const registry = await this.#store.readRegistry().catch(() => undefined);
      if (registry && registry.apps.get(appId)?.operationId !== operationId) {
        await rm(packageRoot, { recursive: true, force: true }).catch(() => {});
      }
      throw error;
    }
    await this.#reach('install:after-registry', journal);
    await this.#complete(directory, journal);
    return { record, ...(previous && { previous }) };
  }

  /** Unpacks a checked package, with copies of its skills that can be verified later. */
  async #unpack(
    snapshot: ArchiveSnapshot,
    target: string,
    entries: readonly PackageEntry[],
    releaseVersion: string,
    signal: AbortSignal | undefined,
  ): Promise<ManagedSkillsRecord | undefined> {
    await mkdir(target, { mode: 0o700 });
    const files = entries.filter(({ kind }) => kind === 'file');
    const targets = new Map(files.map((file) => [file.archivePath, file.packagePath]));
    await extractFiles(snapshot.path, this.#limits, target, targets, signal);
    const managedSkills = await this.#writeSkills(target, files, releaseVersion);
    await syncTree(target);
    return managedSkills;
  }

  async #writeSkills(
    packageRoot: string,
    files: readonly PackageEntry[],
    releaseVersion: string,
  ): Promise<ManagedSkillsRecord | undefined> {
    const skills = new Map<string, { path: string; content: Buffer }[]>();
    let size = 0;
    for (const { packagePath, uncompressedSize } of files) {
      if (!packagePath.startsWith(PACKAGE_SKILLS_FOLDER)) continue;
      const [id = '', ...rest] = packagePath.slice(PACKAGE_SKILLS_FOLDER.length).split('/');
      if (rest.length === 0) continue;
      size += uncompressedSize;
      if (size > MAX_PACKAGE_SKILLS_BYTES) throw invalidSkill(id, '应用技能的总大小超过上限。');
      const content = await readFile(path.join(packageRoot, packagePath));
      skills.set(id, [...(skills.get(id) ?? []), { path: rest.join('/'), content }]);
    }
    if (skills.size === 0) return undefined;
    for (const [id, skillFiles] of skills) assertSkill(id, skillFiles);
    return writeManagedSkills(packageRoot, {
      releaseVersion,
      skills: Array.from(skills, ([id, skillFiles]) => ({ id, files: skillFiles })),
    });
  }

  /** Makes a replaced version the current one again. Throws if its files are gone. */
  restorePrevious(previous: InstallationRecord, current: ExpectedInstallation): Promise<void> {
    return this.#operate(async () => {
      await this.#store.assertPackageRoot(previous);
      await this.#changeRegistry(({ apps }) => {
        assertExpected(apps.get(previous.appId), current);
        apps.set(previous.appId, previous);
      });
      await rm(path.join(previous.packageRoot, DELETION_MARK_FILE), { force: true });
    });
  }

  uninstall(appId: string, options: UninstallOptions = {}): Promise<{ removed: true }> {
    return this.#operate(async () => {
      this.#assertAppWritable(appId);
      const previous = await this.requireInstalled(appId, options.expectedInstallation);
      const { operationId, directory } = await this.#allocateOperationDirectory(false);
      return this.#uninstallUnderLock(previous, directory, operationId, options);
    });
  }

  async #uninstallUnderLock(
    previousApp: InstallationRecord,
    directory: string,
    operationId: string,
    { removeData, suppressBuiltinInstall, assertCurrent }: UninstallOptions,
  ): Promise<{ operationId: string; appId: string; removed: true }> {
    const { appId } = previousApp;
    const journal: UninstallJournal = {
      schemaVersion: 2,
      operation: 'uninstall',
      operationId,
      appId,
      phase: 'prepared',
      createdAt: new Date().toISOString(),
      previousApp,
      ...(suppressBuiltinInstall && { suppressBuiltinInstall }),
      ...(removeData && { removeData }),
    };
    try {
      await this.#store.assertPackageRoot(previousApp);
      await this.#store.writeJournal(directory, journal);
      await this.#reach('uninstall:after-prepared', journal);
      await this.#changeRegistry((registry) => {
        assertExpected(registry.apps.get(appId), previousApp);
        registry.apps.delete(appId);
        if (suppressBuiltinInstall) suppressInstall(registry, appId);
      }, assertCurrent);
    } catch (error) {
      await this.#cleanUp(directory);
      throw error;
    }
    await this.#reach('uninstall:after-registry', journal);
    try {
      if (removeData) await this.#moveDataInto(directory, appId);
      await this.#complete(directory, journal);
    } catch (error) {
      // The application is gone. Its next installation or the next start finishes the rest.
      this.#options.logger.warn('Failed to delete the data of a removed application', { error });
    }
    return { operationId, appId, removed: true };
  }

  /** Finishes removals of an application that is about to be installed again, so that they cannot take its new data. */
  async #finishRemovals(appId: string): Promise<void> {
    for (const directory of await this.#store.listOperationDirectories()) {
      const journal = await this.#store.readJournal(directory).catch(() => undefined);
      if (journal?.operation !== 'uninstall' || journal.appId !== appId) continue;
      await this.#recoverUninstallTransaction(directory, journal);
      await this.#complete(directory, journal);
    }
  }

  /** Moves the data of an application to where it is deleted together with the operation. */
  async #moveDataInto(directory: string, appId: string): Promise<void> {
    const data = path.join(this.#options.dataRoot, appId);
    await renameWithRetry(data, path.join(directory, 'data')).catch((error: unknown) => {
      if (errorCode(error) !== 'ENOENT') throw error;
    });
  }

  /** Returns whether an application of this id has stored anything, also one that was removed. */
  async hasData(appId: string): Promise<boolean> {
    const names = await readdir(path.join(this.#options.dataRoot, appId)).catch(() => []);
    return names.length > 0;
  }

  async listDamaged(): Promise<DamagedApp[]> {
    await this.initialize();
    return this.#findDamaged(await this.#store.readRegistry());
  }

  async #findDamaged({ apps, rejectedApps }: InstallationRegistry): Promise<DamagedApp[]> {
    const missing = await this.#findMissingPackages(apps);
    const damaged = [
      ...Array.from(rejectedApps, ([appId, { value }]) => ({ appId, record: value })),
      ...Array.from(missing.keys(), (appId) => ({ appId, record: apps.get(appId) as unknown })),
    ];
    return damaged.map(({ appId, record }) => ({
      appId,
      revision: canonicalJsonDigest(record),
      canRepair: isAppId(appId),
    }));
  }

  /** Removes the record of a damaged application, of which a copy is kept. */
  removeDamaged(
    target: Pick<DamagedApp, 'appId' | 'revision'>,
    assertCurrent?: () => void,
    { suppressBuiltinInstall = false } = {},
  ): Promise<void> {
    return this.#operate(async () => {
      const { appId, revision } = target;
      this.#assertAppWritable(appId);
      const registry = await this.#store.readRegistry();
      const damaged = await this.#findDamaged(registry);
      if (!damaged.some((item) => item.appId === appId && item.revision === revision)) {
        throw changed('installation-changed');
      }
      const record = registry.rejectedApps.get(appId)?.value ?? registry.apps.get(appId);
      await this.#store.backupDamagedRecord(appId, record, randomUUID());
      assertCurrent?.();
      await this.#changeRegistry((current) => {
        current.apps.delete(appId);
        current.rejectedApps.delete(appId);
        if (suppressBuiltinInstall) suppressInstall(current, appId);
      }, assertCurrent);
    });
  }

  /** Withdraws the official origin of packages that were signed with revoked keys. Returns their applications. */
  async reconcileRevokedSigningKeys(
    kids: ReadonlySet<string>,
    sourceUrl: string | undefined,
  ): Promise<readonly string[]> {
    await this.initialize();
    if (kids.size === 0) return Object.freeze([]);
    return this.#operate(async () => {
      await this.#store.assertManagedLayout();
      const registry = await this.#store.readRegistry();
      const revoked = Array.from(registry.apps.values()).filter(
        ({ originVerification: origin }) => {
          const isConcerned = origin?.origin === 'official' && origin.authority !== 'internal';
          return isConcerned && origin.sourceUrl === sourceUrl && kids.has(origin.kid ?? '');
        },
      );
      for (const record of revoked) {
        const { kid } = record.originVerification!;
        const originVerification: OriginVerification = {
          origin: 'unofficial',
          reason: 'revoked-key',
          ...(kid !== undefined && { kid }),
          ...(sourceUrl !== undefined && { sourceUrl }),
        };
        registry.apps.set(record.appId, { ...record, originVerification });
      }
      if (revoked.length > 0) await this.#store.writeRegistry(registry);
      return Object.freeze(revoked.map(({ appId }) => appId));
    });
  }

  /** Marks the versions that no installation uses any more. */
  markForDeletion(): Promise<MaintenanceResult> {
    return this.#runMaintenance(markOldVersionDirectories);
  }

  /** Deletes some of the marked versions. */
  collectGarbage(): Promise<MaintenanceResult> {
    return this.#runMaintenance(deleteMarkedVersions);
  }

  async #runMaintenance(task: MaintenanceTask): Promise<MaintenanceResult> {
    await this.initialize();
    this.#assertOpen();
    const skip = (skipped: NonNullable<MaintenanceResult['skipped']>): MaintenanceResult => ({
      candidates: [],
      removed: [],
      issues: [],
      skipped,
    });
    if (this.#collection || this.#activeOperations > 0) return skip('busy');
    if (this.#recoveryIssues.some(({ kind }) => kind === 'recovery')) {
      return skip('recovery-required');
    }
    this.#collection = this.#lock
      .tryRun(() => task(this.#store, (directory) => this.#deleteVersion(directory)))
      .then((result) => result ?? skip('other-session'))
      .finally(() => (this.#collection = undefined));
    return this.#collection;
  }

  /** Moves a version out of the store's sight first, so that a crash never leaves a part of it there. */
  async #deleteVersion(versionDirectory: string): Promise<void> {
    const { operationId, directory } = await this.#allocateOperationDirectory(true);
    try {
      await renameWithRetry(versionDirectory, path.join(directory, 'package'));
      await this.#options.injectFault?.('collect:after-moved', '', operationId);
    } finally {
      await this.#cleanUp(directory);
    }
  }

  async #operate<Result>(work: () => Promise<Result>): Promise<Result> {
    await this.initialize();
    this.#assertOpen();
    this.#activeOperations += 1;
    try {
      return await this.#lock.run(work);
    } finally {
      this.#activeOperations -= 1;
    }
  }

  #assertOpen(): void {
    if (!this.#isClosed) return;
    throw storeError('APP_PACKAGE_OPERATION_FAILED', 'state', 'The package manager is closed');
  }

  async #changeRegistry(
    change: (registry: InstallationRegistry) => void,
    assertCurrent?: () => void,
  ): Promise<void> {
    const registry = await this.#store.readRegistry();
    change(registry);
    await this.#store.writeRegistry(registry, assertCurrent);
  }

  async #allocateOperationDirectory(
    isIncoming: boolean,
  ): Promise<{ operationId: string; directory: string }> {
    for (let attempt = 0; attempt < maxAllocationAttempts; attempt += 1) {
      const operationId = randomUUID();
      if (!(await this.#store.operationDirectoryAvailable(operationId))) continue;
      const directory = this.#store.operationDirectory(operationId, isIncoming);
      try {
        await mkdir(directory, { mode: 0o700 });
        return { operationId, directory };
      } catch (error) {
        if (errorCode(error) !== 'EEXIST') throw error;
      }
    }
    const message = '无法分配未占用的事务目录。';
    throw storeError('APP_PACKAGE_STORE_IO_FAILED', 'state', message, {
      details: { retryable: true },
    });
  }

  async #reach(point: string, { appId, operationId }: OperationJournal): Promise<void> {
    await this.#options.injectFault?.(point, appId, operationId);
  }

  /** Ends a change that has taken effect. What fails here is repeated at the next start. */
  async #complete(directory: string, journal: OperationJournal): Promise<void> {
    const committed = { ...journal, phase: 'state-committed' } as const;
    await this.#store.writeJournal(directory, committed).catch((error: unknown) => {
      this.#options.logger.warn('Failed to write the journal of a finished change', { error });
    });
    await this.#reach(`${journal.operation}:after-state-committed`, journal);
    await this.#cleanUp(directory);
  }

  async #cleanUp(directory: string): Promise<void> {
    await this.#store.removeTransaction(directory).catch((error: unknown) => {
      this.#options.logger.warn('Failed to remove the files of a finished change', { error });
    });
  }

  async #recover(): Promise<RecoveryIssue[]> {
    const issues: RecoveryIssue[] = [];
    for (const directory of await this.#store.listOperationDirectories()) {
      let journal: OperationJournal | undefined;
      try {
        journal = await this.#store.readJournal(directory);
        // An installation has either changed the registry or not. Files that it has left are old versions.
        if (journal?.operation === 'uninstall')
          await this.#recoverUninstallTransaction(directory, journal);
      } catch (error) {
        issues.push(await this.#setAside(directory, journal?.appId, errorMessage(error)));
        continue;
      }
      try {
        await this.#store.removeTransaction(directory);
      } catch (error) {
        issues.push({ kind: 'staging-cleanup', message: errorMessage(error) });
      }
    }
    return issues;
  }

  /** Throws if the registry contradicts the journal. */
  async #recoverUninstallTransaction(
    directory: string,
    { appId, phase, previousApp, suppressBuiltinInstall, removeData }: UninstallJournal,
  ): Promise<'rolled-back' | 'committed'> {
    const registry = await this.#store.readRegistry();
    const { apps, rejectedApps, builtinInstallSuppressions } = registry;
    const damage = rejectedApps.get(appId);
    if (damage) throw new Error(damage.message);
    const current = apps.get(appId);
    if (current) {
      if (current.operationId === previousApp.operationId) return 'rolled-back';
      // The application was removed and then installed again.
      if (phase === 'state-committed') return 'committed';
      throw new Error('卸载恢复时当前版本已被其他操作修改。');
    }
    if (suppressBuiltinInstall && !builtinInstallSuppressions?.includes(appId)) {
      throw new Error('卸载状态已提交，但内置应用主动移除选择缺失。');
    }
    // Later data is that of another installation.
    if (removeData && phase === 'prepared') await this.#moveDataInto(directory, appId);
    return 'committed';
  }

  /** Keeps the files of a change that cannot be recovered, out of the way of further changes. */
  async #setAside(
    directory: string,
    appId: string | undefined,
    message: string,
  ): Promise<RecoveryIssue> {
    const issue = { message, ...(appId !== undefined && { appId }) };
    try {
      await rename(directory, await this.#store.reserveSetAsidePath(directory));
      return { kind: 'set-aside', ...issue };
    } catch {
      return { kind: 'recovery', ...issue };
    }
  }

  #assertAppWritable(appId: string): void {
    const issue = this.#recoveryIssues.find(
      (candidate) =>
        candidate.kind === 'recovery' &&
        (candidate.appId ?? appId).toLowerCase() === appId.toLowerCase(),
    );
    if (!issue) return;
    const message = '应用存在尚未解决的恢复事务，拒绝开始新的写操作。';
    throw storeError('APP_PACKAGE_RECOVERY_REQUIRED', 'recover', message, {
      details: { appId, retryable: true },
      cause: issue.message,
    });
  }

  async #withRegistryIssues(
    { issues }: InitializationReport,
    { apps, rejectedApps }: InstallationRegistry,
  ): Promise<InitializationReport> {
    const rejected = Array.from(rejectedApps, ([appId, { message }]) => ({ appId, message }));
    const missing = Array.from(await this.#findMissingPackages(apps), ([appId, message]) => ({
      appId,
      message,
    }));
    return { issues: [...issues, ...rejected, ...missing] };
  }

  /** Returns what is wrong with the files of installations, by application. */
  async #findMissingPackages(
    apps: ReadonlyMap<string, InstallationRecord>,
  ): Promise<Map<string, string>> {
    const faults = new Map<string, string>();
    for (const [appId, record] of apps) {
      await this.#store.assertPackageRoot(record).catch((error: unknown) => {
        faults.set(appId, errorMessage(error));
      });
    }
    return faults;
  }
}

function assertSkill(id: string, files: readonly { path: string; content: Buffer }[]): void {
  const document = files.find((file) => file.path === 'SKILL.md');
  try {
    parseSkillMarkdown(document?.content.toString('utf8') ?? '', id);
  } catch (error) {
    throw invalidSkill(id, errorMessage(error), error);
  }
}

function invalidSkill(id: string, message: string, cause?: unknown): AppPackageError {
  const details = { packagePath: `${PACKAGE_SKILLS_FOLDER}${id}/SKILL.md` };
  return new AppPackageError('APP_PACKAGE_INVALID', 'install', message, { details, cause });
}

function suppressInstall(registry: InstallationRegistry, appId: string): void {
  const suppressed = registry.builtinInstallSuppressions ?? [];
  registry.builtinInstallSuppressions = [...new Set([...suppressed, appId])];
}

function assertExpected(
  current: InstallationRecord | undefined,
  expected: ExpectedInstallation | undefined,
): void {
  if (
    expected &&
    (current?.installationId !== expected.installationId ||
      current.operationId !== expected.operationId)
  ) {
    throw changed('installation-changed');
  }
}

function changed(message: string): AppPackageError {
  return new AppPackageError('APP_PACKAGE_CONFLICT', 'install', message);
}

/** Flushes everything below a directory. This is much faster than flushing each file as soon as it is written. */
async function syncTree(directory: string): Promise<void> {
  const entries = await readdir(directory, { recursive: true, withFileTypes: true });
  await mapWithConcurrency(entries, maxConcurrentFlushes, async (entry) => {
    const file = path.join(entry.parentPath, entry.name);
    if (entry.isDirectory()) {
      await syncDirectory(file);
      return;
    }
    // Windows flushes only what is open for writing.
    const handle = await open(file, 'r+');
    await handle.sync().finally(() => handle.close());
  });
  await syncDirectory(directory);
}
