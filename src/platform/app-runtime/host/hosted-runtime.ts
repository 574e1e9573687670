import { randomUUID } from 'node:crypto';
import path from 'node:path';
import {
  AppRuntimeError,
  HOST_ERROR_CODES,
  serializeAppRuntimeError,
} from '#shared/apps/errors.ts';
import type { RuntimeEntityIdentity } from '#shared/apps/descriptors/runtime-entities.ts';
import { untilAborted } from '#shared/async/abort.ts';
import { errorCode, errorMessage } from '#shared/errors.ts';
import { isRecord, type JsonValue } from '#shared/json.ts';
import { type ConfinedWorker, startConfinedWorker } from '../../confined-worker/confined-worker.ts';
import {
  type CapabilityRequest,
  type DebugCommand,
  type HostNotices,
  type InvocationTarget,
  type InvokeCommand,
  isWorkerOf,
  type Reply,
  type RuntimeSnapshot,
  type RuntimeState,
  type WorkerIdentity,
  type WorkerPlacement,
  type WorkerSnapshot,
} from '../protocol.ts';
import { serveWorkerDebugger } from './worker-debugger.ts';

const startTimeoutMs = 10_000;
const defaultInvocationMs = 30_000;
const capabilityTimeoutMs = 30_000;
/** How long a cancelled call may still answer by itself. */
const cancellationGraceMs = 1000;
/** A worker that fails this often within the period is left alone. */
const maxRestarts = 3;
const restartPeriodMs = 60_000;
const maxErrorTextLength = 2000;
const maxLogMessageLength = 8192;
const maxLogFieldsLength = 256 * 1024;
/** An application that answers nothing would otherwise fill the memory of this process. */
const maxInvocationsOfWorker = 256;

export interface WorkerPrograms {
  workerEntryPath: string;
  bubblewrap?: string;
}

interface Connection {
  notify: <Name extends keyof HostNotices>(method: Name, params: HostNotices[Name]) => void;
  callCapability: (request: CapabilityRequest) => Promise<unknown>;
  onWorkersChanged: () => void;
}

interface Invocation {
  worker: RunningWorker;
  command: InvokeCommand;
  deadlineAt: number;
  entity: RuntimeEntityIdentity;
  traceId: string;
  cancellation: AbortController;
}

interface RunningWorker {
  placement: WorkerPlacement;
  identity: WorkerIdentity;
  process: ConfinedWorker;
  isReady: boolean;
  lastHeartbeatAt: number | null;
  errorText: string;
  /** Names this run of the application's module in its calls. */
  instanceId: string;
}

/** The workers of one activated application. */
export class HostedRuntime {
  readonly #runtimeId: string;
  readonly #hostId: string;
  readonly #programs: WorkerPrograms;
  readonly #connection: Connection;
  readonly #workers = new Map<string, RunningWorker>();
  readonly #invocations = new Map<string, Invocation>();
  readonly #restarts = new Map<string, number[]>();
  /** What ends the use of each debugger, by the id of its command. */
  readonly #debuggers = new Map<string, AbortController>();
  #state: RuntimeState = 'idle';

  constructor(runtimeId: string, hostId: string, programs: WorkerPrograms, connection: Connection) {
    this.#runtimeId = runtimeId;
    this.#hostId = hostId;
    this.#programs = programs;
    this.#connection = connection;
  }

