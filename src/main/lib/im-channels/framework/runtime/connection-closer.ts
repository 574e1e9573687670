import { waitAtMost, withDeadline } from '#shared/async/deadline.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { RunningChannel } from '../plugins/channel-plugin.ts';
import type { ChannelRuntimeState } from './runtime-state.ts';

const defaultStopTimeoutMs = 10_000;

interface Deps {
  /** Applies to plugins without a limit of their own. */
  stopTimeoutMs?: number;
  log: CategoryLogger;
}

/** Closes the connections of channels, and remembers those that did not close. */
export class ConnectionCloser {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Closes the connection within the plugin's time limit. Throws if that fails. */
  async close(
    runtime: ChannelRuntimeState,
    connection: RunningChannel,
    reason: string,
    failureMessage: string,
  ): Promise<void> {
    const { channelId, plugin, unclosed, unsettledStops } = runtime;
    const limit =
      plugin.lifecycle.options?.stopTimeoutMs ?? this.#deps.stopTimeoutMs ?? defaultStopTimeoutMs;
    unclosed.add(connection);
    const closing = (async () => connection.stop(reason))();
    // A connection that closes after the limit no longer blocks the next identity.
    const closed = closing.then(() => void unclosed.delete(connection));
    const settled = withDeadline(limit, () => closed, { what: `Stopping ${channelId}` });
    unsettledStops.add(settled);
    try {
      await settled;
    } catch (error) {
      const data = { channelId, reason, error: errorMessage(error) };
      this.#deps.log.warn(failureMessage, data);
      throw error;
    } finally {
      unsettledStops.delete(settled);
    }
  }

  /** Tries again to close what an earlier stop has left open. */
  async closeRemaining(runtime: ChannelRuntimeState, reason: string): Promise<void> {
    const message = 'Stale channel generation cleanup did not complete cleanly';
    const attempts = Array.from(runtime.unclosed, (connection) =>
      this.close(runtime, connection, reason, message),
    );
    await Promise.all(attempts);
  }

  /** Waits until every closing has settled. Throws if a connection is still open. */
  async waitForIdentityShutdown(runtimes: readonly ChannelRuntimeState[]): Promise<void> {
    await Promise.allSettled(runtimes.flatMap(({ stopTask }) => stopTask ?? []));
    // A start that has been aborted and still hangs can receive nothing, and is closed when it ends.
    const starts = Promise.allSettled(
      runtimes.flatMap(({ pendingStartCleanup }) => pendingStartCleanup ?? []),
    );
    await waitAtMost(this.#deps.stopTimeoutMs ?? defaultStopTimeoutMs, starts);
    await Promise.all(runtimes.flatMap(({ unsettledStops }) => [...unsettledStops]));
    if (runtimes.some(({ unclosed }) => unclosed.size > 0)) {
      throw new CodedError('IDENTITY_CHANNEL_CLOSE_FAILED');
    }
  }
}
