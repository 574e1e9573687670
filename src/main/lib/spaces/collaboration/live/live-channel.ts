import type { DeviceGateway } from '#main/lib/device-sync/gateway/device-gateway.ts';
import {
  type ExpectedConnection,
  type SharedChannel,
} from '#main/lib/device-sync/gateway/shared-channel.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { PushEvent } from '#shared/device-sync/push-pack.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ProtocolLogger } from '../diagnostics/protocol-logger.ts';

/** The name under which the spaces read their stream. */
export const SPACES_CONSUMER = 'spaces';

interface Deps {
  gateway: Pick<
    DeviceGateway,
    'getGatewayConnectionLease' | 'onGatewayEvent' | 'isGatewayConnected'
  >;
  channel: Pick<SharedChannel, 'prepare' | 'getSharedChannelSyncSdk'>;
  /** The account and the gateway whose pushes are accepted. */
  connection: ExpectedConnection;
  onEvent: (event: PushEvent) => void;
  /** Called whenever pushes begin or cease to arrive. Those in between are lost. */
  onLiveChanged: (isLive: boolean) => void;
  log: ProtocolLogger;
  firstRetryMs?: number;
}

const maxRepairs = 8;

/** Reads the pushes of the spaces while the device gateway is connected, until disposed. */
export function followLiveChannel(deps: Deps): Dispose {
  const { gateway, channel, connection, onEvent, onLiveChanged, log, firstRetryMs = 500 } = deps;
  let stopReading: Dispose | undefined;
  let retry: NodeJS.Timeout | undefined;
  /** Changes with each connection and each loss. */
  let generation = 0;

  /** Returns whether pushes have arrived until now. */
  const stop = (): boolean => {
    generation += 1;
    clearTimeout(retry);
    const wasLive = stopReading !== undefined;
    stopReading?.();
    stopReading = undefined;
    return wasLive;
  };
  const disconnect = (): void => {
    if (stop()) onLiveChanged(false);
  };
  const connect = async (repairs = 0): Promise<void> => {
    disconnect();
    const own = generation;
    try {
      await channel.prepare(SPACES_CONSUMER);
      if (own !== generation) return;
      stopReading = channel.getSharedChannelSyncSdk(SPACES_CONSUMER).createChannelSyncClient({
        gatewayOptions: connection,
        onEvent: async (event) => onEvent(event),
      });
      onLiveChanged(true);
    } catch (error) {
      if (own !== generation) return;
      const isExhausted = repairs === maxRepairs;
      const event = isExhausted ? 'channel.repair.exhausted' : 'channel.repair.failed';
      log.record(event, { error: errorMessage(error), repairs });
      if (isExhausted) return;
      const delayMs = backoffDelay(repairs, { firstMs: firstRetryMs, maxMs: 30_000 });
      retry = setTimeout(() => void connect(repairs + 1), delayMs).unref();
    }
  };
  const stopFollowing = gateway.onGatewayEvent((event) => {
    // The inbox is closed with the connection that it was opened for.
    if (event.kind === 'registered') void connect();
    else if (event.kind === 'state' && event.state !== 'ready') disconnect();
  });
  if (gateway.isGatewayConnected()) void connect();
  return () => {
    stopFollowing();
    stop();
  };
}
