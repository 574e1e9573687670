import { randomUUID } from 'node:crypto';
import type { Duplex } from 'node:stream';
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
import { type ProcessExit, SupervisedProcess } from '#main/lib/system/lifecycle/child-process.ts';
import {
  AgentCapabilityError,
  AppRuntimeError,
  hidePaths,
  type SerializedAppRuntimeError,
  serializeAppRuntimeError,
  toHostRuntimeError,
} from '#shared/apps/errors.ts';
import { longestTimerMs, waitAtMost } from '#shared/async/deadline.ts';
import { errorCode } from '#shared/errors.ts';
import { AppRuntime, type AppRuntimeOptions, type InvokeOptions } from './app-runtime.ts';
import { terminateProcessTree, type TreeDiagnostic } from './terminate-process-tree.ts';
import { superviseWorkerEvents } from './worker-events.ts';

const defaultInvocationMs = 30_000;
/** The App Host answers a late invocation itself, so this side waits a little longer. */
const invocationGraceMs = 1000;
const orphanCleanupMs = 30_000;

/** A running App Host, as the launcher returns it. */
export interface HostChild {
  readonly pid: number | undefined;
  readonly channel: Duplex;
  readonly exited: Promise<ProcessExit>;
  readonly errorText: string;
  terminate: () => void;
  forceTerminate: () => void;
}

/** What the App Host needs to start workers. */
export interface TrustedEnvironment {
  readonly nodeExecPath: string;
  readonly workerEntryPath: string;
  readonly baseEnvironment: Readonly<Record<string, string>>;
  readonly bubblewrap?: string;
}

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

interface ActiveCall {
  readonly controller: AbortController;
  readonly timer: NodeJS.Timeout;
}

/** The process that runs the workers of all applications. It is launched when the first runtime starts. */
export class AppHostProcess {
  readonly runtimes = new Map<string, AppRuntime>();
  readonly #options: AppHostOptions;
  readonly #startupTimeoutMs: number;
  readonly #commandTimeoutMs: number;
  readonly #exitTimeoutMs: number;
  readonly #progress = new Map<string, (value: unknown) => void>();
  readonly #calls = new Map<string, ActiveCall>();
  readonly #orphans = new Set<number>();
  #launch: Promise<FramePeer> | undefined;
  #child: HostChild | undefined;
  #processInstanceId = '';
  #closing = false;
  #exit: HostExitEvent | undefined;
  #orphanDeadlineAt: number | null = null;
  #cleanup: Promise<boolean> | undefined;