  get #isEnding(): boolean {
    return this.#state === 'stopping' || this.#state === 'stopped';
  }

  get processGroups(): number[] {
    return [...this.#workers.values()].map(({ process }) => process.pid);
  }

  /** Starts workers. Those that run already go on. */
  async start(placements: readonly WorkerPlacement[]): Promise<RuntimeSnapshot> {
    if (this.#state === 'idle') this.#state = 'starting';
    await Promise.all(placements.map((placement) => this.#startWorker(placement, 1)));
    this.#state = 'running';
    return this.snapshot();
  }

  async stop(): Promise<void> {
    this.#state = 'stopping';
    await Promise.all(
      [...this.#workers.values()].map(({ process }) => {
        process.stop();
        return process.exited;
      }),
    );
    this.#state = 'stopped';
  }

  snapshot(): RuntimeSnapshot {
    const workers = [...this.#workers.values()].map((worker): WorkerSnapshot => {
      return {
        ...worker.identity,
        state: worker.isReady ? 'running' : 'starting',
        lastHeartbeatAt: worker.lastHeartbeatAt,
        activeInvocationCount: this.#countInvocations(worker),
        pendingInvocationCount: 0,
      };
    });
    return {
      state: this.#state,
      hostId: this.#hostId,
      hostPid: process.pid,
      workers,
      workerProcessCount: workers.length,
      activeInvocations: this.#invocations.size,
    };
  }

  #countInvocations(worker: RunningWorker): number {
    return [...this.#invocations.values()].filter((call) => call.worker === worker).length;
  }

  /** Tells application code that nobody waits any longer. The call ends soon, whatever that code does. */
  cancel(commandId: string): void {
    this.#debuggers.get(commandId)?.abort();
    const invocation = this.#invocations.get(commandId);
    if (!invocation) return;
    const { worker, traceId, cancellation } = invocation;
    worker.process.peer.notify('cancel', commandId);
    const details = { ...worker.identity, requestId: commandId, traceId };
    this.#report('invocation.cancelled', worker, details);
    setTimeout(() => {
      const message = 'Invocation was cancelled';
      cancellation.abort(new AppRuntimeError('INVOCATION_CANCELLED', message));
    }, cancellationGraceMs);
  }

  async invoke(command: InvokeCommand): Promise<unknown> {
    const { id, target, operation, payload, timeoutMs = defaultInvocationMs } = command;
    const worker = this.#findWorker(target);
    if (this.#countInvocations(worker) >= maxInvocationsOfWorker) {
      const message = 'The application is busy with too many calls';
      throw new AppRuntimeError('HANDLER_FAILED', message, { retryable: true });
    }
    const cancellation = new AbortController();
    this.#invocations.set(id, {
      worker,
      command,
      entity: identifyEntity(target, operation, worker.instanceId),
      deadlineAt: Date.now() + timeoutMs,
      traceId: command.traceId ?? randomUUID(),
      cancellation,
    });
    const call = { invocationId: id, target, operation, payload };
    // A cancelled call counts until its code has ended too.
    const answered = worker.process.peer
      .call('invoke', call, timeoutMs)
      .finally(() => this.#invocations.delete(id));
    try {
      const reply = readReply(await untilAborted(answered, cancellation.signal));
      if (reply.ok) return reply.value;
      const { code, message, ...options } = reply.error;
      throw new AppRuntimeError(code, message, options);
    } catch (error) {
      throw this.#describeFailure(error, worker, id);
    }
  }

  #describeFailure(error: unknown, worker: RunningWorker, id: string): unknown {
    if (error instanceof AppRuntimeError) return error;
    const code = errorCode(error);
    if (code === 'WORKER_EXITED') {
      const message = 'The application ended while it worked';
      return new AppRuntimeError('WORKER_EXITED', message, { retryable: true });
    }
    if (code !== 'INVOCATION_TIMEOUT') {
      return new AppRuntimeError('HANDLER_FAILED', errorMessage(error));
    }
    worker.process.peer.notify('cancel', id);
    const message = 'The application did not answer in time';
    return new AppRuntimeError('INVOCATION_TIMEOUT', message, { retryable: true });
  }

  /** Runs a part of the application in a worker that developer tools can debug. Settles after they have closed. */
  async debug({ id, target }: DebugCommand, onServed: (url: string) => void): Promise<void> {
    const usual = this.#findWorker(target);
    const { placement, identity } = usual;
    const use = new AbortController();
    this.#debuggers.set(id, use);
    await this.#endWorker(usual);
    let debugged: RunningWorker | undefined;
    try {
      debugged = await this.#startWorker(placement, identity.generation + 1, true);
      const { process } = debugged;
      void process.exited.then(() => use.abort());
      use.signal.addEventListener('abort', process.stop);
      onServed(await serveWorkerDebugger(process, use));
      await process.exited;
    } finally {
      this.#debuggers.delete(id);
      if (debugged) await this.#endWorker(debugged);
      this.#restartWorker(usual, identity.generation + 2);
    }
  }

  /** Ends a worker that is to be replaced by another one. */
  async #endWorker(worker: RunningWorker): Promise<void> {
    worker.isReady = false;
    worker.process.stop();
    await worker.process.exited;
  }

  #findWorker(target: InvocationTarget): RunningWorker {
    const worker = [...this.#workers.values()].find(({ placement }) =>
      isWorkerOf(placement, target),
    );
    if (!worker?.isReady) {
      throw new AppRuntimeError('WORKER_NOT_READY', 'The application is not running yet', {
        retryable: true,
      });
    }
    return worker;
  }

  async #startWorker(
    placement: WorkerPlacement,
    generation: number,
    isDebugged = false,
  ): Promise<RunningWorker> {
    const { workerId, appId, installationId, role, packageRoot, file, globalName } = placement;
    const { workerEntryPath, bubblewrap } = this.#programs;
    let worker: RunningWorker | undefined;
    const confined = await startConfinedWorker({
      folder: packageRoot,
      program: {
        folder: path.dirname(workerEntryPath),
        file: path.basename(workerEntryPath),
        arguments: [`/app/${file}`, globalName],
      },
      memoryMb: placement.memoryMb,
      ...(isDebugged && { debuggerFile: 'uvt-debugger-bootstrap.mjs' }),
      bubblewrap,
      answer: (method, params) => worker && this.#answer(worker, method, params),
      onOutput: (text, stream) => {
        if (!worker) return;
        if (stream === 'stderr') {
          worker.errorText = (worker.errorText + text).slice(-maxErrorTextLength);
        }
        const output = { identity: worker.identity, stream, text };
        this.#connection.notify('output', { runtimeId: this.#runtimeId, output });
      },
    });
    if (this.#isEnding) {
      // The application was stopped while this process started.
      confined.stop();
      await confined.exited;
      throw new AppRuntimeError('HOST_SHUTTING_DOWN', 'The application is being stopped');
    }
    worker = {
      placement,
      process: confined,
      identity: {
        workerId,
        appId,
        installationId,
        role,
        generation,
        processInstanceId: randomUUID(),
        pid: confined.pid,
      },
      isReady: false,
      lastHeartbeatAt: null,
      errorText: '',
      instanceId: randomUUID(),
    };
    const started = worker;
    this.#workers.set(workerId, started);
    this.#connection.onWorkersChanged();
    void confined.exited.then(({ code, signal }) => this.#onExit(started, code, signal));
    try {
      await confined.peer.call('ping', null, startTimeoutMs);
    } catch (error) {
      confined.stop();
      await confined.exited;
      const reason = started.errorText.trim() || errorMessage(error);
      throw new AppRuntimeError('WORKER_EXITED', `The application did not start: ${reason}`);
    }
    started.isReady = true;
    started.lastHeartbeatAt = Date.now();
    this.#report('worker.ready', started, started.identity);
    return started;
  }

  #onExit(worker: RunningWorker, code: number | null, signal: NodeJS.Signals | null): void {
    const { workerId } = worker.placement;
    if (this.#workers.get(workerId) === worker) this.#workers.delete(workerId);
    this.#connection.onWorkersChanged();
    this.#report('worker.exit', worker, { ...worker.identity, code, signal });
    // One that ends while others still start is replaced too. `debug` replaces its own.
    if (this.#isEnding || !worker.isReady || worker.process.debuggerChannel) return;
    const now = Date.now();
    const recent = (this.#restarts.get(workerId) ?? []).filter((at) => now - at < restartPeriodMs);
    this.#restarts.set(workerId, [...recent, now]);
    if (recent.length >= maxRestarts) {
      this.#report('worker.restart-exhausted', worker, null);
      return;
    }
    this.#restartWorker(worker, worker.identity.generation + 1);
  }

  #restartWorker(worker: RunningWorker, generation: number): void {
    if (this.#isEnding) return;
    this.#report('worker.restart', worker, null);
    this.#startWorker(worker.placement, generation).catch(() =>
      this.#report('worker.restart-exhausted', worker, null),
    );
  }

  #report(event: string, { identity }: RunningWorker, details: unknown): void {
    const { workerId, generation } = identity;
    this.#connection.notify('event', {
      runtimeId: this.#runtimeId,
      event: { event, workerId, generation, details },
    });
  }

  #answer(worker: RunningWorker, method: string, params: unknown): unknown {
    const values = isRecord(params) ? params : {};
    switch (method) {
      case 'capability':
        return this.#callCapability(worker, values);
      case 'progress': {
        const invocation = this.#findInvocation(worker, values.invocationId);
        if (!invocation) return null;
        const { id: commandId } = invocation.command;
        this.#connection.notify('progress', { commandId, value: values.value });
        return null;
      }
      case 'log': {
        const invocation = this.#findInvocation(worker, values.invocationId);
        const { role, ...identity } = worker.identity;
        const { level, message, fields } = values;
        const areFieldsSmall = JSON.stringify(fields ?? null).length <= maxLogFieldsLength;
        const record = {
          schemaVersion: 1,
          timestamp: Date.now(),
          level,
          message: typeof message === 'string' ? message.slice(0, maxLogMessageLength) : message,
          ...(isRecord(fields) && { fields: areFieldsSmall ? fields : { _truncated: true } }),
          ...identity,
          workerRole: role,
          runtimeEntity:
            invocation?.entity ?? identifyOwnEntity(worker.placement, worker.instanceId),
          ...(invocation && {
            invocation: { id: invocation.command.id, traceId: invocation.traceId },
          }),
        };
        this.#connection.notify('log', { runtimeId: this.#runtimeId, record });
        return null;
      }
      default:
        throw new AppRuntimeError('INVALID_MESSAGE', `Unknown request: ${method}`);
    }
  }

  #findInvocation(worker: RunningWorker, id: unknown): Invocation | undefined {
    const invocation = this.#invocations.get(String(id));
    return invocation?.worker === worker ? invocation : undefined;
  }

  /** Who calls, and for which invocation, is stated here and never taken from the worker. */
  async #callCapability(worker: RunningWorker, values: Record<string, unknown>): Promise<Reply> {
    const { capability, operation, payload } = values;
    const current = this.#findInvocation(worker, values.invocationId);
    const { placement, identity, instanceId } = worker;
    try {
      if (!placement.allowedHostCapabilities.includes(String(capability))) {
        const message = `The application may not use ${String(capability)}`;
        throw new AppRuntimeError('ROUTE_FORBIDDEN', message);
      }
      const reply = await this.#connection.callCapability({
        id: randomUUID(),
        runtimeId: this.#runtimeId,
        capability: String(capability),
        operation: String(operation),
        payload: payload ?? null,
        identity,
        runtimeEntity: current?.entity ?? identifyOwnEntity(placement, instanceId),
        trustedContext: current?.command.trustedContext,
        trackingIdentityProof: current?.command.trackingIdentityProof,
        traceId: current?.traceId ?? randomUUID(),
        deadlineAt: current?.deadlineAt ?? Date.now() + capabilityTimeoutMs,
      });
      return readReply(reply);
    } catch (error) {
      return { ok: false, error: serializeAppRuntimeError(error) };
    }
  }
}

