import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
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

const fieldsByType = new Map<unknown, readonly string[]>([
  ['content_blocked', ['type', 'session_id', 'reason']],
  ['event_superseded', ['type', 'session_id', 'eventIds']],
]);
const eventFields = (
  'id session_id type method sub_type raw meta turn_id atom_id created_at seq_id seq_ids source isAssembled update ' +
  'result error eventId seqId seqIds turnId createdAtMs atomId targetEventId'
).split(' ');

/** Returns the event in the form that applications know. Returns undefined if it has no such form. */
export function projectCloudAgentEvent(event: unknown): AgentEvent | undefined {
  if (!isPlainRecord(event)) return undefined;
  const fields = fieldsByType.get(event.type) ?? eventFields;
  const known = fields.filter((field) => event[field] !== undefined);
  const projected = Object.fromEntries(known.map((field) => [field, event[field]]));
  return validWebAgentEvent(projected) ? projected : undefined;
}

/** Passes the live events of a session on to applications. */
export class AgentEventFeed {
  #listeners = new Emitter<(listener: AgentEventListener) => void>();

  add(listener: AgentEventListener): Dispose {
    return this.#listeners.on((tell) => tell(listener));
  }

  /** An event that cannot be passed on ends the feed, because applications would miss it. */
  deliver(event: unknown): void {
    if (!this.#listeners.hasListeners) return;
    const projected = projectCloudAgentEvent(event);
    if (projected) this.#listeners.emit((listener) => listener.event(projected));
    else this.end('PROTOCOL_ERROR');
  }

  end(code: AgentEventEnd['code']): void {
    const ended = this.#listeners;
    this.#listeners = new Emitter();
    ended.emit((listener) => listener.close({ code }));
  }
}
