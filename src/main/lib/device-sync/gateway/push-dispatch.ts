import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { decodePushPack, type PushEvent } from '#shared/device-sync/push-pack.ts';
import { errorMessage } from '#shared/errors.ts';
import type { Downlink } from './device-gateway-client.ts';

interface StreamListener {
  /** A failure does not affect the other listeners. Work that it starts handles its own failures. */
  listener: (event: PushEvent, downlink: Downlink) => void;
  /** By default, the listener is always active. */
  enabled?: () => boolean;
  /** Asks the gateway to deliver the push again if the listener fails. */
  retryOnFailure?: boolean;
}

const log = createCategoryLogger('Gateway');
const streams = new Map<string, Set<StreamListener>>();

/** Calls the listener for each event that the gateway pushes to the stream, until disposed. */
export function onGatewaySyncEvent(streamId: string, entry: StreamListener): Dispose {
  const own = { ...entry };
  const listeners = streams.get(streamId) ?? new Set();
  streams.set(streamId, listeners.add(own));
  return () => {
    listeners.delete(own);
    if (listeners.size === 0 && streams.get(streamId) === listeners) streams.delete(streamId);
  };
}

/** Hands the events of a push to the listeners of their streams, and returns the status for the gateway. */
export function dispatchGatewayPush(downlink: Downlink): { status: 200 | 400 | 503 } {
  const active = new Map<string, StreamListener[]>();
  for (const [streamId, listeners] of streams) {
    const enabled = [...listeners].filter((entry) => isEnabled(streamId, entry));
    if (enabled.length > 0) active.set(streamId, enabled);
  }
  if (active.size === 0) return { status: 200 };
  let events: PushEvent[];
  try {
    events = decodePushPack(downlink.payload);
  } catch (error) {
    log.warn('Invalid gateway PushPack', { mid: downlink.mid, error: errorMessage(error) });
    return { status: 400 };
  }
  let wantsRetry = false;
  for (const event of events) {
    const { streamId, eventType } = event;
    for (const { listener, retryOnFailure } of active.get(streamId) ?? []) {
      try {
        listener(event, downlink);
      } catch (error) {
        const details = { streamId, eventType, error: errorMessage(error) };
        log.warn('Ignored invalid gateway sync event', details);
        wantsRetry ||= retryOnFailure === true;
      }
    }
  }
  return { status: wantsRetry ? 503 : 200 };
}

function isEnabled(streamId: string, { enabled }: StreamListener): boolean {
  try {
    return enabled?.() ?? true;
  } catch (error) {
    log.warn('Ignored invalid gateway sync gate', { streamId, error: errorMessage(error) });
    return false;
  }
}
