import { randomUUID } from 'node:crypto';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { AgentTurnEvent } from '#shared/chat-session/agent-turn-events.ts';
import {
  AGENT_EVENT_ERROR_CODES,
  type AgentEvent,
  type AgentEventErrorCode,
  validWebAgentEvent,
} from '#shared/embedded-apps/agent-event-records.ts';
import { isRecord } from '#shared/json.ts';
import type {
  StandardWebAgentEvent,
  StandardWebAgentObservation,
} from '#shared/standard-web/opening.ts';
import type { StandardWebOpenings, TicketOwner } from './openings.ts';

export interface AgentEventSink {
  event: (event: unknown) => void;
  end: (reason: unknown) => void;
}

/** Forwards the agent's events to the business pages that ask for them. */
export class PageAgentEvents {
  readonly #openings: StandardWebOpenings;
  readonly #events = new Emitter<{ windowId: number; event: StandardWebAgentEvent }>();
  readonly #observations = new Map<string, { ticketId: string; stop: Dispose }>();

  constructor(openings: StandardWebOpenings) {
    this.#openings = openings;
  }

  listen(windowId: number, listener: (event: StandardWebAgentEvent) => void): Dispose {
    return this.#events.on(({ windowId: id, event }) => {
      if (id === windowId) listener(event);
    });
  }

  /** Starts or ends an observation. Returns whether it is active then. */
  observe(
    owner: TicketOwner,
    { ticketId, documentId, subscriptionId, isActive }: StandardWebAgentObservation,
  ): boolean {
    const key = JSON.stringify([ticketId, documentId, subscriptionId]);
    this.#stop(key);
    const ticket = this.#openings.tickets.get(ticketId);
    if (!isActive || ticket?.owner.page !== owner.page) return false;
    const { source, record } = ticket;
    if (!source.subscribeAgentEvents || record?.descriptor.deliveryNonce !== documentId) {
      return false;
    }
    this.#openings.assertAgentAuthority(ticket);
    const name = { documentId, subscriptionId };
    const emit = (event: StandardWebAgentEvent): void =>
      this.#events.emit({ windowId: owner.window.id, event });
    const end = (code: AgentEventErrorCode): void => {
      this.#stop(key);
      emit({ ...name, type: 'end', code });
    };
    const isCurrent = (): boolean =>
      record.descriptor.deliveryNonce === documentId && this.#openings.isCurrent(ticket);
    const stop = source.subscribeAgentEvents({
      event(event) {
        if (!isCurrent()) end('SOURCE_UNAVAILABLE');
        else if (validWebAgentEvent(event)) emit({ ...name, type: 'events', events: [event] });
        else end('PROTOCOL_ERROR');
      },
      end(reason) {
        const code = isRecord(reason) ? reason.code : undefined;
        end(AGENT_EVENT_ERROR_CODES.find((known) => known === code) ?? 'SOURCE_UNAVAILABLE');
      },
    });
    this.#observations.set(key, { ticketId, stop });
    return true;
  }

  forget(ticketId: string): void {
    for (const [key, observation] of this.#observations) {
      if (observation.ticketId === ticketId) this.#stop(key);
    }
  }

  #stop(key: string): void {
    const observation = this.#observations.get(key);
    this.#observations.delete(key);
    observation?.stop();
  }
}

/**
 * Describes a step of a turn to a web page: what the agent says and which tools it uses. What the tools are given and
 * return, and what the user has written, stay in the conversation.
 */
export function toAgentEvent(
  sessionId: string,
  event: AgentTurnEvent,
  sequence: number,
): AgentEvent | undefined {
  const params = describeStep(event);
  if (!params) return undefined;
  const eventId = randomUUID();
  const method = `agent/${event.type}`;
  const now = new Date();
  return {
    id: eventId,
    eventId,
    created_at: now.toISOString(),
    createdAtMs: now.getTime(),
    session_id: sessionId,
    type: 'method',
    method,
    sub_type: null,
    turn_id: event.turnId,
    atom_id: null,
    raw: { jsonrpc: '2.0', method, params },
    meta: null,
    seq_id: sequence,
    seq_ids: [sequence],
    seqId: sequence,
    seqIds: [sequence],
    source: 'ws_live',
    isAssembled: true,
    update: params,
  };
}

function describeStep(event: AgentTurnEvent): Record<string, unknown> | undefined {
  switch (event.type) {
    case 'turn.started':
    case 'turn.completed':
    case 'turn.failed':
    case 'turn.cancelled':
      return {};
    case 'assistant.delta':
      return { segmentId: event.segmentId, text: event.text };
    case 'assistant.segment-finalized':
      return { segmentId: event.segmentId, text: event.segment.text };
    case 'tool.started':
    case 'tool.updated':
      return { callId: event.call.id, name: event.call.name };
    case 'tool.completed':
    case 'tool.failed':
    case 'tool.cancelled':
      return { callId: event.callId };
    case 'plan.updated':
      return { entries: event.entries };
    case 'user.message':
    case 'form.available':
      return undefined;
  }
}
