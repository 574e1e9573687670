import { randomUUID } from 'node:crypto';
import { FramePeer } from '#platform/confined-worker/frames.ts';
import type {
  CapabilityRequest,
  DebugCommand,
  HostCommand,
  HostNotice,
  InvocationTarget,
  InvokeCommand,
  Reply,
  RuntimeSnapshot,
  WorkerPlacement,
} from '#platform/app-runtime/protocol.ts';
import { AppRuntimeError } from '#shared/apps/errors.ts';
import { longestTimerMs, waitAtMost } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { AppRuntime, type AppRuntimeOptions, type InvokeOptions } from './app-runtime.ts';
import { CapabilityCalls } from './capability-calls.ts';
import { type HostChild, launchHost, type TrustedEnvironment } from './launch-host.ts';
import { OrphanedWorkers } from './orphaned-workers.ts';
import type { TreeDiagnostic } from './terminate-process-tree.ts';
import { superviseWorkerEvents } from './worker-events.ts';

const defaultInvocationMs = 30_000;
/** The App Host answers a late invocation itself, so this side waits a little longer. */
const invocationGraceMs = 1000;

export interface HostExitEvent {
  readonly terminationConfirmed: boolean;
  readonly error?: Error;
}

export interface AppHostOptions {
  readonly hostEntryPath: string;
  readonly trustedEnvironment: TrustedEnvironment;
  readonly launcher?: (options: AppHostOptions) => HostChild;
  readonly startupTimeoutMs?: number;
  readonly commandTimeoutMs?: number;
  readonly exitTimeoutMs?: number;
  readonly onHostExit?: (event: HostExitEvent) => void;
  /** Called with each attempt to end what the workers of an exited App Host have left, on systems that report it. */
  readonly onProcessDiagnostic?: (diagnostic: TreeDiagnostic) => void;
}

export interface DebugOptions {
  readonly signal: AbortSignal;
  /** Called with the URL that opens the developer tools. */
  readonly onServed: (url: string) => void;
}

/** The process that runs the workers of all applications. It is launched when the first runtime starts. */
export class AppHostProcess {
  readonly runtimes = new Map<string, AppRuntime>();
  readonly #options: AppHostOptions;
  readonly #startupTimeoutMs: number;
  readonly #commandTimeoutMs: number;
  readonly #exitTimeoutMs: number;
  readonly #progress = new Map<string, (value: unknown) => void>();
  readonly #calls = new CapabilityCalls();
  readonly #orphans: OrphanedWorkers;
  #launch: Promise<FramePeer> | undefined;
  #child: HostChild | undefined;
  #closing = false;
  #exit: HostExitEvent | undefined;

  constructor(options: AppHostOptions) {
    this.#options = options;
    this.#startupTimeoutMs = options.startupTimeoutMs ?? 10_000;
    this.#commandTimeoutMs = options.commandTimeoutMs ?? 15_000;
    this.#exitTimeoutMs = options.exitTimeoutMs ?? 2000;
    this.#orphans = new OrphanedWorkers(this.#exitTimeoutMs, options.onProcessDiagnostic);
  }

  get hasExited(): boolean {
    return this.#exit !== undefined;
  }

  createRuntime(options: AppRuntimeOptions): AppRuntime {
    if (this.#closing || this.#exit) {
      throw new AppRuntimeError('HOST_SHUTTING_DOWN', 'App Host process is shutting down');
    }
    const { runtimeId } = options;
    if (this.runtimes.has(runtimeId)) {
      const message = `Runtime ${runtimeId} already exists in this App Host process`;
      throw new AppRuntimeError('INVALID_DEFINITION', message);
    }
    const runtime = new AppRuntime(this, options);
    this.runtimes.set(runtimeId, runtime);
    return runtime;
  }

  async startRuntime(
    runtime: AppRuntime,
    workers: readonly WorkerPlacement[],
  ): Promise<RuntimeSnapshot> {
    await this.#prepare(runtime);
    const { runtimeId, options } = runtime;
    const value = await this.request(
      {
        id: randomUUID(),
        kind: 'host.start',
        runtimeId,
        hostId: runtime.snapshot().hostId,
        workers: [...workers],
        ...(options.enableFaultInjection && { enableFaultInjection: true }),
      },
      this.#commandTimeoutMs + workers.length * 1000,
    );
    return value as RuntimeSnapshot;
  }