  constructor(options: AppHostOptions) {
    this.#options = options;
    this.#startupTimeoutMs = options.startupTimeoutMs ?? 10_000;
    this.#commandTimeoutMs = options.commandTimeoutMs ?? 15_000;
    this.#exitTimeoutMs = options.exitTimeoutMs ?? 2000;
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
    this.#processInstanceId = randomUUID();
    const child = launcher(this.#options);
    this.#child = child;
    void child.exited.then(() => this.#onExit(child));
    const peer = new FramePeer(child.channel, {
      isTrusted: true,
      answer: (method, params) =>
        method === 'capability'
          ? this.handleCapabilityRequest(this.#processInstanceId, params as CapabilityRequest)
          : this.#receive({ method, params } as HostNotice),
      onBroken: () => child.forceTerminate(),
    });
    const { workerEntryPath, bubblewrap } = trustedEnvironment;
    const processInstanceId = this.#processInstanceId;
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
        this.#orphans.clear();
        for (const group of params.groups) this.#orphans.add(group);
    }
  }

  /** Answers a call of application code. A late result, or a request that is already being answered, is dropped. */
  async handleCapabilityRequest(
    processInstanceId: string,
    request: CapabilityRequest,
  ): Promise<Reply | undefined> {
    const { id, runtimeId, deadlineAt, capability, operation, payload, ...facts } = request;
    const key = `${processInstanceId}\n${runtimeId}\n${id}`;
    if (this.#calls.has(key)) return undefined;
    const handler = this.runtimes.get(runtimeId)?.options.capabilityHandler;
    const remainingMs = deadlineAt - Date.now();
    if (remainingMs <= 0) {
      return refuse(
        'INVOCATION_TIMEOUT',
        'Host capability deadline elapsed before controller dispatch',
      );
    }
    if (!handler) {
      const message = `Runtime ${runtimeId} does not provide a capability handler`;
      return refuse('TARGET_NOT_FOUND', message);
    }
    const controller = new AbortController();
    return new Promise((resolve) => {
      const settle = (reply: Reply): void => {
        if (!this.#calls.delete(key)) return;
        clearTimeout(timer);
        resolve(reply);
      };
      const timer = setTimeout(() => {
        settle(refuse('INVOCATION_TIMEOUT', 'Host capability deadline elapsed in the controller'));
        controller.abort('deadline-exceeded');
      }, remainingMs);
      this.#calls.set(key, { controller, timer });
      const { identity, runtimeEntity, trustedContext, trackingIdentityProof, traceId } = facts;
      const context = {
        identity: Object.freeze({ ...identity }),
        ...(runtimeEntity && { runtimeEntity: Object.freeze({ ...runtimeEntity }) }),
        ...(trustedContext && { trustedContext: { ...trustedContext } }),
        ...(trackingIdentityProof !== undefined && { trackingIdentityProof }),
        requestId: id,
        traceId,
        deadlineAt,
        signal: controller.signal,
      };
      const call = async (): Promise<unknown> =>
        handler({ capability, operation, payload }, context);
      call().then(
        (value: unknown) => settle({ ok: true, value: value ?? null }),
        (error: unknown) => settle({ ok: false, error: describeCapabilityFailure(error) }),
      );
    });
  }

  #onExit(child: HostChild): void {
    for (const { controller, timer } of this.#calls.values()) {
      clearTimeout(timer);
      controller.abort('host-exited');
    }
    this.#calls.clear();
    const error = child.errorText ? new Error(child.errorText) : undefined;
    this.#exit = { terminationConfirmed: this.#orphans.size === 0, error };
    this.#orphanDeadlineAt = Date.now() + orphanCleanupMs;
    void this.finishWorkerProcessGroupCleanupAfterHostExit();
  }

  async finishWorkerProcessGroupCleanupAfterHostExit(): Promise<void> {
    const isClean = await this.retryOrphanedWorkerProcessTreeCleanup();
    if (!isClean) {
      const groups = [...this.#orphans].join(', ');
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
  async retryOrphanedWorkerProcessTreeCleanup(): Promise<boolean> {
    if (this.#orphans.size === 0) {
      this.#orphanDeadlineAt = null;
      return true;
    }
    if (this.#cleanup) return this.#cleanup;
    if (this.#orphanDeadlineAt !== null && Date.now() > this.#orphanDeadlineAt) return false;
    this.#cleanup = this.#endOrphans().finally(() => (this.#cleanup = undefined));
    return this.#cleanup;
  }

  async #endOrphans(): Promise<boolean> {
    const { onProcessDiagnostic: onDiagnostic } = this.#options;
    const options = { force: true, confirmationTimeoutMs: this.#exitTimeoutMs, onDiagnostic };
    await Promise.all(
      [...this.#orphans].map(async (group) => {
        if (await terminateProcessTree(group, options).catch(() => false)) {
          this.#orphans.delete(group);
        }
      }),
    );
    if (this.#orphans.size > 0) return false;
    this.#orphanDeadlineAt = null;
    if (this.#exit) this.#exit = { ...this.#exit, terminationConfirmed: true };
    return true;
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
    if (await this.retryOrphanedWorkerProcessTreeCleanup()) return;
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

function launchHost({ hostEntryPath, trustedEnvironment }: AppHostOptions): HostChild {
  const { nodeExecPath, baseEnvironment } = trustedEnvironment;
  const host = new SupervisedProcess(nodeExecPath, [hostEntryPath], {
    // Without it, applications have another day than the user where only this program knows the zone.
    env: { ...baseEnvironment, TZ: new Intl.DateTimeFormat().resolvedOptions().timeZone },
    stdio: ['pipe', 'ignore', 'pipe', 'pipe'],
  });
  host.collectErrorText();
  return {
    pid: host.child.pid,
    channel: host.child.stdio[3] as Duplex,
    exited: host.exited,
    get errorText() {
      return host.errorText;
    },
    terminate: () => void host.child.kill('SIGTERM'),
    forceTerminate: () => host.kill(),
  };
}

function describeCapabilityFailure(error: unknown): SerializedAppRuntimeError {
  const isCapabilityError = error instanceof AgentCapabilityError;
  return serializeAppRuntimeError(isCapabilityError ? toHostRuntimeError(error) : hidePaths(error));
}

function refuse(code: 'INVOCATION_TIMEOUT' | 'TARGET_NOT_FOUND', message: string): Reply {
  return { ok: false, error: { code, message, retryable: code === 'INVOCATION_TIMEOUT' } };
}

function hostExited(): AppRuntimeError {
  const message = 'App Host process has already exited';
  return new AppRuntimeError('TRANSPORT_CLOSED', message, { retryable: true });
}

function notTerminated(message: string, retryable = false): AppRuntimeError {
  return new AppRuntimeError('TRANSPORT_CLOSED', message, { retryable });
}
