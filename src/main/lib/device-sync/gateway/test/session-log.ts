import { onTestFinished } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { OutboundEvent, SessionEventAck } from '../../session-sdk/api.ts';
import type { DeviceGateway } from '../device-gateway.ts';
import { createGatewayEventPump } from '../event-pump.ts';

/** The record of a session on a computer. */
export const session = {
  sessionId: 's1',
  runtimeId: 'desk',
  runtimeState: 'idle',
  pinned: false,
  archived: false,
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  eventStreamId: 'first',
  lastEventSeq: 0,
};

/** The log of a session on a computer, as the session SDK keeps it. */
export class SessionLog {
  readonly events: (OutboundEvent & { isPullOnly?: boolean })[] = [];
  readonly acknowledged = new Set<string>();
  readonly #added = new Emitter();
  eventStreamId = 'first';

  add(text: string, isPullOnly = false): void {
    const seq = this.events.length + 1;
    const eventId = `${this.eventStreamId}-${text}`;
    this.events.push({
      runtimeId: 'desk',
      sessionId: 's1',
      eventStreamId: this.eventStreamId,
      seq,
      eventId,
      jsonRpcMessage: { jsonrpc: '2.0', method: 'session/update', params: { text } },
      occurredAt: new Date().toISOString(),
      isPullOnly,
    });
    this.#added.emit();
  }

  readonly handlers = {
    subscribe: () => this.#follow(),
    acknowledge: (_runtimeId: string, acks: SessionEventAck[]) => {
      for (const { eventId } of acks) this.acknowledged.add(eventId);
    },
  };

  dispatch(params: unknown): unknown {
    return params;
  }

  readonly serve = async (method: string, params: unknown): Promise<unknown> => {
    if (method !== 'listSessionEvents') return this.dispatch(params);
    const { afterSeq } = params as { afterSeq: number };
    const events = this.events.filter(({ seq }) => seq > afterSeq).slice(0, 3);
    const nextSeq = events.at(-1)?.seq ?? Math.min(afterSeq, this.events.length);
    return {
      eventStreamId: this.eventStreamId,
      events: events.map(({ eventId, seq, jsonRpcMessage: raw, occurredAt: createdAt }) => ({
        eventId,
        seqId: seq,
        seqIds: [seq],
        raw,
        createdAt,
      })),
      nextSeq,
      hasMore: nextSeq < this.events.length,
    };
  };

  async *#follow(): AsyncGenerator<OutboundEvent, void> {
    const sent = new Set<string>();
    for (;;) {
      const next = this.events.find(
        ({ eventId, isPullOnly }) =>
          !isPullOnly && !sent.has(eventId) && !this.acknowledged.has(eventId),
      );
      if (next) {
        sent.add(next.eventId);
        yield next;
      } else await new Promise<void>((resolve) => this.#added.on(resolve));
    }
  }
}

/** Sends the events of the log to the gateway until the test ends. */
export function startPump(gateway: DeviceGateway, sessionLog: SessionLog): void {
  const pump = createGatewayEventPump({
    runtimeId: 'desk',
    localEventHandlers: sessionLog.handlers,
    getClient: () => gateway.getGatewayClient(),
    isEventCurrent: () => true,
    onGatewayEvent: gateway.onGatewayEvent,
    firstRetryMs: 5,
  });
  onTestFinished(pump.stop);
}