  async invokeRuntime(
    runtime: AppRuntime,
    target: InvocationTarget,
    operation: string,
    payload: unknown,
    { signal, onProgress, timeoutMs, traceId, trustedContext, ...proof }: InvokeOptions,
  ): Promise<unknown> {
    await this.#prepare(runtime);
    if (signal?.aborted) {
      const message = 'Invocation was cancelled before dispatch';
      throw new AppRuntimeError('INVOCATION_CANCELLED', message);
    }
    const command: InvokeCommand = {
      id: randomUUID(),
      kind: 'host.invoke',
      runtimeId: runtime.runtimeId,
      target,
      operation,
      payload,
      ...(timeoutMs !== undefined && { timeoutMs }),
      ...(traceId !== undefined && { traceId }),
      ...(trustedContext && { trustedContext }),
      ...(proof.trackingIdentityProof !== undefined && proof),
    };
    const cancel = (): void => this.#cancel(command, 'controller-aborted');
    signal?.addEventListener('abort', cancel, { once: true });
    try {
      const limitMs = (timeoutMs ?? defaultInvocationMs) + invocationGraceMs;
      return await this.request(command, limitMs, onProgress);
    } finally {
      signal?.removeEventListener('abort', cancel);
    }
  }

  /** Sends a command and returns its result. */
  async request(
    command: HostCommand,
    timeoutMs = this.#commandTimeoutMs,
    onProgress?: (value: unknown) => void,
  ): Promise<unknown> {
    if (!this.#launch || this.#exit) throw hostExited();
    const peer = await this.#launch;
    return this.#send(peer, command, timeoutMs, onProgress);
  }

  async #send(
    peer: FramePeer,
    command: HostCommand,
    timeoutMs: number,
    onProgress?: (value: unknown) => void,
  ): Promise<unknown> {
    if (onProgress) this.#progress.set(command.id, onProgress);
    let reply: Reply;
    try {
      reply = (await peer.call(command.kind, command, timeoutMs)) as Reply;
    } catch (error) {
      throw this.#describeFailure(error, command, timeoutMs);
    } finally {
      this.#progress.delete(command.id);
    }
    if (reply.ok) return reply.value;
    const { code, message, ...options } = reply.error;
    throw new AppRuntimeError(code, message, options);
  }

