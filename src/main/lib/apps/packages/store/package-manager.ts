import { randomUUID } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { renameWithRetry } from '#platform/system/rename-retry.ts';
import {
  type AppPackageLimits,
  defaultPackageLimits,
  DELETION_MARK_FILE,
  packageStoreLayout,
} from '../../constants.ts';
import { AppPackageError } from '../errors.ts';
import type { PackageInspection } from '../inspect.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import { type DamagedApp, findDamaged, findMissingPackages, listFaults } from './damaged-apps.ts';
import { assertExpected, changed, type ExpectedInstallation } from './expected-installation.ts';
import {
  copyArchive,
  inspectArchive,
  installPackage,
  type InstallResult,
  type PackageInstallOptions,
} from './install-package.ts';
import type { InstallationRecord } from './installation-record.ts';
import type { UninstallJournal } from './journal.ts';
import {
  deleteMarkedVersions,
  type MaintenanceResult,
  type MaintenanceTask,
  markOldVersionDirectories,
} from './maintenance.ts';
import { AppPackageStore, type InstallationRegistry } from './package-store.ts';
import { storeError } from './store-files.ts';
import { StoreTransactions, type TransactionOptions } from './store-transactions.ts';
import { StoreWriteLock } from './write-lock.ts';

interface ManagerOptions extends TransactionOptions {
  readonly rootDir: string;
  readonly limits?: Partial<AppPackageLimits>;
}

export interface InitializationReport {
  readonly issues: readonly { readonly appId?: string; readonly message: string }[];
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
  readonly #transactions: StoreTransactions;
  readonly #lock: StoreWriteLock;
  readonly #limits: AppPackageLimits;
  #initialization: Promise<InitializationReport> | undefined;
  #activeOperations = 0;
  #collection: Promise<MaintenanceResult> | undefined;
  #isClosed = false;

  constructor(options: ManagerOptions) {
    this.#options = options;
    this.#store = new AppPackageStore(options.rootDir);
    this.#transactions = new StoreTransactions(this.#store, options);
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
      const issues = await this.#transactions.recover();
      return { issues: [...issues, ...(await listFaults(this.#store, registry))] };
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
    const faults = await findMissingPackages(this.#store, apps);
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
      const { directory } = await this.#transactions.allocate(true);
      try {
        const snapshot = await copyArchive(archivePath, directory, this.#limits, signal);
        return (await inspectArchive(snapshot, this.#limits, originVerification)).inspection;
      } finally {
        await this.#transactions.cleanUp(directory);
      }
    });
  }

  /** Installs a package, or replaces the installed version of its application. */
  install(archivePath: string, options: PackageInstallOptions = {}): Promise<InstallResult> {
    return this.#operate(async () => {
      const operation = await this.#transactions.allocate(true);
      const context = {
        store: this.#store,
        transactions: this.#transactions,
        limits: this.#limits,
      };
      try {
        return await installPackage(context, archivePath, operation, options);
      } finally {
        await this.#transactions.cleanUp(operation.directory);
      }
    });
  }

  /** Makes a replaced version the current one again. Throws if its files are gone. */
  restorePrevious(previous: InstallationRecord, current: ExpectedInstallation): Promise<void> {
    return this.#operate(async () => {
      await this.#store.assertPackageRoot(previous);
      await this.#store.changeRegistry(({ apps }) => {
        assertExpected(apps.get(previous.appId), current);
        apps.set(previous.appId, previous);
      });
      await rm(path.join(previous.packageRoot, DELETION_MARK_FILE), { force: true });
    });
  }

  uninstall(appId: string, options: UninstallOptions = {}): Promise<{ removed: true }> {
    return this.#operate(async () => {
      this.#transactions.assertWritable(appId);
      const previous = await this.requireInstalled(appId, options.expectedInstallation);
      const { operationId, directory } = await this.#transactions.allocate(false);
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
      await this.#transactions.reach('uninstall:after-prepared', journal);
      await this.#store.changeRegistry((registry) => {
        assertExpected(registry.apps.get(appId), previousApp);
        registry.apps.delete(appId);
        if (suppressBuiltinInstall) suppressInstall(registry, appId);
      }, assertCurrent);
    } catch (error) {
      await this.#transactions.cleanUp(directory);
      throw error;
    }
    await this.#transactions.reach('uninstall:after-registry', journal);
    try {
      if (removeData) await this.#transactions.moveDataInto(directory, appId);
      await this.#transactions.complete(directory, journal);
    } catch (error) {
      // The application is gone. Its next installation or the next start finishes the rest.
      this.#options.logger.warn('Failed to delete the data of a removed application', { error });
    }
    return { operationId, appId, removed: true };
  }

  /** Returns whether an application of this id has stored anything, also one that was removed. */
  async hasData(appId: string): Promise<boolean> {
    const names = await readdir(path.join(this.#options.dataRoot, appId)).catch(() => []);
    return names.length > 0;
  }

  async listDamaged(): Promise<DamagedApp[]> {
    await this.initialize();
    return findDamaged(this.#store, await this.#store.readRegistry());
  }

  /** Removes the record of a damaged application, of which a copy is kept. */
  removeDamaged(
    target: Pick<DamagedApp, 'appId' | 'revision'>,
    assertCurrent?: () => void,
    { suppressBuiltinInstall = false } = {},
  ): Promise<void> {
    return this.#operate(async () => {
      const { appId, revision } = target;
      this.#transactions.assertWritable(appId);
      const registry = await this.#store.readRegistry();
      const damaged = await findDamaged(this.#store, registry);
      if (!damaged.some((item) => item.appId === appId && item.revision === revision)) {
        throw changed('installation-changed');
      }
      const record = registry.rejectedApps.get(appId)?.value ?? registry.apps.get(appId);
      await this.#store.backupDamagedRecord(appId, record, randomUUID());
      assertCurrent?.();
      await this.#store.changeRegistry((current) => {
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
    if (this.#transactions.isBlocked) {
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
    const { operationId, directory } = await this.#transactions.allocate(true);
    try {
      await renameWithRetry(versionDirectory, path.join(directory, 'package'));
      await this.#options.injectFault?.('collect:after-moved', '', operationId);
    } finally {
      await this.#transactions.cleanUp(directory);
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
}

function suppressInstall(registry: InstallationRegistry, appId: string): void {
  const suppressed = registry.builtinInstallSuppressions ?? [];
  registry.builtinInstallSuppressions = [...new Set([...suppressed, appId])];
}
