import { isDeepStrictEqual } from 'node:util';
import { AgentCapabilityError } from '#shared/apps/errors.ts';
import type { AppSidebarEntry } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { AppCatalog } from '../../views/app-catalogs.ts';
import { AppPackageError } from '../errors.ts';
import type { PackageInspection } from '../inspect.ts';
import type { InstallOrigin, OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { MaintenanceResult } from '../store/maintenance.ts';
import type {
  AppPackageManager,
  DamagedApp,
  InitializationReport,
  InstallCandidate,
  InstallResult,
  PackageInstallOptions,
  UninstallOptions,
} from '../store/package-manager.ts';
import type { InstalledAppHost } from './app-host-port.ts';
import { EnabledRegistry, InstallReceiptStore } from './app-state.ts';
import { type ConnectorApplication, type InstalledCatalogEntry } from './catalogs.ts';
import { CatalogPublisher, type ManagementSnapshot } from './catalog-publisher.ts';
import {
  assertRuntimeCompatibility,
  describeLaunchFailure,
  type LaunchFailure,
} from './compatibility.ts';
import { InstalledIconCache } from './installed-icons.ts';

const firstCleanupDelayMs = 2000;
const nextCleanupDelayMs = 250;

/** A package that the user has opened, and where it comes from. */
export interface LocalArchivePreview {
  readonly inspection: PackageInspection;
  readonly origin: InstallOrigin;
}

export interface LifecycleInstallOptions extends Omit<PackageInstallOptions, 'originVerification'> {
  readonly originVerification?: OriginVerification;
  /** Asks the user about the origin of the package before it is installed. */
  readonly verifyOrigin?: boolean;
  /** The origin that the user has approved already. */
  readonly approvedOrigin?: InstallOrigin;
}

export interface InstallOutcome extends InstallResult {
  /** "activation-failed" says that the application was installed, but does not run. */
  readonly warnings: readonly 'activation-failed'[];
}

interface LifecycleOptions<Settings> {
  readonly packageStore: AppPackageManager;
  readonly runtime: InstalledAppHost;
  readonly logger: Pick<CategoryLogger, 'info' | 'warn' | 'error'>;
  /** Holds what the lifecycle remembers about the applications of the identity. */
  readonly stateDirectory: string;
  readonly installedCatalog?: AppCatalog<InstalledCatalogEntry>;
  readonly sidebarCatalog?: AppCatalog<AppSidebarEntry>;
  /** Applications that can be neither disabled nor removed. */
  readonly protectedAppIds?: ReadonlySet<string>;
  /** Applications that the product installs by itself. */
  readonly builtinAppIds?: ReadonlySet<string>;
  /** Waits while the sign-in of the identity is paused. */
  readonly waitForAuthorization?: (signal?: AbortSignal) => Promise<void>;
  /** Old versions are deleted only while applications are switched on. */
  readonly isPlatformEnabled?: () => boolean;
  readonly prepareInstallOrigin?: (
    inspect: (verification: OriginVerification) => Promise<PackageInspection>,
    installed: readonly InstallationRecord[],
  ) => Promise<LocalArchivePreview>;
  readonly installWithOriginVerification?: (
    signal: AbortSignal,
    confirmedInstall: (verification: OriginVerification) => Promise<InstallOutcome>,
    approvedOrigin?: InstallOrigin,
  ) => Promise<InstallOutcome>;
  readonly access?: (appId: string) => { readonly visible: boolean; readonly enabled: boolean };
  readonly assertInstalledAccess?: (record: InstallationRecord) => void;
  readonly connectors?: {
    setApplications: (applications: readonly ConnectorApplication[]) => void;
  };
  readonly isHostIntegration?: (appId: string) => boolean;
  /** Initialises applications that were installed before receipts were kept. */
  readonly initializeMissingReceipts?: boolean;
  readonly settings?: Settings;
  /** Installs the updates that wait for the start of the application, and returns them. */
  readonly installStartupUpdates?: (
    records: readonly InstallationRecord[],
    signal: AbortSignal,
  ) => Promise<readonly InstallResult[]>;
}

interface LaunchProblem {
  readonly appId: string;
  readonly error: string;
}

export interface StartupReport {
  readonly recovery: InitializationReport;
  readonly installedApps: readonly InstallationRecord[];
  readonly failures: readonly LaunchProblem[];
}

type CatalogPreparation = Omit<StartupReport, 'failures'>;

/** Turns installed packages into running applications, and carries out what the user changes about them. */
export class AppPackageLifecycle<Settings = unknown> {
  readonly installedCatalog: AppCatalog<InstalledCatalogEntry>;
  readonly sidebarCatalog: AppCatalog<AppSidebarEntry>;
  readonly #options: LifecycleOptions<Settings>;
  readonly #packages: AppPackageManager;
  readonly #runtime: InstalledAppHost;
  readonly #log: LifecycleOptions<Settings>['logger'];
  readonly #receipts: InstallReceiptStore;
  readonly #enabled: EnabledRegistry;
  readonly #icons = new InstalledIconCache();
  readonly #publisher: CatalogPublisher;
  readonly #mutations = new KeyedMutex();
  readonly #end = new AbortController();
  /** The applications that the host knows, in the order in which it learnt of them, with their origins. */
  readonly #projected = new Map<string, OriginVerification | undefined>();
  readonly #launchFailures = new Map<string, LaunchFailure>();
  #initialization: Promise<StartupReport> | undefined;
  #catalogPreparation: Promise<CatalogPreparation> | undefined;
  #lastReport: StartupReport | undefined;
  #cleanupTimer: NodeJS.Timeout | undefined;
  /** Settles once the old versions are marked. It never fails. */
  #marking = Promise.resolve();

  constructor(options: LifecycleOptions<Settings>) {
    const { logger, stateDirectory, packageStore, runtime, connectors } = options;
    this.#options = options;
    this.#packages = packageStore;
    this.#runtime = runtime;
    this.#log = logger;
    this.#receipts = new InstallReceiptStore(stateDirectory);
    this.#enabled = new EnabledRegistry(stateDirectory);
    this.installedCatalog = options.installedCatalog ?? new AppCatalog();
    this.sidebarCatalog = options.sidebarCatalog ?? new AppCatalog();
    this.#publisher = new CatalogPublisher({
      installedCatalog: this.installedCatalog,
      sidebarCatalog: this.sidebarCatalog,
      icons: this.#icons,
      logger,
      ...(connectors && { connectors }),
      isEnabled: (appId) => this.#enabled.isEnabled(appId),
      isProjected: (appId) => this.#projected.has(appId),
      isVisible: (appId) => options.access?.(appId).visible ?? true,
      isProtected: (appId) => this.#isProtected(appId),
      isHostIntegration: (appId) => options.isHostIntegration?.(appId) ?? false,
      assertInstalledAccess: (record) => options.assertInstalledAccess?.(record),
      getFailure: ({ appId, operationId }) => this.#getLaunchFailure(appId, operationId),
    });
  }

  get managementSnapshot(): ManagementSnapshot {
    return this.#publisher.management;
  }

  onManagementChanged(listener: () => void): Dispose {
    return this.#publisher.onManagementChanged(listener);
  }

  /** Starts the installed applications. Later calls return the report of the first one that has succeeded. */
  async initialize(): Promise<StartupReport> {
    this.#assertMutable();
    this.#initialization ??= this.#initializeOnce(this.#end.signal).catch((error: unknown) => {
      this.#initialization = undefined;
      if (!this.#end.signal.aborted) {
        this.#log.error('Failed to start the installed applications', { error });
      }
      throw error;
    });
    return this.#initialization;
  }

  async #initializeOnce(signal: AbortSignal): Promise<StartupReport> {
    const { recovery, installedApps } = await this.prepareCatalog(signal);
    const updates = await this.#installStartupUpdates(installedApps, signal);
    const updated = new Map(updates.map(({ record }) => [record.appId, record]));
    const records = installedApps.map((record) => updated.get(record.appId) ?? record);
    const failures: LaunchProblem[] = [];
    for (const record of records) {
      signal.throwIfAborted();
      if (!this.#enabled.isEnabled(record.appId)) continue;
      try {
        await this.#activate(record, signal);
      } catch (error) {
        signal.throwIfAborted();
        await this.#handleStartupFailure(record, error, failures, updates);
      }
    }
    await this.#refreshCatalogs();
    const report = { recovery, installedApps: await this.#packages.list(), failures };
    this.#lastReport = report;
    if (installedApps.length > 0) this.#marking = this.markOldVersions('startup');
    return report;
  }

  async #installStartupUpdates(
    records: readonly InstallationRecord[],
    signal: AbortSignal,
  ): Promise<readonly InstallResult[]> {
    const updates = (await this.#options.installStartupUpdates?.(records, signal)) ?? [];
    for (const { record, previous } of updates) {
      if (previous) await this.#receipts.addStartupUpdate(previous, record);
    }
    return updates;
  }

  /** Lists the installed applications before any of them starts. All callers share one preparation. */
  prepareCatalog(signal?: AbortSignal): Promise<CatalogPreparation> {
    this.#catalogPreparation ??= this.#prepareCatalogOnce(signal).catch((error: unknown) => {
      this.#catalogPreparation = undefined;
      throw error;
    });
    return this.#catalogPreparation;
  }

  async #prepareCatalogOnce(signal?: AbortSignal): Promise<CatalogPreparation> {
    const wait = async (): Promise<void> => this.#options.waitForAuthorization?.(signal);
    await wait();
    const recovery = await this.#packages.initialize();
    await wait();
    const { issues } = recovery;
    if (issues.length > 0) {
      const message = 'NKAPP package recovery completed with unresolved issues';
      this.#log.warn(message, { issueCount: issues.length, issues });
    }
    const installedApps = await this.#packages.list();
    await wait();
    const areStatesDamaged = await this.#enabled.initialize(
      installedApps.map(({ appId }) => appId),
      issues.flatMap(({ appId }) => appId ?? []),
    );
    const areReceiptsDamaged = await this.#receipts.initialize();
    if (areStatesDamaged || areReceiptsDamaged) {
      const message = 'Failed to read the state of the installed applications';
      this.#log.error(message, { areStatesDamaged, areReceiptsDamaged });
    }
    await this.#icons.prepare(installedApps);
    await wait();
    this.#assertMutable();
    this.#publisher.publishPreparedCatalogs(installedApps, 'pending');
    return { recovery, installedApps };
  }

  /** Checks a package that the user has opened, without installing it. */
  async inspectLocalArchive(
    archivePath: string,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<LocalArchivePreview> {
    const installed = await this.#packages.list();
    this.#assertMutable();
    const { prepareInstallOrigin } = this.#options;
    if (!prepareInstallOrigin) throw new Error('origin-confirmation-unavailable');
    return prepareInstallOrigin(
      (verification) => this.#packages.inspectLocalArchive(archivePath, verification, signal),
      installed,
    );
  }

  /** Installs a package or an update. A new version that does not start is replaced by the previous one. */
  async install(
    archivePath: string,
    { verifyOrigin, approvedOrigin, signal, ...options }: LifecycleInstallOptions = {},
  ): Promise<InstallOutcome> {
    if (!verifyOrigin) {
      return this.#installOnce(archivePath, { ...options, ...(signal && { signal }) });
    }
    const { installWithOriginVerification } = this.#options;
    if (!installWithOriginVerification) throw new Error('origin-confirmation-unavailable');
    const lifecycleSignal = this.#end.signal;
    const combined = signal ? AbortSignal.any([signal, lifecycleSignal]) : lifecycleSignal;
    const expected = approvedOrigin && { expectedArchiveSha256: approvedOrigin.archiveSha256 };
    return installWithOriginVerification(
      combined,
      (originVerification) =>
        this.#installOnce(archivePath, {
          ...options,
          ...expected,
          originVerification,
          signal: combined,
        }),
      approvedOrigin,
    );
  }

  #installOnce(archivePath: string, options: PackageInstallOptions): Promise<InstallOutcome> {
    return this.#enqueueMutation(async () => {
      let stoppedAppId: string | undefined;
      try {
        const result = await this.#packages.install(archivePath, {
          ...options,
          beforeCommit: async (candidate) => {
            this.#assertInstallable(candidate);
            await options.beforeCommit?.(candidate);
            const { previous, installationId, inspection } = candidate;
            const { id: appId, version } = inspection.manifest;
            // After a crash, the receipt tells that the application still has to be initialised.
            if (!previous) await this.#receipts.prepare({ appId, installationId, version });
            if (!this.#projected.has(appId)) return;
            stoppedAppId = appId;
            await this.#stopInstalledApp(stoppedAppId, 'nkapp-update');
            await this.#forget(stoppedAppId);
          },
          assertCurrent: () => {
            this.#assertMutable();
            options.assertCurrent?.();
          },
        });
        return await this.#startInstalled(result);
      } catch (error) {
        if (stoppedAppId !== undefined) await this.#restoreCurrentInstallation(stoppedAppId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
        this.#marking = this.markOldVersions('install');
      }
    });
  }

  #assertInstallable({ inspection }: InstallCandidate): void {
    assertRuntimeCompatibility(inspection.rawManifest);
    if (this.#options.access?.(inspection.manifest.id).enabled === false) {
      const message = 'NKAPP is unavailable for this identity';
      throw new AgentCapabilityError('PERMISSION_DENIED', message);
    }
  }

  async #startInstalled(result: InstallResult): Promise<InstallOutcome> {
    const { record, previous } = result;
    const { appId } = record;
    if (this.#enabled.getEnabled(appId) === undefined) await this.#enabled.setEnabled(appId, true);
    if (!this.#enabled.isEnabled(appId)) return { ...result, warnings: [] };
    try {
      await this.#completeInitialization(record);
      await this.#activate(record);
      return { ...result, warnings: [] };
    } catch (error) {
      await this.#abandon(record, 'nkapp-install-activation-failed');
      if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) return { ...result, warnings: [] };
      if (previous && (await this.#restorePrevious(previous, record))) throw error;
      this.#recordLaunchFailure(record, error);
      this.#log.error('Failed to start a new application', { appId, error: errorMessage(error) });
      return { ...result, warnings: ['activation-failed'] };
    }
  }

  /** Starts an application that is disabled, or that has failed to start. */
  enable(appId: string): Promise<void> {
    return this.#enqueueMutation(async () => {
      const record = await this.#requireInstalled(appId);
      if (this.#enabled.isEnabled(appId) && this.#projected.has(appId)) return;
      try {
        await this.#completeInitialization(record);
        await this.#activate(record);
        await this.#enabled.setEnabled(appId, true);
      } catch (error) {
        await this.#abandon(record, 'nkapp-enable-failed');
        if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) {
          await this.#enabled.setEnabled(appId, true);
          return;
        }
        this.#recordLaunchFailure(record, error);
        throw error;
      } finally {
        await this.#refreshCatalogs();
      }
    });
  }

  /** Stops an application until the user enables it again, also after a restart. */
  disable(appId: string): Promise<void> {
    return this.#enqueueMutation(async () => {
      this.#assertNotProtected(appId, 'disable');
      if (!this.#enabled.isEnabled(appId)) return;
      try {
        await this.#stopInstalledApp(appId, 'nkapp-disabled');
        await this.#forget(appId);
        await this.#enabled.setEnabled(appId, false);
        this.#launchFailures.delete(appId);
      } catch (error) {
        await this.#restoreCurrentInstallation(appId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
      }
    });
  }

  /** Removes an application, and what it has stored if `removeData` is set. */
  uninstall(appId: string, options: UninstallOptions = {}): Promise<void> {
    return this.#enqueueMutation(async () => {
      this.#assertNotProtected(appId, 'remove');
      await this.#packages.requireInstalled(appId, options.expectedInstallation);
      try {
        await this.#stopInstalledApp(appId, 'nkapp-uninstalled');
        await this.#forget(appId);
        await this.#packages.uninstall(appId, {
          ...options,
          suppressBuiltinInstall: this.#options.builtinAppIds?.has(appId) ?? false,
          assertCurrent: () => {
            this.#assertMutable();
            options.assertCurrent?.();
          },
        });
        this.#launchFailures.delete(appId);
        await this.#enabled.remove(appId);
        await this.#receipts.remove(appId);
      } catch (error) {
        await this.#restoreCurrentInstallation(appId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
        this.#marking = this.markOldVersions('uninstall');
      }
    });
  }

  async listDamaged(): Promise<(DamagedApp & { readonly canRemove: boolean })[]> {
    this.#assertMutable();
    const damaged = await this.#packages.listDamaged();
    this.#assertMutable();
    return damaged.flatMap((item) => {
      const access = this.#options.access?.(item.appId);
      if (access?.visible === false) return [];
      const isProtected = this.#isProtected(item.appId);
      const canRepair = item.canRepair && !isProtected && access?.enabled !== false;
      return [{ ...item, canRepair, canRemove: !isProtected }];
    });
  }

  removeDamaged(
    target: Pick<DamagedApp, 'appId' | 'revision'>,
    assertCurrent?: () => void,
  ): Promise<void> {
    const { appId, revision } = target;
    return this.#enqueueMutation(async () => {
      this.#assertNotProtected(appId, 'remove');
      const damaged = await this.#packages.listDamaged();
      if (!damaged.some((item) => item.appId === appId && item.revision === revision)) {
        throw new Error('installation-changed');
      }
      try {
        await this.#stopInstalledApp(appId, 'nkapp-damaged-remove');
        await this.#forget(appId);
        await this.#enabled.retain(appId);
        const check = (): void => {
          this.#assertMutable();
          assertCurrent?.();
        };
        const suppressBuiltinInstall = this.#options.builtinAppIds?.has(appId) ?? false;
        await this.#packages.removeDamaged(target, check, { suppressBuiltinInstall });
      } finally {
        await this.#refreshCatalogs();
      }
    });
  }

  /** Runs the action with the settings of an installed application, while nothing else changes it. */
  withSettings<Result>(
    appId: string,
    action: (settings: Settings, record: InstallationRecord) => Promise<Result>,
  ): Promise<Result> {
    return this.#enqueueMutation(async () => {
      const { settings } = this.#options;
      if (settings === undefined) throw new Error('NKAPP settings service is not configured');
      return action(settings, await this.#requireInstalled(appId));
    });
  }

  /**
   * Starts and stops applications after connectors have resumed, after the identity has gained or lost access to some of
   * them, or after their signing key was revoked.
   */
  reconcile(): Promise<void> {
    return this.#enqueueMutation(async () => {
      for (const record of await this.#packages.list()) {
        const { appId, operationId, originVerification } = record;
        const isProjected = this.#projected.has(appId);
        if (isProjected && !this.#hasAccess(record)) {
          await this.#abandon(record, 'nkapp-access-withdrawn');
        } else if (
          isProjected &&
          !isDeepStrictEqual(this.#projected.get(appId), originVerification)
        ) {
          // Its running code still has the rights of the earlier origin.
          await this.#abandon(record, 'nkapp-origin-changed');
          await this.#restoreCurrentInstallation(appId);
        } else if (!isProjected && !this.#getLaunchFailure(appId, operationId)) {
          await this.#restoreCurrentInstallation(appId);
        }
      }
      await this.#refreshCatalogs();
    });
  }

  async #refreshCatalogs(): Promise<void> {
    if (this.#end.signal.aborted) return;
    try {
      const records = await this.#packages.list();
      await this.#icons.prepare(records);
      this.#assertMutable();
      this.#publisher.publishPreparedCatalogs(records);
    } catch (error) {
      this.#log.warn('Failed to refresh the installed applications', { error });
    }
  }

  async #requireInstalled(appId: string): Promise<InstallationRecord> {
    const record = await this.#packages.get(appId);
    if (!record) throw new Error(`NKAPP is not installed: ${appId}`);
    this.#options.assertInstalledAccess?.(record);
    return record;
  }

  /** Makes an enabled application known to the host, and starts it if it wants to run from the start. */
  async #activate(record: InstallationRecord, signal?: AbortSignal): Promise<void> {
    const { appId } = record;
    await this.#discoverInstalled(record, signal);
    this.#projected.set(appId, record.originVerification);
    if (isStartedEagerly(record)) await this.#runtime.ensureInstalled(record);
    this.#launchFailures.delete(appId);
  }

  async #discoverInstalled(record: InstallationRecord, signal?: AbortSignal): Promise<void> {
    await this.#waitUntilMutable(signal);
    this.#options.assertInstalledAccess?.(record);
    let receipt = await this.#receipts.get(record);
    if (!receipt && this.#options.initializeMissingReceipts) {
      await this.#waitUntilMutable(signal);
      await this.#receipts.prepare(record);
      await this.#completeInitialization(record, signal);
      receipt = await this.#receipts.get(record);
    }
    if (receipt?.completed === false) {
      throw new Error('NKAPP initialization is pending; explicitly enable to retry');
    }
    for (const baseline of receipt?.startupUpdateBaselines ?? []) {
      if (baseline.operationId === record.operationId) continue;
      this.#runtime.recordStartupUpdate?.(baseline, record);
    }
    await this.#runtime.discoverInstalled(record, signal);
  }

  /** Runs the code that an application has for its installation, unless it has run already. */
  async #completeInitialization(
    record: InstallationRecord,
    signal: AbortSignal = this.#end.signal,
  ): Promise<void> {
    this.#options.assertInstalledAccess?.(record);
    const receipt = await this.#receipts.get(record);
    if (!receipt || receipt.completed) return;
    await this.#runtime.initializeInstalled(record, receipt.request, signal);
    const current = await this.#packages.get(record.appId);
    if (
      current?.installationId !== record.installationId ||
      current.operationId !== record.operationId
    ) {
      throw new Error('Installation changed before initialization commit');
    }
    await this.#receipts.complete(record);
  }

  async #waitUntilMutable(signal: AbortSignal | undefined): Promise<void> {
    if (signal) await this.#options.waitForAuthorization?.(signal);
    this.#assertMutable();
  }

  async #handleStartupFailure(
    record: InstallationRecord,
    error: unknown,
    failures: LaunchProblem[],
    updates: readonly InstallResult[],
  ): Promise<void> {
    const { appId, version, operationId } = record;
    if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED') || !this.#hasAccess(record)) {
      this.#log.info('Installed NKAPP projection deferred while MCP lifecycle is suspended', {
        appId,
      });
      await this.#abandon(record, 'nkapp-startup-projection-deferred');
      return;
    }
    this.#recordLaunchFailure(record, error);
    const message = errorMessage(error);
    failures.push({ appId, error: message });
    this.#log.error('Failed to activate installed NKAPP', { appId, version, error: message });
    await this.#abandon(record, 'nkapp-startup-activation-failed');
    const update = updates.find((candidate) => candidate.record.operationId === operationId);
    if (!update?.previous || !(await this.#restorePrevious(update.previous, record))) return;
    await this.#restoreCurrentInstallation(appId);
  }

  /** Returns false if the new version has to stay, for example because the files of the previous one are gone. */
  async #restorePrevious(
    previous: InstallationRecord,
    record: InstallationRecord,
  ): Promise<boolean> {
    try {
      await this.#packages.restorePrevious(previous, record);
      return true;
    } catch (error) {
      const { appId } = record;
      this.#log.error('Failed to put the previous version of an NKAPP back', { appId, error });
      return false;
    }
  }

  #hasAccess(record: InstallationRecord): boolean {
    try {
      this.#options.assertInstalledAccess?.(record);
      return true;
    } catch {
      return false;
    }
  }

  #recordLaunchFailure({ appId, operationId }: InstallationRecord, error: unknown): void {
    this.#launchFailures.set(appId, describeLaunchFailure(operationId, error));
  }

  #getLaunchFailure(appId: string, operationId: string): LaunchFailure | undefined {
    const failure = this.#launchFailures.get(appId);
    return failure?.operationId === operationId ? failure : undefined;
  }

  /** Returns why the installation does not run, if it has failed to start. */
  getActivationFailure(appId: string, operationId: string): LaunchFailure['reason'] | undefined {
    return this.#getLaunchFailure(appId, operationId)?.reason;
  }

  async #stopInstalledApp(appId: string, reason: string): Promise<void> {
    try {
      await this.#runtime.quiesceInstalled(appId, { revokeQueuedInputs: true });
      this.#publisher.markUnavailable(appId);
      await this.#runtime.stopInstalled(appId, reason);
    } catch (error) {
      await this.#restoreCurrentInstallation(appId);
      throw error;
    }
  }

  async #forget(appId: string): Promise<void> {
    await this.#runtime.forgetInstalled(appId);
    this.#projected.delete(appId);
  }

  /** Removes what a failed start has left in the host. */
  async #abandon({ appId }: InstallationRecord, reason: string): Promise<void> {
    try {
      await this.#runtime.stopInstalled(appId, reason);
      await this.#forget(appId);
    } catch (error) {
      this.#log.warn('Failed to clean up an application that did not start', { appId, error });
    }
  }

  /** Starts the installed version again after a change has failed. */
  async #restoreCurrentInstallation(appId: string): Promise<void> {
    const record = await this.#packages.get(appId).catch(() => undefined);
    if (!record || !this.#enabled.isEnabled(appId) || !this.#hasAccess(record)) return;
    try {
      await this.#activate(record);
    } catch (error) {
      await this.#abandon(record, 'nkapp-restoration-failed');
      if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) return;
      this.#recordLaunchFailure(record, error);
      const message = 'Failed to restore NKAPP runtime after package mutation failure';
      this.#log.error(message, { appId, error: errorMessage(error) });
    }
  }

  /** Stops all applications, the last one first. They stay enabled. */
  async stopProjectedApps(reason: string): Promise<void> {
    for (const appId of [...this.#projected.keys()].toReversed()) {
      try {
        await this.#runtime.quiesceInstalled(appId, { revokeQueuedInputs: false });
        await this.#runtime.stopInstalled(appId, reason);
        await this.#runtime.forgetInstalled(appId);
        this.#projected.delete(appId);
      } catch (error) {
        this.#log.warn('Failed to stop installed NKAPP', { appId, reason, error });
      }
    }
  }

  /** Ends the lifecycle for good, after the change that runs. */
  async stop(reason: string): Promise<void> {
    this.#end.abort(stopped());
    clearTimeout(this.#cleanupTimer);
    await this.#initialization?.catch(() => {});
    await this.#mutations.run('', () => this.stopProjectedApps(reason));
    await this.#marking;
    this.#packages.close();
  }

  /** Marks versions that are no longer used, which are deleted in the background. */
  async markOldVersions(trigger: string): Promise<void> {
    if (!this.#isMaintained()) return;
    try {
      const result = await this.#packages.markForDeletion();
      const { issues, candidates, skipped, remaining } = result;
      if (issues.length > 0) {
        const message = 'NKAPP package deletion marking completed with issues';
        this.#log.warn(message, { trigger, result });
      } else if (candidates.length > 0 || skipped) {
        this.#log.info('NKAPP package deletion marking completed', { trigger, result });
      }
      if (remaining) this.scheduleOldVersionCleanup();
    } catch (error) {
      this.#log.warn('Failed to mark old NKAPP packages for deletion', { trigger, error });
    }
  }

  scheduleOldVersionCleanup(delayMs = firstCleanupDelayMs): void {
    if (!this.#lastReport || this.#cleanupTimer || !this.#isMaintained()) return;
    this.#cleanupTimer = setTimeout(() => {
      this.#cleanupTimer = undefined;
      void this.#mutations.run('', () => this.#collectGarbage());
    }, delayMs).unref();
  }

  async #collectGarbage(): Promise<void> {
    if (!this.#isMaintained()) return;
    try {
      const result: MaintenanceResult = await this.#packages.collectGarbage();
      const { issues, removed, skipped, remaining } = result;
      if (issues.length > 0) {
        this.#log.warn('NKAPP background package cleanup completed with issues', { result });
        return;
      }
      if (removed.length > 0 || skipped) {
        this.#log.info('NKAPP background package cleanup completed', { result });
      }
      if (remaining && !skipped) this.scheduleOldVersionCleanup(nextCleanupDelayMs);
    } catch (error) {
      this.#log.warn('Failed to run NKAPP background package cleanup', { error });
    }
  }

  #isMaintained(): boolean {
    return !this.#end.signal.aborted && (this.#options.isPlatformEnabled?.() ?? true);
  }

  async #enqueueMutation<Result>(work: () => Promise<Result>): Promise<Result> {
    return this.#mutations.run('', async () => {
      await this.initialize();
      this.#assertMutable();
      return work();
    });
  }

  #assertMutable(): void {
    if (this.#end.signal.aborted) throw stopped();
  }

  #isProtected(appId: string): boolean {
    return this.#options.protectedAppIds?.has(appId) ?? false;
  }

  #assertNotProtected(appId: string, kind: 'disable' | 'remove'): void {
    if (!this.#isProtected(appId)) return;
    const message = `The application cannot be changed: ${kind}`;
    throw new AppPackageError('APP_PACKAGE_PROTECTED', 'state', message, {
      details: { appId, kind },
    });
  }
}

function isStartedEagerly({ manifest }: InstallationRecord): boolean {
  const { main, service } = manifest.runtime;
  return main.activation === 'startup' || service?.activation === 'startup';
}

function stopped(): Error {
  return new Error('NKAPP package lifecycle has already stopped');
}
