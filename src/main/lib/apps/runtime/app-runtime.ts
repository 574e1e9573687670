import { AppRuntimeError } from '#shared/apps/errors.ts';
import type {
  CapabilityRequest,
  InvocationTarget,
  RuntimeSnapshot,
  RuntimeState,
  WorkerIdentity,
  WorkerOutput,
  WorkerPlacement,
  WorkerSnapshot,
} from '#platform/app-runtime/protocol.ts';
import type { AppHostProcess, DebugOptions, HostExitEvent } from './app-host-process.ts';
import type { WorkerEvent } from './worker-events.ts';

/** What the host knows about a call of application code. Nothing in it comes from that code. */
export interface CapabilityContext {
  readonly identity: WorkerIdentity;
  readonly runtimeEntity?: CapabilityRequest['runtimeEntity'];
  readonly trustedContext?: CapabilityRequest['trustedContext'];
  readonly trackingIdentityProof?: string;
  readonly requestId: string;
  readonly traceId: string;
  readonly deadlineAt: number;
  readonly signal: AbortSignal;
}

export type CapabilityHandler = (
  call: Pick<CapabilityRequest, 'capability' | 'operation' | 'payload'>,
  context: CapabilityContext,
) => unknown;

export interface AppRuntimeOptions {
  readonly runtimeId: string;
  readonly hostId?: string;
  readonly capabilityHandler?: CapabilityHandler;
  readonly onWorkerEvent?: (event: WorkerEvent) => void;
  readonly onWorkerOutput?: (output: WorkerOutput) => void;
  readonly onRuntimeLog?: (record: unknown) => void;
  readonly onHostExit?: (event: HostExitEvent) => void;
  readonly enableFaultInjection?: boolean;
}

export interface InvokeOptions {
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  readonly traceId?: string;
  readonly trustedContext?: Readonly<Record<string, unknown>>;
  readonly trackingIdentityProof?: string;
  readonly onProgress?: (value: unknown) => void;
}

/** One activated application in an App Host process. */
export class AppRuntime {
  readonly runtimeId: string;
  readonly options: AppRuntimeOptions;
  readonly #process: AppHostProcess;
  #snapshot: RuntimeSnapshot;
  #startAttempted = false;
  #shutdown: Promise<RuntimeSnapshot> | undefined;

  constructor(process: AppHostProcess, options: AppRuntimeOptions) {
    this.#process = process;
    this.options = options;
    this.runtimeId = options.runtimeId;
    this.#snapshot = {
      state: 'idle',
      hostId: options.hostId ?? options.runtimeId,
      hostPid: null,
      workers: [],
      workerProcessCount: 0,
      activeInvocations: 0,
    };
  }

  snapshot(): RuntimeSnapshot {
    return this.#snapshot;
  }

  /** Asks the App Host for the present state. */
  async refresh(): Promise<RuntimeSnapshot> {
    this.#snapshot = await this.#process.refreshRuntime(this);
    return this.#snapshot;
  }

  bindHostIdentity(hostId: string, hostPid: number): void {
    this.#snapshot = { ...this.#snapshot, hostId, hostPid };
  }

  markStopped(): void {
    this.#snapshot = {
      ...this.#snapshot,
      state: 'stopped',
      workers: [],
      workerProcessCount: 0,
      activeInvocations: 0,
    };
  }

  /** Keeps the list of workers in step with those that end and are started again. */
  noteWorkerEvent(event: WorkerEvent): void {
    if (event.type !== 'worker.ready' && event.type !== 'worker.exit') return;
    const { identity, type } = event;
    const others = this.#snapshot.workers.filter(
      ({ processInstanceId }) => processInstanceId !== identity.processInstanceId,
    );
    const started: WorkerSnapshot = {
      ...identity,
      state: 'running',
      lastHeartbeatAt: Date.now(),
      activeInvocationCount: 0,
      pendingInvocationCount: 0,
    };
    const workers = type === 'worker.ready' ? [...others, started] : others;
    this.#snapshot = { ...this.#snapshot, workers, workerProcessCount: workers.length };
  }

  /** Starts the workers. If that fails, the state tells whether something may still run. */
  async startPlaced(workers: readonly WorkerPlacement[]): Promise<RuntimeSnapshot> {
    const { state } = this.#snapshot;
    if (state !== 'idle') {
      const message = `Runtime ${this.runtimeId} cannot start from state "${state}"`;
      throw new AppRuntimeError('INVALID_MESSAGE', message);
    }
    this.#setState('starting');
    this.#startAttempted = true;
    try {
      this.#snapshot = await this.#process.startRuntime(this, workers);
      return this.#snapshot;
    } catch (error) {
      await this.#settleFailedStart();
      throw error;
    }
  }

  /** Starts further workers of a running application. If that fails, the others go on. */
  async startMore(workers: readonly WorkerPlacement[]): Promise<void> {
    this.#snapshot = await this.#process.startRuntime(this, workers);
  }

  async #settleFailedStart(): Promise<void> {
    try {
      await this.refresh();
    } catch (error) {
      if (error instanceof AppRuntimeError && error.code === 'TARGET_NOT_FOUND') this.#release();
      else this.#setState('stopping');
    }
  }

  async invoke(
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    options: InvokeOptions = {},
  ): Promise<unknown> {
    const { state } = this.#snapshot;
    if (state !== 'running') {
      const isEnding = state === 'stopping' || state === 'stopped';
      const message = `Runtime ${this.runtimeId} cannot invoke from state "${state}"`;
      throw new AppRuntimeError(isEnding ? 'HOST_SHUTTING_DOWN' : 'WORKER_NOT_READY', message, {
        retryable: state === 'starting',
      });
    }
    return this.#process.invokeRuntime(this, target, operation, payload, options);
  }

  async debug(target: InvocationTarget, options: DebugOptions): Promise<void> {
    await this.#process.debugRuntime(this, target, options);
  }

  /** Ends all workers. Calls in the meantime share one stop. */
  async shutdown(reason = 'runtime-shutdown'): Promise<RuntimeSnapshot> {
    if (['idle', 'stopped'].includes(this.#snapshot.state) || this.#process.hasExited) {
      return this.#release();
    }
    this.#shutdown ??= this.#stop(reason, false);
    return this.#shutdown;
  }

  /** Stops once more after a stop that failed or hangs. */
  async retryShutdown(reason = 'runtime-shutdown-retry'): Promise<RuntimeSnapshot> {
    if (!this.#startAttempted || this.#process.hasExited) return this.#release();
    this.#shutdown = this.#stop(reason, true);
    return this.#shutdown;
  }

  async #stop(reason: string, retry: boolean): Promise<RuntimeSnapshot> {
    this.#setState('stopping');
    await this.#process.stopRuntime(this, reason, retry);
    return this.#release();
  }

  #release(): RuntimeSnapshot {
    this.#process.releaseRuntime(this);
    this.markStopped();
    return this.#snapshot;
  }

  #setState(state: RuntimeState): void {
    this.#snapshot = { ...this.#snapshot, state };
  }
}
