import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  type InvocationTarget,
  isWorkerOf,
  type RuntimeSnapshot,
  type WorkerOutput,
  type WorkerPlacement,
  type WorkerSnapshot,
} from '#platform/app-runtime/protocol.ts';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import type { AppScope } from '#shared/apps/installed-apps.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import { AppHostProcess, type AppHostOptions, type DebugOptions } from './app-host-process.ts';
import type { AppRuntime, CapabilityHandler, InvokeOptions } from './app-runtime.ts';
import type { WorkerCapacityLimits, WorkerCapacitySnapshot } from './placement/worker-capacity.ts';
import type { PlacementPolicy, WorkerRequest } from './placement/worker-placement.ts';
import type { WorkerEvent } from './worker-events.ts';
import {
  parseAppWorkerLogRecord,
  truncateWorkerLogFields,
  type WorkerLogRecord,
} from './worker-logs.ts';

const maxListedWorkers = 16;

type Diagnostics = Readonly<Record<string, unknown>>;

/** What runs for one installation. Two equal plans can share a runtime. */
export interface RuntimePlan {
  readonly scope: AppScope;
  readonly workers: readonly WorkerRequest[];
}

/** What the rest of the system sees of an active runtime, such as its tools. */
export interface RuntimeProjection {
  readonly diagnostics?: Diagnostics;
  readonly details?: Diagnostics;
  isRegistered: () => boolean;
  dispose: () => void | Promise<void>;
}

export interface RuntimeSource {
  readonly plan: RuntimePlan;
  /** Names the package version and the policy that the plan was made from. */
  readonly placementIdentity: string;
  /** Without one, each worker gets a process of its own. */
  readonly placementPolicy?: PlacementPolicy;
  readonly diagnostics?: Diagnostics;
}

export interface ActivationRequest<Input> {
  readonly ownerId: string;
  readonly input: Input;
  /** True to ask an application only for its own description. */
  readonly definitionOnly?: boolean;
  /** The parts that have to run, by default all. Another activation can start the others. */
  readonly targets?: readonly InvocationTarget[];
}

/** Connects runtimes with the applications that they run. */
export interface ActivationAdapter<Input> {
  resolveSource: (input: Input) => Promise<RuntimeSource>;
  project: (
    runtime: AppRuntime,
    request: ActivationRequest<Input>,
  ) => RuntimeProjection | Promise<RuntimeProjection>;
  readonly capabilityHandler: (request: ActivationRequest<Input>) => CapabilityHandler;
  onActivated?: (activation: { ownerId: string; input: Input; snapshot: OwnerSnapshot }) => void;
  onWorkerEvent?: (notice: {
    ownerId: string;
    event: WorkerEvent;
    definitionOnly: boolean;
  }) => void;
}

export interface OwnerSnapshot {
  readonly ownerId: string;
  readonly appId: string;
  readonly installationId: string;
  readonly hostPid: number | null;
  readonly workerPids: readonly number[];
  readonly workerProcesses: readonly { pid: number; processInstanceId: string }[];
  readonly sourceDiagnostics: Diagnostics;
  readonly projectionDiagnostics: Diagnostics;
  readonly details: Diagnostics;
}

interface ActiveEntry<Input> {
  readonly request: ActivationRequest<Input>;
  readonly source: RuntimeSource;
  readonly runtime: AppRuntime;
  readonly projection: RuntimeProjection;
  readonly health: { valid: boolean };
  /** All workers of the application, and the ids of those that were started. */
  readonly workers: readonly WorkerPlacement[];
  readonly startedIds: Set<string>;
}

interface QuarantinedEntry {
  readonly runtime: AppRuntime;
  readonly projection: RuntimeProjection | undefined;
  readonly activationError: unknown;
}

/** Takes what applications log and print. */
export interface AppLogSink {
  readonly write: (record: WorkerLogRecord) => unknown;
  readonly writeOutput?: (output: WorkerOutput) => unknown;
}

