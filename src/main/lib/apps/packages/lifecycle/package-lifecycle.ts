import type { AppSidebarEntry } from '#shared/apps/views.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import { AppCatalog } from '../../views/app-catalogs.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { DamagedApp } from '../store/damaged-apps.ts';
import type { InstallResult, PackageInstallOptions } from '../store/install-package.ts';
import type { AppPackageManager, UninstallOptions } from '../store/package-manager.ts';
import { AppLauncher } from './app-launcher.ts';
import { AppPolicy, type RemovableDamagedApp } from './app-policy.ts';
import { AppStartup, type CatalogPreparation, type StartupReport } from './app-startup.ts';
import { EnabledRegistry, InstallReceiptStore } from './app-state.ts';
import type { InstalledCatalogEntry } from './catalogs.ts';
import { CatalogPublisher, type ManagementSnapshot } from './catalog-publisher.ts';
import type { LaunchFailure } from './compatibility.ts';
import { InstalledIconCache } from './installed-icons.ts';
import type {
  InstallOutcome,
  LifecycleInstallOptions,
  LifecycleOptions,
  LocalArchivePreview,
} from './lifecycle-options.ts';
import { OldVersionCleanup } from './old-version-cleanup.ts';

/** Turns installed packages into running applications, and carries out what the user changes about them. */
export class AppPackageLifecycle<Settings = unknown> {
  readonly installedCatalog: AppCatalog<InstalledCatalogEntry>;
  readonly sidebarCatalog: AppCatalog<AppSidebarEntry>;
  readonly #options: LifecycleOptions<Settings>;
  readonly #packages: AppPackageManager;
  readonly #log: LifecycleOptions<Settings>['logger'];
  readonly #receipts: InstallReceiptStore;
  readonly #enabled: EnabledRegistry;
  readonly #icons = new InstalledIconCache();
  readonly #policy: AppPolicy;
  readonly #publisher: CatalogPublisher;
  readonly #launcher: AppLauncher;
  readonly #startup: AppStartup;
  readonly #cleanup: OldVersionCleanup;
  readonly #mutations = new KeyedMutex();
  readonly #end = new AbortController();
  #initialization: Promise<StartupReport> | undefined;

