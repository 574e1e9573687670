import { backoffDelay } from '#shared/async/backoff.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ChannelRuntimeState } from './runtime-state.ts';

const backoff = { firstMs: 1000, maxMs: 5 * 60_000, spread: [0.8, 1.2] } as const;
/** With the longest delay, this is about a week. */
const maxAttempts = 2000;
/** Platforms reconnect by themselves for a while, and a start can hang. */
const connectLimitMs = 2 * 60_000;
/** Gives a wake-up the time to bring the network back. */
const signalDelayMs = 1500;

interface Deps {
  /** Connects a channel again. Handles its own failures. */
  reconnect: (channelId: string) => void;
  /** Called if a channel has not connected in time. */
  onTimeout: (runtime: ChannelRuntimeState) => void;
  now: () => number;
  random: () => number;
  log: CategoryLogger;
}

/** Plans when channels that have failed are connected again. */
export class ReconnectSchedule {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Limits how long the channel may take to connect. */
  limitConnecting(runtime: ChannelRuntimeState): void {
    const giveUp = (): void => this.#deps.onTimeout(runtime);
    runtime.connectTimer ??= setTimeout(giveUp, connectLimitMs).unref();
  }

  /** Plans the next attempt, later each time. Channels that fail together spread out. */
  schedule(runtime: ChannelRuntimeState): void {
    this.#stopLimit(runtime);
    if (!runtime.desiredRunning || runtime.reconnectTimer) return;
    const { channelId, restartAttempt: attempts } = runtime;
    if (attempts >= maxAttempts) {
      runtime.selfRecoveryExhausted = true;
      this.#deps.log.warn('Channel gave up reconnecting', { channelId, attempts });
      return;
    }
    const { random } = this.#deps;
    this.#reconnectIn(runtime, Math.round(backoffDelay(attempts, { ...backoff, random })));
  }

  /** Brings the next attempt forward, because the network may be back. */
  hurry(runtime: ChannelRuntimeState): void {
    const { desiredRunning, phase, needsUser, pendingSignalKickAt } = runtime;
    const isWaiting = desiredRunning && phase === 'failed' && !needsUser;
    if (!isWaiting || pendingSignalKickAt !== undefined) return;
    this.cancel(runtime);
    runtime.selfRecoveryExhausted = false;
    // The network can take a while to come back, so the delays begin anew.
    runtime.restartAttempt = 0;
    runtime.pendingSignalKickAt = this.#deps.now();
    this.#reconnectIn(runtime, signalDelayMs);
  }

  cancel(runtime: ChannelRuntimeState): void {
    this.#stopLimit(runtime);
    clearTimeout(runtime.reconnectTimer);
    runtime.reconnectTimer = undefined;
    runtime.pendingSignalKickAt = undefined;
  }

  #stopLimit(runtime: ChannelRuntimeState): void {
    clearTimeout(runtime.connectTimer);
    runtime.connectTimer = undefined;
  }

  #reconnectIn(runtime: ChannelRuntimeState, milliseconds: number): void {
    const reconnect = (): void => {
      this.cancel(runtime);
      runtime.restartAttempt += 1;
      this.#deps.reconnect(runtime.channelId);
    };
    runtime.reconnectTimer = setTimeout(reconnect, milliseconds).unref();
  }
}