interface HostOptions<Input> {
  readonly adapter: ActivationAdapter<Input>;
  readonly hostProcessOptions: AppHostOptions;
  readonly capacity?: WorkerCapacityLimits;
  readonly logger?: ReturnType<typeof createCategoryLogger>;
  readonly runtimeLogSink?: AppLogSink;
  readonly hostProcessFactory?: (options: AppHostOptions) => AppHostProcess;
}

/** Keeps at most one runtime for each owner, that is, for each installed application. */
export class AppRuntimeHost<Input> {
  readonly #options: HostOptions<Input>;
  readonly #log: ReturnType<typeof createCategoryLogger>;
  readonly #active = new Map<string, ActiveEntry<Input>>();
  /** Activations that failed, until their processes have surely ended. */
  readonly #quarantined = new Map<string, QuarantinedEntry>();
  /** The number of workers of each runtime that may still have some. */
  readonly #workerCounts = new Map<AppRuntime, number>();
  readonly #owners = new KeyedMutex();
  #hostProcess: AppHostProcess | undefined;
  #isStopped = false;

  constructor(options: HostOptions<Input>) {
    this.#options = options;
    this.#log = options.logger ?? createCategoryLogger('AppRuntime');
  }

  /** Starts what does not run yet of the application, or all of it if it runs from something else than it should. */
  activate(request: ActivationRequest<Input>): Promise<OwnerSnapshot> {
    return this.#owners.run(request.ownerId, async () => {
      const source = await this.#options.adapter.resolveSource(request.input);
      const entry = this.#active.get(request.ownerId);
      if (!entry || !this.isRuntimeReusable(entry, source)) {
        await this.#recoverAndActivate(request, source);
      } else {
        const missing = selectWorkers(entry.workers, request.targets).filter(
          ({ workerId }) => !entry.startedIds.has(workerId),
        );
        if (missing.length > 0) {
          await entry.runtime.startMore(missing);
          for (const { workerId } of missing) entry.startedIds.add(workerId);
        }
      }
      return this.getSnapshot(request.ownerId)!;
    });
  }

  async #recoverAndActivate(
    request: ActivationRequest<Input>,
    source: RuntimeSource,
  ): Promise<void> {
    const { ownerId } = request;
    this.#assertRunning();
    const quarantined = this.#quarantined.get(ownerId);
    if (quarantined) {
      const error = quarantined.activationError;
      this.#log.warn('Retrying quarantined App Runtime cleanup before activation', {
        ownerId,
        error,
      });
      await this.#cleanupQuarantined(ownerId, quarantined, 'quarantine-recovery');
    }
    const active = this.#active.get(ownerId);
    if (active) {
      this.#log.warn('Restarting App Runtime because its source or projection changed', {
        ownerId,
        appId: source.plan.scope.appId,
      });
      const reason = isSameSource(active.source, source)
        ? 'projection-recovery'
        : 'activation-source-changed';
      await this.#deactivate(ownerId, active, reason);
    }
    this.#assertRunning();
    await this.#performActivation(request, source);
  }

  async #performActivation(
    request: ActivationRequest<Input>,
    source: RuntimeSource,
  ): Promise<void> {
    const { adapter, runtimeLogSink } = this.#options;
    const { ownerId, input, definitionOnly = false } = request;
    const health = { valid: true };
    const requests = source.plan.workers;
    const workers = source.placementPolicy?.plan(requests).workers ?? requests;
    this.#assertCapacity(workers.length);
    const runtime = this.getOrCreateHostProcess().createRuntime({
      runtimeId: `${ownerId}:${randomUUID()}`,
      capabilityHandler: adapter.capabilityHandler(request),
      onWorkerEvent: (event) => {
        adapter.onWorkerEvent?.({ ownerId, event, definitionOnly });
        if (
          event.type === 'worker.restart-exhausted' ||
          event.type === 'worker.termination-failed'
        ) {
          this.#revokeAfterWorkerFailure(ownerId, health, event.type);
        }
      },
      onRuntimeLog: (record) => this.handleRuntimeLog(ownerId, source.plan, record),
      onWorkerOutput: (output) =>
        this.#writeLog(ownerId, source.plan, () => runtimeLogSink?.writeOutput?.(output)),
      onHostExit: () => this.#revokeAfterHostExit(ownerId, runtime),
    });
    this.#workerCounts.set(runtime, workers.length);
    let projection: RuntimeProjection | undefined;
    try {
      const first = selectWorkers(workers, request.targets);
      await runtime.startPlaced(first);
      projection = await adapter.project(runtime, request);
      const startedIds = new Set(first.map(({ workerId }) => workerId));
      this.#active.set(ownerId, {
        request,
        source,
        runtime,
        projection,
        health,
        workers,
        startedIds,
      });
    } catch (error) {
      const entry = { runtime, projection, activationError: error };
      this.#quarantined.set(ownerId, entry);
      await this.#cleanupQuarantined(ownerId, entry, 'activation-failed').catch(
        async (failure: unknown) => {
          const state = await readRuntimeDiagnosticSnapshot(runtime);
          const details = { ownerId, error: failure, runtime: state };
          this.#log.warn('A failed App Runtime could not be stopped', details);
        },
      );
      throw error;
    }
    adapter.onActivated?.({ ownerId, input, snapshot: this.getSnapshot(ownerId)! });
  }

  /** Each worker is a process with one cell and one thread, so the smallest limit holds for all three. */
  #assertCapacity(addedWorkers: number): void {
    const limit = Math.min(...Object.values(this.#options.capacity ?? {}));
    for (const runtime of this.#workerCounts.keys()) {
      if (runtime.snapshot().state === 'stopped') this.#workerCounts.delete(runtime);
    }
    const running = [...this.#workerCounts.values()].reduce((sum, count) => sum + count, 0);
    if (running + addedWorkers <= limit) return;
    const message = `No more than ${limit} workers of applications can run at a time`;
    throw new AppRuntimeError('WORKER_NOT_READY', message, { retryable: true });
  }

  /** Returns the worker processes of all applications for diagnostics. */
  getCapacitySnapshot(): WorkerCapacitySnapshot {
    const processes = [...this.#workerCounts.keys()].flatMap((runtime) =>
      runtime.snapshot().workers.map(({ workerId, processInstanceId, pid }) => ({
        location: { processInstanceId, pid },
        workerIds: [workerId],
        runtimeIds: [runtime.runtimeId],
        cells: [{ workerId }],
      })),
    );
    return { limits: this.#options.capacity ?? {}, processes };
  }

  /** Calls application code of an active owner. */
  async invoke(
    ownerId: string,
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    options?: InvokeOptions,
  ): Promise<unknown> {
    return this.#requireRuntime(ownerId).invoke(target, operation, payload, options);
  }

  #requireRuntime(ownerId: string): AppRuntime {
    const entry = this.#active.get(ownerId);
    if (entry?.health.valid) return entry.runtime;
    const message = 'The application is not running';
    throw new AppRuntimeError('WORKER_NOT_READY', message, { retryable: true });
  }

  /** Returns whether the part of an application was started that a call is for. */
  isStarted(ownerId: string, target: InvocationTarget): boolean {
    const entry = this.#active.get(ownerId);
    return (
      entry?.health.valid === true &&
      entry.workers.some(
        (worker) => isWorkerOf(worker, target) && entry.startedIds.has(worker.workerId),
      )
    );
  }

  getSnapshot(ownerId: string): OwnerSnapshot | undefined {
    const entry = this.#active.get(ownerId);
    if (!entry?.health.valid) return undefined;
    const { hostPid, workers } = entry.runtime.snapshot();
    const processes = new Map(
      workers.map(({ pid, processInstanceId }) => [processInstanceId, { pid, processInstanceId }]),
    );
    return {
      ownerId,
      ...entry.source.plan.scope,
      hostPid,
      workerPids: [...new Set(workers.map(({ pid }) => pid))],
      workerProcesses: [...processes.values()],
      sourceDiagnostics: entry.source.diagnostics ?? {},
      projectionDiagnostics: entry.projection.diagnostics ?? {},
      details: entry.projection.details ?? {},
    };
  }

  isRuntimeReusable(entry: ActiveEntry<Input>, source: RuntimeSource): boolean {
    if (!entry.health.valid || !isSameSource(entry.source, source)) return false;
    try {
      return entry.projection.isRegistered();
    } catch (error) {
      this.#log.warn('Failed to inspect App Runtime projection state', { error });
      return false;
    }
  }

  /** Ends the runtime of an owner. */
  deactivate(ownerId: string, reason: string): Promise<void> {
    return this.#owners.run(ownerId, async () => {
      const active = this.#active.get(ownerId);
      if (active) await this.#deactivate(ownerId, active, reason);
      const quarantined = this.#quarantined.get(ownerId);
      if (quarantined) await this.#cleanupQuarantined(ownerId, quarantined, reason);
    });
  }

  async #deactivate(ownerId: string, entry: ActiveEntry<Input>, reason: string): Promise<void> {
    entry.health.valid = false;
    this.#active.delete(ownerId);
    const { runtime, projection } = entry;
    const quarantined = { runtime, projection, activationError: undefined };
    this.#quarantined.set(ownerId, quarantined);
    await this.#cleanupQuarantined(ownerId, quarantined, reason);
  }

  /** Runs every step of the cleanup. The entry stays until all of them succeed. */
  async #cleanupQuarantined(
    ownerId: string,
    entry: QuarantinedEntry,
    reason: string,
  ): Promise<void> {
    const errors: unknown[] = [];
    const attempt = async (step: () => unknown): Promise<void> => {
      try {
        await step();
      } catch (error) {
        errors.push(error);
      }
    };
    await attempt(() => entry.projection?.dispose());
    await attempt(() => entry.runtime.retryShutdown(reason));
    if (entry.runtime.snapshot().workerProcessCount > 0) {
      errors.push(new Error(`Quarantined App Runtime still has live workers: ${ownerId}`));
    }
    if (errors.length > 0) {
      throw new AggregateError(errors, `Failed to clean quarantined App Runtime: ${ownerId}`);
    }
    if (this.#quarantined.get(ownerId) === entry) this.#quarantined.delete(ownerId);
  }

  getOrCreateHostProcess(): AppHostProcess {
    if (this.#hostProcess && !this.#hostProcess.hasExited) return this.#hostProcess;
    const { hostProcessFactory } = this.#options;
    const options: AppHostOptions = {
      ...this.#options.hostProcessOptions,
      onProcessDiagnostic: (diagnostic) =>
        this.#log[diagnostic.confirmed ? 'info' : 'warn'](
          'App Runtime Host process diagnostic',
          diagnostic,
        ),
    };
    this.#hostProcess = hostProcessFactory?.(options) ?? new AppHostProcess(options);
    return this.#hostProcess;
  }

  /** Lets developer tools debug a part of an active owner until they close. */
  async debug(ownerId: string, target: InvocationTarget, options: DebugOptions): Promise<void> {
    await this.#requireRuntime(ownerId).debug(target, options);
  }

  /** Ends the App Host with all runtimes, first politely and then by force. */
  async shutdownHostProcess(reason: string): Promise<void> {
    const host = this.#hostProcess;
    if (!host) return;
    const attempts = [
      [() => host.shutdown(reason), 'Initial App Runtime Host process shutdown failed'],
      [
        () => host.retryShutdown(`${reason}-retry`),
        'App Runtime Host process retry shutdown failed',
      ],
      [() => host.dispose(`${reason}-force`), ''],
    ] as const;
    const errors: unknown[] = [];
    for (const [attempt, message] of attempts) {
      try {
        await attempt();
        if (this.#hostProcess === host) this.#hostProcess = undefined;
        return;
      } catch (error) {
        errors.push(error);
        if (message) this.#log.warn(message, { error });
      }
    }
    throw new AggregateError(errors, 'App Runtime Host process shutdown was not confirmed');
  }

  /** Ends everything for good. */
  async shutdown(reason: string): Promise<void> {
    this.#isStopped = true;
    const entries = [...this.#active.values()];
    this.#active.clear();
    const disposals = await Promise.allSettled(
      entries.map(async ({ health, projection }) => {
        health.valid = false;
        await projection.dispose();
      }),
    );
    // The processes end whatever else fails.
    await this.shutdownHostProcess(reason);
    const failed = disposals.find((disposal) => disposal.status === 'rejected');
    if (failed) throw failed.reason;
  }

  #revokeAfterHostExit(ownerId: string, runtime: AppRuntime): void {
    void this.#owners
      .run(ownerId, async () => {
        const reason = 'host-process-exited';
        const active = this.#active.get(ownerId);
        if (active?.runtime === runtime) return this.#deactivate(ownerId, active, reason);
        const quarantined = this.#quarantined.get(ownerId);
        if (quarantined?.runtime !== runtime) return undefined;
        return this.#cleanupQuarantined(ownerId, quarantined, reason);
      })
      .catch((error: unknown) => {
        this.#log.warn('Failed to revoke App Runtime after Host exit', { ownerId, error });
      });
  }

  #revokeAfterWorkerFailure(ownerId: string, health: { valid: boolean }, event: string): void {
    void this.#owners
      .run(ownerId, async () => {
        const active = this.#active.get(ownerId);
        if (active?.health === health) await this.#deactivate(ownerId, active, event);
      })
      .catch((error: unknown) => {
        this.#log.warn('Failed to revoke App Runtime after Worker supervision failure', {
          ownerId,
          event,
          error,
        });
      });
  }

  handleRuntimeLog(ownerId: string, plan: RuntimePlan, record: unknown): void {
    if (!parseAppWorkerLogRecord(record)) return;
    const { scope } = plan;
    const { appId, installationId } = record;
    if (appId !== scope.appId || installationId !== scope.installationId) {
      this.#log.warn('Rejected App Runtime log with mismatched activation scope', {
        ownerId,
        appId,
        installationId,
      });
      return;
    }
    const fields = record.fields && truncateWorkerLogFields(record.fields);
    const bounded = { ...record, ...(fields && { fields }) };
    this.#writeLog(ownerId, plan, () => this.#options.runtimeLogSink?.write(bounded));
  }

  /** Runs after the current task, so that a slow log never delays a worker's other messages. */
  #writeLog(ownerId: string, { scope }: RuntimePlan, write: () => unknown): void {
    const run = async (): Promise<unknown> => write();
    setImmediate(() => {
      run().catch((error: unknown) => {
        const { appId } = scope;
        this.#log.warn('Failed to persist App Runtime log', { ownerId, appId, error });
      });
    });
  }

  #assertRunning(): void {
    if (!this.#isStopped) return;
    throw new AppRuntimeError('HOST_SHUTTING_DOWN', 'Applications are being stopped');
  }
}