function identifyEntity(
  target: InvocationTarget,
  operation: string,
  instanceId: string,
): RuntimeEntityIdentity {
  switch (target.kind) {
    case 'definition':
      return { kind: 'definition', operation } as RuntimeEntityIdentity;
    case 'main':
      return { kind: 'main', mainInstanceId: instanceId };
    case 'service':
      return { kind: 'service', serviceId: target.serviceId, serviceInstanceId: instanceId };
  }
}

function identifyOwnEntity(
  { serviceId }: WorkerPlacement,
  instanceId: string,
): RuntimeEntityIdentity {
  return serviceId === undefined
    ? { kind: 'main', mainInstanceId: instanceId }
    : { kind: 'service', serviceId, serviceInstanceId: instanceId };
}

/** A worker can send anything, so its errors are rebuilt from what they may hold. */
function readReply(value: unknown): Reply {
  if (!isRecord(value)) throw new AppRuntimeError('INVALID_MESSAGE', 'The answer is malformed');
  if (value.ok === true) return { ok: true, value: value.value };
  const { code, message, retryable, details } = isRecord(value.error) ? value.error : {};
  return {
    ok: false,
    error: {
      code: HOST_ERROR_CODES.find((known) => known === code) ?? 'HANDLER_FAILED',
      message: String(message).slice(0, maxErrorTextLength),
      retryable: retryable === true,
      ...(isRecord(details) && { details: details as Record<string, JsonValue> }),
    },
  };
}
