import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import {
  AGENT_EVENT_ERROR_CODES,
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
