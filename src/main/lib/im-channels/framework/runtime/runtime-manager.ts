import { DeadlineError, waitAtMost } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { IdentityChannelContext } from '../identity/channel-context.ts';
import type {
  ChannelPluginDefinition,
  ChannelRuntimeContext,
  RunningChannel,
} from '../plugins/channel-plugin.ts';
import { ConnectionCloser } from './connection-closer.ts';
import { ReconnectSchedule } from './reconnect-schedule.ts';
import type { ChannelStart } from './runtime-host.ts';
import {
  assertStopped,
  type ChannelPhase,
  type ChannelRuntimeState,
  createRuntimeState,
  idlePhase,
} from './runtime-state.ts';
import type { StartDecision } from './start-decisions.ts';

/** A start that ignores its signal must not keep the channel down for ever. */
const abortedStartLimitMs = 15_000;

type StatusReport = Parameters<ChannelRuntimeContext['report']>;

interface Deps {
  /** Throws if the settings cannot be read. */
  decideStart: (channelId: string) => StartDecision;
  captureExecutionContext: (
    channelId: string,
    isGenerationCurrent: () => boolean,
  ) => IdentityChannelContext;
  createHost: (start: ChannelStart) => ChannelRuntimeContext;
  /** Returns the text that the user reads when a start fails. */
  describeFailure: (error: unknown) => string;
  stopTimeoutMs?: number;
  onStopped?: (channelId: string, reason: string) => void;
  /** Called after every change of a channel's phase or error. */
  onChanged: (channelId: string) => void;
  now: () => number;
  random: () => number;
  log: CategoryLogger;
}

/** Connects the channels to their platforms, and connects them again after a failure. */
export class ChannelRuntimeManager {
  readonly #deps: Deps;
  readonly #closer: ConnectionCloser;
  readonly #reconnects: ReconnectSchedule;
  readonly #runtimes = new Map<string, ChannelRuntimeState>();