  constructor(options: LifecycleOptions<Settings>) {
    const { logger, stateDirectory, packageStore, connectors } = options;
    this.#options = options;
    this.#packages = packageStore;
    this.#log = logger;
    this.#receipts = new InstallReceiptStore(stateDirectory);
    this.#enabled = new EnabledRegistry(stateDirectory);
    this.installedCatalog = options.installedCatalog ?? new AppCatalog();
    this.sidebarCatalog = options.sidebarCatalog ?? new AppCatalog();
    this.#policy = new AppPolicy(options);
    this.#publisher = new CatalogPublisher({
      installedCatalog: this.installedCatalog,
      sidebarCatalog: this.sidebarCatalog,
      icons: this.#icons,
      logger,
      ...(connectors && { connectors }),
      isEnabled: (appId) => this.#enabled.isEnabled(appId),
      isProjected: (appId) => this.#launcher.isKnown(appId),
      isVisible: (appId) => this.#policy.isVisible(appId),
      isProtected: (appId) => this.#policy.isProtected(appId),
      isHostIntegration: (appId) => options.isHostIntegration?.(appId) ?? false,
      assertInstalledAccess: (record) => options.assertInstalledAccess?.(record),
      getFailure: ({ appId, operationId }) => this.#launcher.getFailure(appId, operationId),
    });
    const { signal } = this.#end;
    const parts = {
      ...options,
      packages: packageStore,
      receipts: this.#receipts,
      enabled: this.#enabled,
      log: logger,
      signal,
    };
    this.#launcher = new AppLauncher({
      ...parts,
      onUnavailable: (appId) => this.#publisher.markUnavailable(appId),
    });
    this.#startup = new AppStartup({
      ...parts,
      launcher: this.#launcher,
      publisher: this.#publisher,
      icons: this.#icons,
    });
    this.#cleanup = new OldVersionCleanup({ ...parts, mutations: this.#mutations });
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
    const { recovery, installedApps, failures } = await this.#startup.run(signal);
    await this.#refreshCatalogs();
    const report = { recovery, installedApps: await this.#packages.list(), failures };
    if (installedApps.length > 0) this.#cleanup.markOldVersions('startup');
    return report;
  }

  /** Lists the installed applications before any of them starts. All callers share one preparation. */
  prepareCatalog(signal?: AbortSignal): Promise<CatalogPreparation> {
    return this.#startup.prepareCatalog(signal);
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
            this.#policy.assertInstallable(candidate);
            await options.beforeCommit?.(candidate);
            const { previous, installationId, inspection } = candidate;
            const { id: appId, version } = inspection.manifest;
            // After a crash, the receipt tells that the application still has to be initialised.
            if (!previous) await this.#receipts.prepare({ appId, installationId, version });
            if (!this.#launcher.isKnown(appId)) return;
            stoppedAppId = appId;
            await this.#launcher.stop(stoppedAppId, 'nkapp-update');
          },
          assertCurrent: () => {
            this.#assertMutable();
            options.assertCurrent?.();
          },
        });
        return await this.#startInstalled(result);
      } catch (error) {
        if (stoppedAppId !== undefined) await this.#launcher.restore(stoppedAppId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
        this.#cleanup.markOldVersions('install');
      }
    });
  }

  async #startInstalled(result: InstallResult): Promise<InstallOutcome> {
    const { record, previous } = result;
    const { appId } = record;
    if (this.#enabled.getEnabled(appId) === undefined) await this.#enabled.setEnabled(appId, true);
    if (!this.#enabled.isEnabled(appId)) return { ...result, warnings: [] };
    try {
      await this.#launcher.completeInitialization(record);
      await this.#launcher.activate(record);
      return { ...result, warnings: [] };
    } catch (error) {
      await this.#launcher.abandon(record, 'nkapp-install-activation-failed');
      if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) return { ...result, warnings: [] };
      if (previous && (await this.#launcher.restorePrevious(previous, record))) throw error;
      this.#launcher.recordFailure(record, error);
      this.#log.error('Failed to start a new application', { appId, error: errorMessage(error) });
      return { ...result, warnings: ['activation-failed'] };
    }
  }

  /** Starts an application that is disabled, or that has failed to start. */
  enable(appId: string): Promise<void> {
    return this.#enqueueMutation(async () => {
      const record = await this.#requireInstalled(appId);
      if (this.#enabled.isEnabled(appId) && this.#launcher.isKnown(appId)) return;
      try {
        await this.#launcher.completeInitialization(record);
        await this.#launcher.activate(record);
        await this.#enabled.setEnabled(appId, true);
      } catch (error) {
        await this.#launcher.abandon(record, 'nkapp-enable-failed');
        if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) {
          await this.#enabled.setEnabled(appId, true);
          return;
        }
        this.#launcher.recordFailure(record, error);
        throw error;
      } finally {
        await this.#refreshCatalogs();
      }
    });
  }

  /** Stops an application until the user enables it again, also after a restart. */
  disable(appId: string): Promise<void> {
    return this.#enqueueMutation(async () => {
      this.#policy.assertNotProtected(appId, 'disable');
      if (!this.#enabled.isEnabled(appId)) return;
      try {
        await this.#launcher.stop(appId, 'nkapp-disabled');
        await this.#enabled.setEnabled(appId, false);
        this.#launcher.clearFailure(appId);
      } catch (error) {
        await this.#launcher.restore(appId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
      }
    });
  }

  /** Removes an application, and what it has stored if `removeData` is set. */
  uninstall(appId: string, options: UninstallOptions = {}): Promise<void> {
    return this.#enqueueMutation(async () => {
      this.#policy.assertNotProtected(appId, 'remove');
      await this.#packages.requireInstalled(appId, options.expectedInstallation);
      try {
        await this.#launcher.stop(appId, 'nkapp-uninstalled');
        await this.#packages.uninstall(appId, {
          ...options,
          suppressBuiltinInstall: this.#options.builtinAppIds?.has(appId) ?? false,
          assertCurrent: () => {
            this.#assertMutable();
            options.assertCurrent?.();
          },
        });
        this.#launcher.clearFailure(appId);
        await this.#enabled.remove(appId);
        await this.#receipts.remove(appId);
      } catch (error) {
        await this.#launcher.restore(appId);
        throw error;
      } finally {
        await this.#refreshCatalogs();
        this.#cleanup.markOldVersions('uninstall');
      }
    });
  }

  async listDamaged(): Promise<RemovableDamagedApp[]> {
    this.#assertMutable();
    const damaged = await this.#packages.listDamaged();
    this.#assertMutable();
    return this.#policy.describeDamaged(damaged);
  }

  removeDamaged(
    target: Pick<DamagedApp, 'appId' | 'revision'>,
    assertCurrent?: () => void,
  ): Promise<void> {
    const { appId, revision } = target;
    return this.#enqueueMutation(async () => {
      this.#policy.assertNotProtected(appId, 'remove');
      const damaged = await this.#packages.listDamaged();
      if (!damaged.some((item) => item.appId === appId && item.revision === revision)) {
        throw new Error('installation-changed');
      }
      try {
        await this.#launcher.stop(appId, 'nkapp-damaged-remove');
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
        await this.#launcher.reconcile(record);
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

  /** Returns why the installation does not run, if it has failed to start. */
  getActivationFailure(appId: string, operationId: string): LaunchFailure['reason'] | undefined {
    return this.#launcher.getFailure(appId, operationId)?.reason;
  }

  /** Ends the lifecycle for good, after the change that runs. */
  async stop(reason: string): Promise<void> {
    this.#end.abort(stopped());
    await this.#initialization?.catch(() => {});
    await this.#mutations.run('', () => this.#launcher.stopAll(reason));
    await this.#cleanup.stop();
    this.#packages.close();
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
}

function stopped(): Error {
  return new Error('NKAPP package lifecycle has already stopped');
}