function selectWorkers(
  workers: readonly WorkerPlacement[],
  targets: readonly InvocationTarget[] | undefined,
): readonly WorkerPlacement[] {
  if (!targets) return workers;
  return workers.filter((worker) => targets.some((target) => isWorkerOf(worker, target)));
}

function isSameSource(a: RuntimeSource, b: RuntimeSource): boolean {
  return a.placementIdentity === b.placementIdentity && isDeepStrictEqual(a.plan, b.plan);
}

type RuntimeDiagnosticSnapshot =
  | (Pick<RuntimeSnapshot, 'hostPid' | 'workerProcessCount' | 'activeInvocations'> & {
      readonly workers: readonly WorkerSnapshot[];
    })
  | { readonly snapshotUnavailable: true; readonly reason: string };

/** Returns a bounded description of a runtime for logs. */
async function readRuntimeDiagnosticSnapshot(
  runtime: AppRuntime,
): Promise<RuntimeDiagnosticSnapshot> {
  try {
    const { hostPid, workerProcessCount, activeInvocations, workers } = await runtime.refresh();
    const listed = workers.slice(0, maxListedWorkers);
    return { hostPid, workerProcessCount, activeInvocations, workers: listed };
  } catch (error) {
    return { snapshotUnavailable: true, reason: errorMessage(error) };
  }
}
