import {
  type BrowserTab,
  browserExtensionId,
  DEFAULT_RELAY_PORT,
  getDefaultRelayStatus,
  type RelayStatus,
  relayStatusSchema,
} from '#shared/app-connectors/browser-relay.ts';
import { CodedError, errorMessage, hasErrorCode } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  BROWSER_RELAY_CONTROL_METHODS as methods,
  type BrowserTabHandoffResult,
} from '../runtime/control-protocol.ts';
import type { PoolProjection } from './pool-projection.ts';
import type { RelayFiles } from './relay-files.ts';
import {
  closeWorkerInstance,
  type RelayWorker,
  type RuntimeLink,
  throwCollected,
} from './relay-worker.ts';
import { waitForBrowserRelayShutdown } from './shutdown-wait.ts';
import { startWorker } from './worker-startup.ts';

interface Deps {
  createLink: (nativePipePath: string) => Promise<RuntimeLink>;
  files: Pick<RelayFiles, 'getNativePipePath' | 'removeRelayPortFile' | 'writeRelayPortFile'>;
  buildAppInfo: () => object;
  projection: PoolProjection;
  openTabInTask: (tab: BrowserTab) => Promise<BrowserTabHandoffResult>;
  /** Has the relay stopped when the application quits. */
  registerShutdown: (dispose: () => Promise<void>) => void;
  onChanged: () => void;
  /** Called after the runtime has crashed. */
  onLost: () => void;
  log: CategoryLogger;
}

const BROWSER_RELAY_DRAIN_TIMEOUT_MS = 5000;

/** Starts and stops the relay runtime, of which there is at most one. */
export class RelaySupervisor {
  readonly #deps: Deps;
  #worker: RelayWorker | undefined;
  #starting: Promise<RelayWorker> | undefined;
  #stopping: Promise<void> | undefined;
  #lastStatus = getDefaultRelayStatus();
  #isShutdownRegistered = false;
  /** Why the last start has failed, until the next one succeeds or the relay is stopped. */
  startFailure: string | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  get worker(): RelayWorker | undefined {
    return this.#worker;
  }

  get status(): RelayStatus {
    return this.#worker?.status ?? this.#lastStatus;
  }

  get isBrowserRelayStopping(): boolean {
    return this.#stopping !== undefined || this.#worker?.isShuttingDown === true;
  }

  assertBrowserRelayAvailable(): void {
    if (this.isBrowserRelayStopping) throw new CodedError('BROWSER_RELAY_SHUTTING_DOWN');
  }

  /** Returns the running runtime, and starts it first if there is none. */
  async ensureBrowserRelayRuntime(port = DEFAULT_RELAY_PORT): Promise<RelayWorker> {
    this.assertBrowserRelayAvailable();
    if (!this.#isShutdownRegistered) {
      this.#deps.registerShutdown(() => this.stop());
      this.#isShutdownRegistered = true;
    }
    if (this.#worker) {
      await this.#refreshAppInfo(this.#worker);
      this.assertBrowserRelayAvailable();
      if (this.#worker) return this.#worker;
    }
    this.#starting ??= this.#start(port).finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  /** Stops the runtime, which the next use starts again. Every step runs, even if one before it has failed. */
  stop(): Promise<void> {
    this.#stopping ??= this.#performBrowserRelayStop().finally(() => {
      this.#stopping = undefined;
      this.#deps.projection.resume();
      this.#deps.onChanged();
    });
    return this.#stopping;
  }

  /** Sends a request that is answered with the relay's status. */
  request(
    { client }: RelayWorker,
    method: string,
    params: Record<string, unknown>,
  ): Promise<RelayStatus> {
    return client.request({ method, params }, relayStatusSchema);
  }

  updateCachedStatus(worker: RelayWorker, status: RelayStatus): void {
    worker.status = status;
    this.#lastStatus = status;
    this.#deps.onChanged();
  }

  async #start(port: number): Promise<RelayWorker> {
    const { createLink, files, buildAppInfo, openTabInTask, projection, log } = this.#deps;
    const nativePipePath = files.getNativePipePath();
    try {
      const worker = await startWorker({
        link: await createLink(nativePipePath),
        start: { port, extensionIds: [browserExtensionId], appInfo: buildAppInfo() },
        onStatus: (source, status) => this.updateCachedStatus(source, status),
        onToolsChanged: (reason) => projection.schedulePoolSync(reason),
        onTabHandoff: openTabInTask,
        onLost: (source) => this.#reportLost(source),
        log,
      });
      this.#worker = worker;
      this.startFailure = undefined;
      await files.writeRelayPortFile(worker.status.port, nativePipePath);
      return worker;
    } catch (error) {
      this.startFailure = errorMessage(error);
      log.error('Failed to start Browser Relay worker', { error: this.startFailure });
      this.#deps.onChanged();
      throw error;
    }
  }

  #reportLost(lost: RelayWorker): void {
    if (!this.#forget(lost)) return;
    this.#deps.log.error('The browser relay runtime has ended unexpectedly');
    this.#deps.onLost();
  }

  /** Returns false if there is another runtime already, or none. */
  #forget(ended: RelayWorker): boolean {
    if (this.#worker !== ended) return false;
    this.#worker = undefined;
    this.#lastStatus = getDefaultRelayStatus();
    this.#deps.onChanged();
    return true;
  }

  async #refreshAppInfo(worker: RelayWorker): Promise<void> {
    try {
      await this.request(worker, methods.UPDATE_APP_INFO, { appInfo: this.#deps.buildAppInfo() });
    } catch (error) {
      const fields = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to refresh Browser Relay app info', fields);
    }
  }

  async #performBrowserRelayStop(): Promise<void> {
    const { projection, files } = this.#deps;
    const failures: unknown[] = [];
    const collect = (error: unknown): void => {
      if (!hasErrorCode(error, 'BROWSER_RELAY_SHUTTING_DOWN')) failures.push(error);
    };
    const drain = async (): Promise<void> => {
      await this.#starting?.catch(collect);
      await projection.drain();
      const worker = this.#worker;
      if (!worker) return;
      worker.isShuttingDown = true;
      await this.request(worker, methods.STOP, { reason: 'app_shutdown' });
    };
    await waitForBrowserRelayShutdown(
      drain(),
      BROWSER_RELAY_DRAIN_TIMEOUT_MS,
      'BROWSER_RELAY_DRAIN_TIMEOUT',
    ).catch(collect);
    const worker = this.#worker;
    if (worker) worker.isShuttingDown = true;
    await projection.unregisterBrowserPoolEntry(worker).catch(collect);
    if (worker) {
      // A runtime that ends late or with an error must not keep the next one from starting.
      void worker.transportClosed.then(() => this.#forget(worker));
      await closeWorkerInstance(worker).catch(collect);
    }
    if (!this.#worker) this.#lastStatus = getDefaultRelayStatus();
    this.startFailure = undefined;
    await files.removeRelayPortFile();
    throwCollected(failures, 'BROWSER_RELAY_STOP_FAILED');
  }
}
