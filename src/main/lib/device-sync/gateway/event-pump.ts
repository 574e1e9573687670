import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { delay, linkedAbort, untilAborted } from '#shared/async/abort.ts';
import { backoffDelay } from '#shared/async/backoff.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { longestTimerMs } from '#shared/async/deadline.ts';
import {
  GATEWAY_ROUTE,
  MAX_GATEWAY_PAYLOAD_BYTES,
  type PublishedEvent,
} from '#shared/device-sync/gateway-frames.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import type { OutboundEvent, SessionEventAck } from '../session-sdk/api.ts';
import type { DeviceGatewayClient, GatewayEvent } from './device-gateway-client.ts';

/** Why an event was not delivered, which decides what happens to it. */
export type DeliveryFailure =
  /** A repeat would fail too. */
  | { kind: 'permanent'; reason: string }
  | { kind: 'throttled'; retryAfterMs?: number }
  | { kind: 'local-throttled'; retryAfterMs: number }
  | { kind: 'auth' }
  | { kind: 'connection' }
  | { kind: 'transient'; reason: string };

export interface LocalEventHandlers {
  /** Yields the events that were not acknowledged, then each new one. */
  subscribe(request: { runtimeId: string; subscriberEpoch: string }): AsyncIterable<OutboundEvent>;
  /** Notes that the events need not be sent again. */
  acknowledge(runtimeId: string, acks: SessionEventAck[]): unknown;
}

interface PumpOptions {
  runtimeId: string;
  localEventHandlers: LocalEventHandlers;
  getClient: () => Promise<Pick<DeviceGatewayClient, 'call'> | null>;
  /** Returns false for an event whose log was replaced or whose identity has left. Such events are skipped. */
  isEventCurrent: (event: OutboundEvent) => boolean | Promise<boolean>;
  /** Tells when a lost connection is back. */
  onGatewayEvent?: (listener: (event: GatewayEvent) => void) => Dispose;
  firstRetryMs?: number;
}

const log = createCategoryLogger('GatewayEvents');
const defaultFirstRetryMs = 500;
const maxRetryMs = 30_000;
/** After this many, an event that the gateway cannot take must not hold up the others any longer. */
const maxTransientFailures = 8;

/** Carries the events of this computer's sessions to the gateway, one after another and each at least once. */
export function createGatewayEventPump(options: PumpOptions): {
  /** Resolves when there will be no more events. */
  done: Promise<void>;
  stop: Dispose;
} {
  const stopping = new AbortController();
  const { signal } = stopping;
  const { runtimeId, localEventHandlers: handlers, firstRetryMs = defaultFirstRetryMs } = options;
  let failures = 0;
  const sendAll = async (): Promise<void> => {
    const subscription = handlers.subscribe({ runtimeId, subscriberEpoch: randomUUID() });
    const events = subscription[Symbol.asyncIterator]();
    try {
      for (;;) {
        const next = await untilAborted(events.next(), signal);
        if (next.done) return;
        const { sessionId, eventStreamId, seq, eventId } = next.value;
        if (await deliver(next.value, options, signal))
          await handlers.acknowledge(runtimeId, [{ sessionId, eventStreamId, seq, eventId }]);
        failures = 0;
      }
    } finally {
      // It may still wait for the next event.
      void events.return?.()?.catch(() => {});
    }
  };
  const pump = async (): Promise<void> => {
    while (!signal.aborted) {
      try {
        return await sendAll();
      } catch (error) {
        if (signal.aborted) return;
        // What was not acknowledged is read again.
        log.warn('Failed to read the events for the gateway', { error: errorMessage(error) });
        const delayMs = backoffDelay(failures++, { firstMs: firstRetryMs, maxMs: maxRetryMs });
        await delay(delayMs, signal).catch(() => {});
      }
    }
  };
  return { done: pump(), stop: () => stopping.abort() };
}

/** Returns true once the event is settled, and false if it is no longer current. */
async function deliver(
  event: OutboundEvent,
  { getClient, isEventCurrent, onGatewayEvent, firstRetryMs = defaultFirstRetryMs }: PumpOptions,
  signal: AbortSignal,
): Promise<boolean> {
  const { sessionId, seq } = event;
  const payload = Buffer.from(JSON.stringify(toPublished(event)));
  let failures = 0;
  for (let retries = 0; ; retries++) {
    if (!(await isEventCurrent(event))) return false;
    const client = await getClient();
    const failure = client ? await send(client, event, payload, signal) : connectionFailure;
    if (!failure) return true;
    signal.throwIfAborted();
    if (failure.kind === 'transient') failures += 1;
    if (failure.kind === 'permanent' || failures === maxTransientFailures) {
      // Other devices can still read it from the log.
      log.warn('The gateway does not take an event', { sessionId, seq, ...failure });
      return true;
    }
    const retryAfterMs = 'retryAfterMs' in failure ? failure.retryAfterMs : undefined;
    const backoff = { firstMs: firstRetryMs, maxMs: maxRetryMs };
    await waitForRetry(retryAfterMs ?? backoffDelay(retries, backoff), onGatewayEvent, signal);
  }
}