  constructor(deps: Deps) {
    this.#deps = deps;
    this.#closer = new ConnectionCloser(deps);
    this.#reconnects = new ReconnectSchedule({
      ...deps,
      // A failure is logged, and schedules the next attempt.
      reconnect: (channelId) => void this.restartChannel(channelId, 'reconnect').catch(() => {}),
      onTimeout: (runtime) => {
        const reason = runtime.lastError ?? deps.describeFailure(new DeadlineError());
        this.applyPluginStatus(runtime, runtime.generation, 'failed', reason);
      },
    });
  }

  add(plugin: ChannelPluginDefinition): void {
    this.#runtimes.set(plugin.id, createRuntimeState(plugin));
  }

  getState(channelId: string): Readonly<ChannelRuntimeState> | undefined {
    return this.#runtimes.get(channelId);
  }

  /** Resolves once the connection is being made. The channel's status tells how that ends. */
  async startChannel(channelId: string, reason: string): Promise<void> {
    const runtime = this.#runtimes.get(channelId);
    if (!runtime) return;
    const generation = ++runtime.generation;
    runtime.desiredRunning = true;
    runtime.abortController?.abort();
    this.#reconnects.cancel(runtime);
    this.#reconnects.limitConnecting(runtime);
    this.#enter(runtime, runtime.restartAttempt > 0 ? 'reconnecting' : 'starting');
    try {
      // Two connections of one bot would answer every message twice.
      await this.#closePrevious(runtime, reason);
      if (runtime.generation === generation) this.#launch(runtime, generation, reason);
    } catch (error) {
      this.#fail(runtime, generation, error);
    }
  }

  /** Throws if the connection does not close. */
  async stopChannel(channelId: string, reason: string): Promise<void> {
    const runtime = this.#runtimes.get(channelId);
    if (runtime) await this.#beginStop(runtime, reason);
  }

  /**
   * Does nothing more if another start, stop or restart takes over meanwhile. Throws if the connection does not
   * close; the next attempt then follows by itself.
   */
  async restartChannel(channelId: string, reason = 'config-change'): Promise<void> {
    const runtime = this.#runtimes.get(channelId);
    if (!runtime) return;
    const stopping = this.#beginStop(runtime, reason);
    const { generation } = runtime;
    try {
      await stopping;
    } catch (error) {
      if (runtime.generation === generation) {
        runtime.desiredRunning = true;
        this.#reconnects.schedule(runtime);
      }
      throw error;
    }
    const { restartDelayMs = 0 } = runtime.plugin.lifecycle.options ?? {};
    if (restartDelayMs > 0) {
      await new Promise((resolve) => void setTimeout(resolve, restartDelayMs).unref());
    }
    const isSuperseded =
      runtime.generation !== generation ||
      runtime.lastStopReason !== reason ||
      runtime.desiredRunning;
    if (!isSuperseded) await this.startChannel(channelId, reason);
  }

  async stopRuntime(
    runtime: ChannelRuntimeState,
    generation: number,
    reason: string,
  ): Promise<void> {
    runtime.abortController?.abort();
    runtime.abortController = undefined;
    try {
      await this.stopRunning(runtime, reason);
      await this.#closer.closeRemaining(runtime, reason);
    } catch (error) {
      this.#fail(runtime, generation, error);
      throw error;
    }
    if (runtime.generation !== generation) return;
    runtime.lastError = undefined;
    if (reason !== 'reconnect') runtime.restartAttempt = 0;
    this.#enter(runtime, idlePhase(reason));
    this.#deps.onStopped?.(runtime.channelId, reason);
    const { channelId } = runtime;
    this.#deps.log.info('Channel runtime stopped', { channelId, generation, reason });
  }

  /** Closes the running connection. Throws if it does not close in time. */
  async stopRunning(runtime: ChannelRuntimeState, reason: string): Promise<void> {
    const { running } = runtime;
    runtime.running = undefined;
    if (!running) return;
    const message = 'Channel runtime stop did not complete cleanly';
    await this.#closer.close(runtime, running, reason, message);
  }

  /** Closes a connection that a superseded start has left. */
  stopDetachedRunning(
    runtime: ChannelRuntimeState,
    connection: RunningChannel,
    reason: string,
  ): Promise<void> {
    const message = 'Stale channel generation cleanup did not complete cleanly';
    return this.#closer.close(runtime, connection, reason, message);
  }

  /** Takes over what a running plugin reports. Reports of an earlier start are ignored. */
  applyPluginStatus(
    runtime: ChannelRuntimeState,
    generation: number,
    ...[status, error, { needsUser = false } = {}]: StatusReport
  ): void {
    if (runtime.generation !== generation) return;
    runtime.needsUser = needsUser;
    if (error) runtime.lastError = error;
    if (status === 'connected') {
      runtime.lastError = undefined;
      runtime.restartAttempt = 0;
      runtime.selfRecoveryExhausted = false;
      this.#reconnects.cancel(runtime);
      this.#enter(runtime, 'connected');
    } else if (status === 'connecting') {
      const isReconnecting = runtime.phase === 'connected' || runtime.restartAttempt > 0;
      this.#reconnects.limitConnecting(runtime);
      this.#enter(runtime, isReconnecting ? 'reconnecting' : 'starting');
    } else {
      if (needsUser) this.#reconnects.cancel(runtime);
      else this.#reconnects.schedule(runtime);
      this.#enter(runtime, 'failed');
    }
  }

  /** Connects the channels that wait for their next attempt early, because the network may be back. */
  reconnectEarly(): void {
    for (const runtime of this.#runtimes.values()) this.#reconnects.hurry(runtime);
  }

  /** Lets the running channel go on after its settings were saved without a restart. */
  adoptConfig(channelId: string): void {
    const runtime = this.#runtimes.get(channelId);
    if (runtime?.context?.isCurrent() === false && runtime.desiredRunning) {
      runtime.context = this.#captureContext(runtime, runtime.generation);
    }
  }

  /** Throws if the channel runs, is about to, or has a connection that did not close. */
  assertIdentityChannelStopped(channelId: string): void {
    const runtime = this.#runtimes.get(channelId);
    if (runtime) assertStopped(runtime);
  }

  /** Resolves when every connection is closed, and throws if one is not. */
  waitForIdentityShutdown(): Promise<void> {
    return this.#closer.waitForIdentityShutdown([...this.#runtimes.values()]);
  }

  #beginStop(runtime: ChannelRuntimeState, reason: string): Promise<void> {
    const generation = ++runtime.generation;
    runtime.desiredRunning = false;
    runtime.lastStopReason = reason;
    this.#reconnects.cancel(runtime);
    const stopping = this.stopRuntime(runtime, generation, reason);
    runtime.stopTask = Promise.allSettled([runtime.stopTask, stopping]);
    return stopping;
  }

  async #closePrevious(runtime: ChannelRuntimeState, reason: string): Promise<void> {
    await this.stopRunning(runtime, reason);
    await waitAtMost(abortedStartLimitMs, Promise.resolve(runtime.pendingStartCleanup));
    await this.#closer.closeRemaining(runtime, reason);
  }

  #launch(runtime: ChannelRuntimeState, generation: number, reason: string): void {
    const { channelId, plugin } = runtime;
    const decision = this.#deps.decideStart(channelId);
    if ('phase' in decision) {
      runtime.desiredRunning = false;
      runtime.lastError = decision.reason;
      this.#reconnects.cancel(runtime);
      this.#enter(runtime, decision.phase);
      return;
    }
    const abortController = new AbortController();
    const context = this.#captureContext(runtime, generation);
    runtime.abortController = abortController;
    runtime.context = context;
    runtime.isConnectedEarly = false;
    const host = this.#deps.createHost({
      channelId,
      context,
      config: decision.config,
      signal: abortController.signal,
      report: (...report) => this.#handleReport(runtime, generation, report),
      run: (work) => (runtime.generation === generation ? runtime.context! : context).run(work),
    });
    this.#deps.log.info('Channel runtime starting', { channelId, generation, reason });
    const starting = context.run(async () => plugin.lifecycle.start(host));
    runtime.pendingStartCleanup = this.#adoptConnection(runtime, generation, starting);
  }

  async #adoptConnection(
    runtime: ChannelRuntimeState,
    generation: number,
    starting: Promise<RunningChannel>,
  ): Promise<void> {
    try {
      const connection = await starting;
      if (runtime.generation === generation) {
        runtime.running = connection;
        if (runtime.isConnectedEarly) this.applyPluginStatus(runtime, generation, 'connected');
      } else await this.stopDetachedRunning(runtime, connection, 'superseded').catch(() => {});
    } catch (error) {
      this.#fail(runtime, generation, error);
    }
  }

  #handleReport(runtime: ChannelRuntimeState, generation: number, report: StatusReport): void {
    if (runtime.generation !== generation) return;
    // Nothing can be sent before the start has ended.
    runtime.isConnectedEarly = report[0] === 'connected' && !runtime.running;
    if (!runtime.isConnectedEarly) this.applyPluginStatus(runtime, generation, ...report);
  }

  #fail(runtime: ChannelRuntimeState, generation: number, error: unknown): void {
    if (runtime.generation !== generation) return;
    const { channelId } = runtime;
    this.#deps.log.warn('Channel runtime failed', { channelId, error: errorMessage(error) });
    this.applyPluginStatus(runtime, generation, 'failed', this.#deps.describeFailure(error));
  }

  #captureContext(runtime: ChannelRuntimeState, generation: number): IdentityChannelContext {
    const isGenerationCurrent = (): boolean => runtime.generation === generation;
    return this.#deps.captureExecutionContext(runtime.channelId, isGenerationCurrent);
  }

  #enter(runtime: ChannelRuntimeState, phase: ChannelPhase): void {
    runtime.phase = phase;
    this.#deps.onChanged(runtime.channelId);
  }
}
