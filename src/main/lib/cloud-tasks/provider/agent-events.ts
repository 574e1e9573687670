import type { Dispose } from '#shared/async/disposable.ts';
import {
  type AgentEvent,
  type AgentEventEnd,
  validWebAgentEvent,
} from '#shared/embedded-apps/agent-event-records.ts';
import { isPlainRecord } from '#shared/json.ts';

/** Receives what happens in a task, for an application that shows it. */
export interface AgentEventListener {
  event: (event: AgentEvent) => void;
  close: (reason: AgentEventEnd) => void;
}

const supersededFields = ['type', 'session_id', 'eventIds'];
const eventFields = (
  'id session_id type method sub_type raw meta turn_id atom_id created_at seq_id seq_ids source isAssembled update ' +
  'result error eventId seqId seqIds turnId createdAtMs atomId targetEventId'
).split(' ');

/** Returns the event in the form that applications know. Returns undefined if it has no such form. */
export function projectCloudAgentEvent(event: unknown): AgentEvent | undefined {
  if (!isPlainRecord(event)) return undefined;
  const fields = event.type === 'event_superseded' ? supersededFields : eventFields;
  const known = fields.filter((field) => event[field] !== undefined);
  const projected = Object.fromEntries(known.map((field) => [field, event[field]]));
  return validWebAgentEvent(projected) ? projected : undefined;
}

/** Passes the live events of a session on to applications. */
export class AgentEventFeed {
  readonly #listeners = new Set<AgentEventListener>();

  add({ event, close }: AgentEventListener): Dispose {
    // The same listener can be added twice.
    const listener = { event, close };
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** An event that cannot be passed on ends the feed, because applications would miss it. */
  deliver(event: unknown): void {
    if (this.#listeners.size === 0) return;
    const projected = projectCloudAgentEvent(event);
    if (!projected) {
      this.end('PROTOCOL_ERROR');
      return;
    }
    for (const listener of Array.from(this.#listeners)) attempt(() => listener.event(projected));
  }

  end(code: AgentEventEnd['code']): void {
    const listeners = Array.from(this.#listeners);
    this.#listeners.clear();
    for (const { close } of listeners) attempt(() => close({ code }));
  }
}

/** A listener that throws does not affect the others. */
function attempt(call: () => void): void {
  try {
    call();
  } catch (error) {
    queueMicrotask(() => {
      throw error;
    });
  }
}
