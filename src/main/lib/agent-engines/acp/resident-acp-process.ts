import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import { JsonRpcError, type TransportReason } from '../failures/acp-errors.ts';
import { ENGINE_DIAGNOSTICS, type EngineDiagnosticSink } from '../processes/engine-diagnostics.ts';
import type { EngineProcess } from '../processes/engine-process.ts';
import type { ProcessTelemetryHandle } from '../processes/process-telemetry.ts';
import type { EnginePlatform } from '../processes/terminate-process-tree.ts';
import { ACP_PROCESS_EXIT_OBSERVATION_MS } from './exit-observation.ts';
import type { JsonRpcConnection } from './json-rpc-connection.ts';
import type { OpenedAcpSession } from './open-session.ts';

const PROCESS_REAP_RETRY_MS = 1000;
const HEALTH_TIMEOUT_MS = 10_000;
const ABANDONED_OPEN_TIMEOUT_MS = 15_000;
/** A standard method, because engines write to their standard error about any that they do not know. */
const HEALTH_METHOD = 'session/list';
const healthIntervalMs = 60_000;
const healthConfirmationMs = 60_000;
const idleTimeoutMs = 5 * 60_000;

interface ResidentDeps {
  process: Pick<EngineProcess, 'terminate'>;
  connection: Pick<
    JsonRpcConnection,
    'request' | 'close' | 'transportFailure' | 'pendingRequestCount'
  >;
  telemetry?: ProcessTelemetryHandle;
  platform: EnginePlatform;
  onDiagnostic: EngineDiagnosticSink;
  onStopped: () => void;
}

/** Keeps an engine process alive between sessions. It serves one at a time, and starts out serving one. */
export class ResidentAcpProcess {
  readonly #deps: ResidentDeps;
  readonly #healthMonitor: NodeJS.Timeout;
  #idle: NodeJS.Timeout | undefined;
  #stopping: Promise<void> | undefined;
  #healthConfirmation: Promise<void> | undefined;
  #reapers = 0;
  #isServing = true;
  #isDraining = false;
  /** The last session, which the engine still has open. */
  idleSession: OpenedAcpSession | undefined;

  constructor(deps: ResidentDeps) {
    this.#deps = deps;
    this.#healthMonitor = setInterval(() => void this.probeHealth(), healthIntervalMs).unref();
  }

  get isAvailable(): boolean {
    return !this.#isServing && !this.#isDraining && this.#reapers === 0;
  }

  acquire(): void {
    this.#isServing = true;
    clearTimeout(this.#idle);
  }

  release(idleSession?: OpenedAcpSession): void {
    this.#isServing = false;
    this.idleSession = idleSession;
    this.#settleIdle();
  }

  /** Stops the process as soon as it serves no session. */
  retire(): void {
    this.#isDraining = true;
    this.#settleIdle();
  }

  /** Resolves when the process is gone. With `waitForExit`, an exit that is under way can be seen first. */
  stop(reason: TransportReason = 'connection-closed', waitForExit = false): Promise<void> {
    this.#isDraining = true;
    clearTimeout(this.#idle);
    clearInterval(this.#healthMonitor);
    if (this.#stopping) return this.#stopping;
    this.#stopping = this.#terminate(waitForExit);
    const isUnhealthy = reason === 'health-timeout';
    this.#deps.connection.close(
      isUnhealthy ? 'Resident engine did not answer health probe' : 'Resident engine stopped',
      reason,
    );
    return this.#stopping;
  }

  /** Works like `stop`, whose failures have been reported by the time it rejects. */
  stopInBackground(reason?: TransportReason, waitForExit?: boolean): void {
    this.stop(reason, waitForExit).catch(() => {});
  }

  async probeHealth(): Promise<boolean> {
    const { connection, platform } = this.#deps;
    const probe = connection.request(HEALTH_METHOD, {}).then(
      () => true,
      (error: unknown) => error instanceof JsonRpcError && error.rpcCode !== undefined,
    );
    const answersWithin = (ms: number) => withDeadline(ms, () => probe).catch(() => false);
    if (await answersWithin(HEALTH_TIMEOUT_MS)) return true;
    if (connection.transportFailure) return false;
    // On Windows a virus scanner can stall a busy engine for a long time.
    const isBusy = platform.isWindows && connection.pendingRequestCount > 1;
    if (!isBusy) this.stopInBackground('health-timeout');
    else if (!this.#healthConfirmation) {
      this.#healthConfirmation = this.#confirmHealth(answersWithin(healthConfirmationMs));
    }
    return false;
  }

  /** Closes the session of an open that nobody waits for any more. Never rejects. */
  async reapAbandonedOpen(openPromise: Promise<{ sessionId: string }>): Promise<void> {
    this.#reapers += 1;
    try {
      await withDeadline(ABANDONED_OPEN_TIMEOUT_MS, async (deadline) => {
        const opened = await openPromise.catch(() => undefined);
        if (!opened || deadline.aborted) return;
        await this.#deps.connection.request('session/close', { sessionId: opened.sessionId });
      });
    } catch (cause) {
      this.#isDraining = true;
      this.#reportCleanupFailure(
        new Error('Abandoned resident session could not be reclaimed', { cause }),
      );
    }
    this.#reapers -= 1;
    this.#settleIdle();
  }

  async #confirmHealth(lateAnswer: Promise<boolean>): Promise<void> {
    if (!(await lateAnswer)) this.stopInBackground('health-timeout');
    this.#healthConfirmation = undefined;
  }

  #settleIdle(): void {
    clearTimeout(this.#idle);
    if (this.#isServing || this.#reapers > 0) return;
    if (this.#isDraining) this.stopInBackground();
    else this.#idle = setTimeout(() => this.stopInBackground(), idleTimeoutMs).unref();
  }

  async #terminate(waitForExit: boolean): Promise<void> {
    const { process, telemetry, onStopped } = this.#deps;
    if (waitForExit) await pause(ACP_PROCESS_EXIT_OBSERVATION_MS);
    try {
      await process.terminate().catch(async (error: unknown) => {
        this.#reportCleanupFailure(error);
        await pause(PROCESS_REAP_RETRY_MS);
        await process.terminate();
      });
    } catch (error) {
      this.#reportCleanupFailure(error);
      this.#stopping = undefined;
      throw error;
    }
    await telemetry?.close();
    onStopped();
  }

  #reportCleanupFailure(error: unknown): void {
    const detail = { level: 'warn', error: errorMessage(error) } as const;
    this.#deps.onDiagnostic(ENGINE_DIAGNOSTICS.cleanupFailed, detail);
  }
}

/** Waits without keeping the application alive. */
function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds).unref());
}
