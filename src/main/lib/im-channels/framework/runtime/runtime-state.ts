import { CodedError } from '#shared/errors.ts';
import type { IdentityChannelContext } from '../identity/channel-context.ts';
import type { ChannelPluginDefinition, RunningChannel } from '../plugins/channel-plugin.ts';

/** "stopped" and "unconfigured" are idle: nobody has asked for a connection. */
export type ChannelPhase =
  | 'unconfigured'
  | 'stopped'
  | 'starting'
  | 'connected'
  | 'reconnecting'
  | 'failed';

/** The connection of one channel. */
export interface ChannelRuntimeState {
  readonly channelId: string;
  readonly plugin: ChannelPluginDefinition;
  /** Increases with every start and stop. Work of an earlier generation must not change the record. */
  generation: number;
  desiredRunning: boolean;
  running?: RunningChannel;
  /** Whether the plugin has reported a connection before its start has ended. */
  isConnectedEarly: boolean;
  context?: IdentityChannelContext;
  phase: ChannelPhase;
  lastStopReason?: string;
  lastError?: string;
  /** The attempts since the last successful connection. */
  restartAttempt: number;
  /** Whether only a signal, such as a wake-up, or the user starts the channel again. */
  selfRecoveryExhausted: boolean;
  /** Whether only the user can mend the failure, for example by signing in at the platform again. */
  needsUser: boolean;
  /** When a signal asked for an early reconnection that has not begun yet. */
  pendingSignalKickAt?: number;
  reconnectTimer?: NodeJS.Timeout;
  /** Runs while the channel connects. */
  connectTimer?: NodeJS.Timeout;
  abortController?: AbortController;
  stopTask?: Promise<unknown>;
  /** Settles when the latest start has settled, and its connection is closed if it came too late. */
  pendingStartCleanup?: Promise<void>;
  /** Closings that have neither ended nor run out of time. */
  readonly unsettledStops: Set<Promise<void>>;
  /** Connections that did not close. Closing them is tried again with every stop. */
  readonly unclosed: Set<RunningChannel>;
}

export function createRuntimeState(plugin: ChannelPluginDefinition): ChannelRuntimeState {
  return {
    channelId: plugin.id,
    plugin,
    generation: 0,
    desiredRunning: false,
    isConnectedEarly: false,
    phase: 'unconfigured',
    restartAttempt: 0,
    selfRecoveryExhausted: false,
    needsUser: false,
    unsettledStops: new Set(),
    unclosed: new Set(),
  };
}

export function assertStopped({ desiredRunning, running, unclosed }: ChannelRuntimeState): void {
  if (desiredRunning || running) throw new CodedError('IDENTITY_CHANNEL_CONFIG_STALE');
  if (unclosed.size > 0) throw new CodedError('IDENTITY_CHANNEL_CLOSE_FAILED');
}

/** Returns the phase of a channel that was stopped for the reason. */
export function idlePhase(reason: string): ChannelPhase {
  if (reason === 'reconnect') return 'reconnecting';
  return reason === 'config-deleted' ? 'unconfigured' : 'stopped';
}
