import { isDeepStrictEqual } from 'node:util';
import { errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { OriginVerification } from '../signatures/origin-verification.ts';
import type { InstallationRecord } from '../store/installation-record.ts';
import type { AppPackageManager } from '../store/package-manager.ts';
import type { InstalledAppHost } from './app-host-port.ts';
import type { EnabledRegistry, InstallReceiptStore } from './app-state.ts';
import { describeLaunchFailure, type LaunchFailure } from './compatibility.ts';

interface LauncherOptions {
  readonly packages: AppPackageManager;
  readonly runtime: InstalledAppHost;
  readonly receipts: InstallReceiptStore;
  readonly enabled: EnabledRegistry;
  readonly log: Pick<CategoryLogger, 'info' | 'warn' | 'error'>;
  /** Nothing is started any more once it is aborted. */
  readonly signal: AbortSignal;
  /** Called before an application is stopped. */
  readonly onUnavailable: (appId: string) => void;
  /** Waits while the sign-in of the identity is paused. */
  readonly waitForAuthorization?: (signal?: AbortSignal) => Promise<void>;
  readonly assertInstalledAccess?: (record: InstallationRecord) => void;
  /** Initialises applications that were installed before receipts were kept. */
  readonly initializeMissingReceipts?: boolean;
}

/** Starts and stops installed applications in the host, and remembers which of them have failed to start. */
export class AppLauncher {
  readonly #options: LauncherOptions;
  readonly #runtime: InstalledAppHost;
  readonly #receipts: InstallReceiptStore;
  readonly #log: LauncherOptions['log'];
  /** The applications that the host knows, in the order in which it learnt of them, with their origins. */
  readonly #projected = new Map<string, OriginVerification | undefined>();
  readonly #failures = new Map<string, LaunchFailure>();

  constructor(options: LauncherOptions) {
    this.#options = options;
    this.#runtime = options.runtime;
    this.#receipts = options.receipts;
    this.#log = options.log;
  }

  /** Returns whether the host knows the application. */
  isKnown(appId: string): boolean {
    return this.#projected.has(appId);
  }

  /** Makes an enabled application known to the host, and starts it if it wants to run from the start. */
  async activate(record: InstallationRecord, signal?: AbortSignal): Promise<void> {
    const { appId } = record;
    await this.#discoverInstalled(record, signal);
    this.#projected.set(appId, record.originVerification);
    if (isStartedEagerly(record)) await this.#runtime.ensureInstalled(record);
    this.#failures.delete(appId);
  }

  async #discoverInstalled(record: InstallationRecord, signal?: AbortSignal): Promise<void> {
    await this.#waitUntilMutable(signal);
    this.#options.assertInstalledAccess?.(record);
    let receipt = await this.#receipts.get(record);
    if (!receipt && this.#options.initializeMissingReceipts) {
      await this.#waitUntilMutable(signal);
      await this.#receipts.prepare(record);
      await this.completeInitialization(record, signal);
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
  async completeInitialization(
    record: InstallationRecord,
    signal: AbortSignal = this.#options.signal,
  ): Promise<void> {
    this.#options.assertInstalledAccess?.(record);
    const receipt = await this.#receipts.get(record);
    if (!receipt || receipt.completed) return;
    await this.#runtime.initializeInstalled(record, receipt.request, signal);
    const current = await this.#options.packages.get(record.appId);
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
    this.#options.signal.throwIfAborted();
  }

  hasAccess(record: InstallationRecord): boolean {
    try {
      this.#options.assertInstalledAccess?.(record);
      return true;
    } catch {
      return false;
    }
  }

  recordFailure({ appId, operationId }: InstallationRecord, error: unknown): void {
    this.#failures.set(appId, describeLaunchFailure(operationId, error));
  }

  getFailure(appId: string, operationId: string): LaunchFailure | undefined {
    const failure = this.#failures.get(appId);
    return failure?.operationId === operationId ? failure : undefined;
  }

  clearFailure(appId: string): void {
    this.#failures.delete(appId);
  }

  /** Stops an application that is about to change. It runs on if that fails. */
  async stop(appId: string, reason: string): Promise<void> {
    try {
      await this.#runtime.quiesceInstalled(appId, { revokeQueuedInputs: true });
      this.#options.onUnavailable(appId);
      await this.#runtime.stopInstalled(appId, reason);
    } catch (error) {
      await this.restore(appId);
      throw error;
    }
    await this.#forget(appId);
  }

  async #forget(appId: string): Promise<void> {
    await this.#runtime.forgetInstalled(appId);
    this.#projected.delete(appId);
  }

  /** Removes what a failed start has left in the host. */
  async abandon({ appId }: InstallationRecord, reason: string): Promise<void> {
    try {
      await this.#runtime.stopInstalled(appId, reason);
      await this.#forget(appId);
    } catch (error) {
      this.#log.warn('Failed to clean up an application that did not start', { appId, error });
    }
  }

  /** Starts the installed version again after a change has failed. */
  async restore(appId: string): Promise<void> {
    const record = await this.#options.packages.get(appId).catch(() => undefined);
    if (!record || !this.#options.enabled.isEnabled(appId) || !this.hasAccess(record)) return;
    try {
      await this.activate(record);
    } catch (error) {
      await this.abandon(record, 'nkapp-restoration-failed');
      if (hasErrorCode(error, 'APP_PROJECTION_DEFERRED')) return;
      this.recordFailure(record, error);
      const message = 'Failed to restore NKAPP runtime after package mutation failure';
      this.#log.error(message, { appId, error: errorMessage(error) });
    }
  }

  /** Starts or stops an application after its rights may have changed. */
  async reconcile(record: InstallationRecord): Promise<void> {
    const { appId, operationId, originVerification } = record;
    const isProjected = this.isKnown(appId);
    if (isProjected && !this.hasAccess(record)) {
      await this.abandon(record, 'nkapp-access-withdrawn');
    } else if (isProjected && !isDeepStrictEqual(this.#projected.get(appId), originVerification)) {
      // Its running code still has the rights of the earlier origin.
      await this.abandon(record, 'nkapp-origin-changed');
      await this.restore(appId);
    } else if (!isProjected && !this.getFailure(appId, operationId)) {
      await this.restore(appId);
    }
  }

  /** Puts the previous version back. Returns false if the new version has to stay, for example because the files of the previous one are gone. */
  async restorePrevious(
    previous: InstallationRecord,
    record: InstallationRecord,
  ): Promise<boolean> {
    try {
      await this.#options.packages.restorePrevious(previous, record);
      return true;
    } catch (error) {
      const { appId } = record;
      this.#log.error('Failed to put the previous version of an NKAPP back', { appId, error });
      return false;
    }
  }

  /** Stops all applications, the last one first. They stay enabled. */
  async stopAll(reason: string): Promise<void> {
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
}

function isStartedEagerly({ manifest }: InstallationRecord): boolean {
  const { main, service } = manifest.runtime;
  return main.activation === 'startup' || service?.activation === 'startup';
}