  #describeFailure(error: unknown, command: HostCommand, timeoutMs: number): AppRuntimeError {
    const code = errorCode(error);
    if (code === 'WORKER_EXITED') return hostExited();
    if (code === 'INVOCATION_TIMEOUT') {
      if (command.kind === 'host.invoke') this.#cancel(command, 'controller-timeout');
      const message = `App Host command ${command.kind} timed out after ${timeoutMs} ms`;
      return new AppRuntimeError('INVOCATION_TIMEOUT', message, { retryable: true });
    }
    const message = 'Failed to send command to App Host';
    return new AppRuntimeError('TRANSPORT_CLOSED', message, { retryable: true, cause: error });
  }

  #cancel({ id, runtimeId }: InvokeCommand | DebugCommand, reason: string): void {
    void this.#launch?.then((peer) => peer.notify('cancel', { runtimeId, commandId: id, reason }));
  }

  /** Lets developer tools debug a part of an application until they close or the signal fires. */
  async debugRuntime(
    { runtimeId }: AppRuntime,
    target: InvocationTarget,
    { signal, onServed }: DebugOptions,
  ): Promise<void> {
    const command = { id: randomUUID(), kind: 'host.debug', runtimeId, target } as const;
    const cancel = (): void => this.#cancel(command, 'controller-aborted');
    signal.addEventListener('abort', cancel, { once: true });
    try {
      await this.request(command, longestTimerMs, (url) => onServed(String(url)));
    } finally {
      signal.removeEventListener('abort', cancel);
    }
  }

  async refreshRuntime({ runtimeId }: AppRuntime): Promise<RuntimeSnapshot> {
    const command = { id: randomUUID(), kind: 'host.refresh', runtimeId } as const;
    return (await this.request(command)) as RuntimeSnapshot;
  }

  async stopRuntime({ runtimeId }: AppRuntime, reason: string, retry: boolean): Promise<void> {
    await this.request({ id: randomUUID(), kind: 'host.stop', runtimeId, reason, retry });
  }

  releaseRuntime(runtime: AppRuntime): void {
    if (this.runtimes.get(runtime.runtimeId) === runtime) this.runtimes.delete(runtime.runtimeId);
  }

  async #prepare(runtime: AppRuntime): Promise<void> {
    this.#assertRegistered(runtime);
    if (this.#exit) throw hostExited();
    this.#launch ??= this.#start();
    await this.#launch;
    this.#assertRegistered(runtime);
  }

  #assertRegistered({ runtimeId }: AppRuntime): void {
    if (this.runtimes.has(runtimeId)) return;
    throw new AppRuntimeError('TARGET_NOT_FOUND', `Runtime ${runtimeId} is not registered`);
  }

  async #start(): Promise<FramePeer> {
    const { launcher = launchHost, trustedEnvironment } = this.#options;
    const child = launcher(this.#options);
    this.#child = child;
    void child.exited.then(() => this.#onExit(child));
    const peer = new FramePeer(child.channel, {
      isTrusted: true,
      answer: (method, params) =>
        method === 'capability'
          ? this.#answerCapability(params as CapabilityRequest)
          : this.#receive({ method, params } as HostNotice),
      onBroken: () => child.forceTerminate(),
    });
    const { workerEntryPath, bubblewrap } = trustedEnvironment;
    const processInstanceId = randomUUID();
    const value = await this.#send(
      peer,
      { id: randomUUID(), kind: 'host.launch', processInstanceId, workerEntryPath, bubblewrap },
      this.#startupTimeoutMs,
    ).catch((error: unknown) => {
      child.forceTerminate();
      throw error;
    });
    const { hostId, hostPid } = value as { hostId: string; hostPid: number };
    for (const runtime of this.runtimes.values()) runtime.bindHostIdentity(hostId, hostPid);
    return peer;
  }

  #receive({ method, params }: HostNotice): void {
    switch (method) {
      case 'progress':
        try {
          this.#progress.get(params.commandId)?.(params.value);
        } catch {
          // Progress is only shown. A listener that fails must not end the call.
        }
        return;
      case 'event': {
        const event = superviseWorkerEvents(params.event);
        const runtime = this.runtimes.get(params.runtimeId);
        if (!event || !runtime) return;
        runtime.noteWorkerEvent(event);
        runtime.options.onWorkerEvent?.(event);
        return;
      }
      case 'output':
        return this.runtimes.get(params.runtimeId)?.options.onWorkerOutput?.(params.output);
      case 'log':
        return this.runtimes.get(params.runtimeId)?.options.onRuntimeLog?.(params.record);
      case 'groups':
        this.#orphans.note(params.groups);
    }
  }

  async #answerCapability(request: CapabilityRequest): Promise<Reply | undefined> {
    const handler = this.runtimes.get(request.runtimeId)?.options.capabilityHandler;
    return this.#calls.answer(request, handler);
  }

  #onExit(child: HostChild): void {
    this.#calls.abortAll('host-exited');
    const error = child.errorText ? new Error(child.errorText) : undefined;
    this.#exit = { terminationConfirmed: this.#orphans.areGone, error };
    this.#orphans.limitCleanup();
    void this.#finishExit();
  }

  async #finishExit(): Promise<void> {
    const isClean = await this.#endOrphans();
    if (!isClean) {
      const groups = this.#orphans.describe();
      const message = `App Host exited while managed Worker process groups remained alive: ${groups}`;
      this.#exit = { terminationConfirmed: false, error: this.#exit?.error ?? new Error(message) };
    }
    const exit = this.#exit!;
    for (const runtime of this.runtimes.values()) {
      if (isClean) runtime.markStopped();
      runtime.options.onHostExit?.(exit);
    }
    this.#options.onHostExit?.(exit);
  }

  /** Ends what the workers of an exited App Host have left. Says whether nothing is left. */
  async #endOrphans(): Promise<boolean> {
    const areGone = await this.#orphans.end();
    if (areGone && this.#exit) this.#exit = { ...this.#exit, terminationConfirmed: true };
    return areGone;
  }

  /** Asks the App Host to stop all workers and exit. */
  async shutdown(reason: string): Promise<void> {
    this.#closing = true;
    if (!this.#launch || !this.#child) return;
    if (!this.#exit) await this.request({ id: randomUUID(), kind: 'host.shutdown', reason });
    if (!(await this.#exits())) throw notTerminated('Failed to terminate App Host process');
  }

  async retryShutdown(reason: string): Promise<void> {
    await this.shutdown(reason);
  }

  /** Ends the App Host in any way that works. */
  async dispose(reason = 'app-host-process-dispose'): Promise<void> {
    this.#closing = true;
    if (!this.#exit) {
      try {
        await this.shutdown(reason);
        return;
      } catch {
        await this.#terminate('Failed to terminate App Host process');
      }
    }
    if (await this.#endOrphans()) return;
    throw notTerminated('Failed to terminate orphaned Worker process trees');
  }

  async #terminate(failure: string): Promise<void> {
    this.#child?.terminate();
    if (await this.#exits()) return;
    this.#child?.forceTerminate();
    if (!(await this.#exits())) throw notTerminated(failure, true);
  }

  async #exits(): Promise<boolean> {
    if (!this.#child || this.#exit) return true;
    const { exited } = this.#child;
    await waitAtMost(this.#exitTimeoutMs, exited);
    // The listener that notes the exit runs first.
    return this.hasExited;
  }
}

function hostExited(): AppRuntimeError {
  const message = 'App Host process has already exited';
  return new AppRuntimeError('TRANSPORT_CLOSED', message, { retryable: true });
}

function notTerminated(message: string, retryable = false): AppRuntimeError {
  return new AppRuntimeError('TRANSPORT_CLOSED', message, { retryable });
}
