import type { JoinAnswer, SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import { TurnState } from '#shared/cloud-sessions/turn-state.ts';
import {
  type CloudSessionEvent,
  EventDeduper,
  EventSequencer,
  type StatusTracker,
} from './session-events.ts';
import type { DesktopJoin, SessionRef } from './session-target.ts';

/** What is known of a session while it is loaded and joined. */
export class JoinedSession {
  readonly ref: SessionRef;
  readonly status: StatusTracker;
  /** The log that the events come from. */
  eventStreamId: string | undefined;
  desktop: DesktopJoin | undefined;
  lastSeqId = 0;
  #deduper = new EventDeduper();
  #sequencer = new EventSequencer();
  #turn = new TurnState();

  constructor(ref: SessionRef, status: StatusTracker) {
    this.ref = ref;
    this.status = status;
    this.eventStreamId = ref.eventStreamId;
  }

  /** Returns the events in the order of the log. */
  get events(): readonly CloudSessionEvent[] {
    return this.#sequencer.events;
  }

  /** Returns the ids of the events that the new one replaces, or undefined for a duplicate. */
  accept(event: CloudSessionEvent): string[] | undefined {
    const superseded = this.#deduper.accept(event);
    if (!superseded) return undefined;
    this.#sequencer.remove(superseded);
    this.#sequencer.insert(event);
    this.lastSeqId = Math.max(this.lastSeqId, event.seqIds.at(-1)!);
    this.#turn.note(event.raw as SessionEvent);
    return superseded;
  }

  /** Returns whether the status has changed. */
  followStatus(): boolean {
    return this.status.tryAdvance(this.#turn.status);
  }

  /**
   * Takes over the answer to a join that asked for the events after `lastSeqId`. Returns the ids of all known events if
   * they belong to another log or are more than the log holds. Then the gateway sends it from its beginning.
   */
  continueFrom({ eventStreamId, lastSeqId }: JoinAnswer): string[] {
    const isSameLog = (this.eventStreamId ?? eventStreamId) === eventStreamId;
    this.eventStreamId = eventStreamId;
    if (isSameLog && this.lastSeqId <= lastSeqId) return [];
    const outdated = this.events.map(({ eventId }) => eventId);
    this.#deduper = new EventDeduper();
    this.#sequencer = new EventSequencer();
    this.#turn = new TurnState();
    this.lastSeqId = 0;
    return outdated;
  }
}
