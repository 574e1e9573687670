import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { InstallResult } from '../store/install-package.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { AppPackageManager, InitializationReport } from '../store/package-manager.ts';
import type { AppLauncher } from './app-launcher.ts';
import type { EnabledRegistry, InstallReceiptStore } from './app-state.ts';
import type { CatalogPublisher } from './catalog-publisher.ts';
import type { InstalledIconCache } from './installed-icons.ts';
import type { LifecycleOptions } from './lifecycle-options.ts';

interface LaunchProblem {
  readonly appId: string;
  readonly error: string;
}

export interface StartupReport {
  readonly recovery: InitializationReport;
  readonly installedApps: readonly InstallationRecord[];
  readonly failures: readonly LaunchProblem[];
}

export type CatalogPreparation = Omit<StartupReport, 'failures'>;

interface StartupOptions extends Pick<
  LifecycleOptions<unknown>,
  'waitForAuthorization' | 'installStartupUpdates'
> {
  readonly packages: AppPackageManager;
  readonly receipts: InstallReceiptStore;
  readonly enabled: EnabledRegistry;
  readonly launcher: AppLauncher;
  readonly publisher: CatalogPublisher;
  readonly icons: InstalledIconCache;
  readonly log: Pick<CategoryLogger, 'info' | 'warn' | 'error'>;
  readonly signal: AbortSignal;
}

/** Starts the applications that an identity has installed. */
export class AppStartup {
  readonly #options: StartupOptions;
  #catalogPreparation: Promise<CatalogPreparation> | undefined;

  constructor(options: StartupOptions) {
    this.#options = options;
  }

  /** Installs the updates that have waited for this, and starts what is enabled. */
  async run(signal: AbortSignal): Promise<StartupReport> {
    const { recovery, installedApps } = await this.prepareCatalog(signal);
    const updates = await this.#installStartupUpdates(installedApps, signal);
    const updated = new Map(updates.map(({ record }) => [record.appId, record]));
    const records = installedApps.map((record) => updated.get(record.appId) ?? record);
    const failures: LaunchProblem[] = [];
    for (const record of records) {
      signal.throwIfAborted();
      if (!this.#options.enabled.isEnabled(record.appId)) continue;
      try {
        await this.#options.launcher.activate(record, signal);
      } catch (error) {
        signal.throwIfAborted();
        await this.#handleStartupFailure(record, error, failures, updates);
      }
    }
    return { recovery, installedApps, failures };
  }

  async #installStartupUpdates(
    records: readonly InstallationRecord[],
    signal: AbortSignal,
  ): Promise<readonly InstallResult[]> {
    const updates = (await this.#options.installStartupUpdates?.(records, signal)) ?? [];
    for (const { record, previous } of updates) {
      if (previous) await this.#options.receipts.addStartupUpdate(previous, record);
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
    const recovery = await this.#options.packages.initialize();
    await wait();
    const { issues } = recovery;
    if (issues.length > 0) {
      const message = 'NKAPP package recovery completed with unresolved issues';
      this.#options.log.warn(message, { issueCount: issues.length, issues });
    }
    const installedApps = await this.#options.packages.list();
    await wait();
    const areStatesDamaged = await this.#options.enabled.initialize(
      installedApps.map(({ appId }) => appId),
      issues.flatMap(({ appId }) => appId ?? []),
    );
    const areReceiptsDamaged = await this.#options.receipts.initialize();
    if (areStatesDamaged || areReceiptsDamaged) {
      const message = 'Failed to read the state of the installed applications';
      this.#options.log.error(message, { areStatesDamaged, areReceiptsDamaged });
    }
    await this.#options.icons.prepare(installedApps);
    await wait();
    this.#options.signal.throwIfAborted();
    this.#options.publisher.publishPreparedCatalogs(installedApps, 'pending');
    return { recovery, installedApps };
  }

  async #handleStartupFailure(
    record: InstallationRecord,
    error: unknown,
    failures: LaunchProblem[],
    updates: readonly InstallResult[],
  ): Promise<void> {
    const { launcher, log } = this.#options;
    const { appId, version, operationId } = record;
    if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED') || !launcher.hasAccess(record)) {
      log.info('Installed NKAPP projection deferred while MCP lifecycle is suspended', { appId });
      await launcher.abandon(record, 'nkapp-startup-projection-deferred');
      return;
    }
    launcher.recordFailure(record, error);
    const message = errorMessage(error);
    failures.push({ appId, error: message });
    log.error('Failed to activate installed NKAPP', {
      appId,
      version,
      error: message,
    });
    await launcher.abandon(record, 'nkapp-startup-activation-failed');
    const update = updates.find((candidate) => candidate.record.operationId === operationId);
    if (!update?.previous || !(await launcher.restorePrevious(update.previous, record))) return;
    await launcher.restore(appId);
  }
}
