import {
  type AgentEventEnvelope,
  MAX_AGENT_EVENT_MESSAGE_BYTES,
} from '#shared/embedded-apps/agent-event-records.ts';

const maxQueuedEvents = 256;
const maxQueuedBytes = 4 * MAX_AGENT_EVENT_MESSAGE_BYTES;

export interface QueuedEvents {
  events: readonly AgentEventEnvelope[];
  bytes: number;
  /** Gives the memory back to the connection's budget. */
  release: () => void;
}

/** One subscription to agent events, with the events that arrive before it is acknowledged. */
export class AgentSubscription {
  readonly id: string;
  readonly revision: number;
  isAcknowledged = false;
  /** The sequence number that the next event must have. */
  nextSequence = 1;
  #queue: QueuedEvents[] = [];

  constructor(id: string, revision: number) {
    this.id = id;
    this.revision = revision;
  }

  hasRoomFor(events: number, bytes: number): boolean {
    const queuedEvents = this.#queue.reduce((sum, entry) => sum + entry.events.length, 0);
    const queuedBytes = this.#queue.reduce((sum, entry) => sum + entry.bytes, 0);
    return queuedEvents + events <= maxQueuedEvents && queuedBytes + bytes <= maxQueuedBytes;
  }

  enqueue(entry: QueuedEvents): void {
    this.#queue.push(entry);
  }

  /** Empties the queue. The caller releases each entry. */
  takeQueue(): QueuedEvents[] {
    return this.#queue.splice(0);
  }
}