const connectionFailure: DeliveryFailure = { kind: 'connection' };

async function send(
  client: Pick<DeviceGatewayClient, 'call'>,
  event: OutboundEvent,
  payload: Buffer,
  signal: AbortSignal,
): Promise<DeliveryFailure | undefined> {
  if (payload.length > MAX_GATEWAY_PAYLOAD_BYTES) return classifyStatus(413);
  try {
    const answer = await client.call(GATEWAY_ROUTE.publishEvent, payload, { signal });
    return classifyResponse(answer.status, answer.payload.toString(), event);
  } catch (error) {
    return classifyGatewayError(error);
  }
}

/** Waits for the time, or until the gateway is connected again. */
async function waitForRetry(
  delayMs: number,
  onGatewayEvent: PumpOptions['onGatewayEvent'],
  signal: AbortSignal,
): Promise<void> {
  const waiting = linkedAbort(signal);
  const stopListening = onGatewayEvent?.((event) => {
    if (event.kind === 'registered') waiting.abort();
  });
  await delay(delayMs, waiting.signal).catch(() => {});
  stopListening?.();
  signal.throwIfAborted();
}

function toPublished(event: OutboundEvent): PublishedEvent {
  return {
    runtime_id: event.runtimeId,
    session_id: event.sessionId,
    event_stream_id: event.eventStreamId,
    seq: event.seq,
    event_id: event.eventId,
    turn_id: event.turnId,
    occurred_at: event.occurredAt,
    raw: { ...event.jsonRpcMessage },
  };
}

function classifyStatus(status: number, retryAfterMs?: number): DeliveryFailure {
  if (status === 413) return { kind: 'permanent', reason: 'payload_too_large' };
  if (status === 429) return { kind: 'throttled', retryAfterMs };
  if (status === 401 || status === 403) return { kind: 'auth' };
  if (status === 408) return { kind: 'transient', reason: 'request_timeout' };
  if (status >= 400 && status < 500)
    return { kind: 'permanent', reason: `client_status_${status}` };
  const group = status >= 500 ? 'server_status' : 'unexpected_status';
  return { kind: 'transient', reason: `${group}_${status}` };
}

/** Classifies the failure of a call. */
export function classifyGatewayError(error: unknown): DeliveryFailure {
  const { code, upstreamStatus, upstreamCode, retryAfterMs } = (
    isRecord(error) ? error : {}
  ) as Record<string, unknown>;
  const retryDelay = typeof retryAfterMs === 'number' ? retryAfterMs : undefined;
  if (typeof upstreamStatus === 'number') return classifyStatus(upstreamStatus, retryDelay);
  const isTimerDelay =
    Number.isInteger(retryDelay) && retryDelay! >= 0 && retryDelay! <= longestTimerMs;
  if (code === 'REJECTED' && isTimerDelay)
    return { kind: 'local-throttled', retryAfterMs: retryDelay! };
  if (upstreamCode === 'DEVICE_PENDING') return { kind: 'transient', reason: 'device_pending' };
  switch (code) {
    case 'NOT_STARTED':
    case 'NOT_CONNECTED':
    case 'CONNECTION_LOST':
    case 'TERMINATED':
      return connectionFailure;
    case 'AUTH':
      return { kind: 'auth' };
    case 'BUSY':
      return { kind: 'throttled', retryAfterMs: retryDelay };
    case 'INVALID':
      return {
        kind: 'permanent',
        reason: typeof upstreamCode === 'string' ? upstreamCode : 'invalid',
      };
    default:
      return { kind: 'transient', reason: typeof code === 'string' ? code : 'unknown' };
  }
}

/** Classifies the answer to an event. Returns undefined if it was delivered. */
export function classifyResponse(
  status: number,
  text: string,
  event: Pick<OutboundEvent, 'runtimeId' | 'sessionId' | 'eventStreamId' | 'seq' | 'eventId'>,
): DeliveryFailure | undefined {
  if (status !== 200) return classifyStatus(status);
  const body = parseJson(text);
  if (body === undefined) return { kind: 'transient', reason: 'ack_unparseable' };
  if (!isRecord(body) || body.accepted !== true)
    return { kind: 'transient', reason: 'cloud_not_accepted' };
  const isOurs =
    body.runtime_id === event.runtimeId &&
    body.session_id === event.sessionId &&
    body.event_stream_id === event.eventStreamId &&
    body.seq === event.seq &&
    body.event_id === event.eventId;
  return isOurs ? undefined : { kind: 'transient', reason: 'ack_mismatch' };
}
