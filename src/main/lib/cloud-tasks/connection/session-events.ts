import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import type { AgentEvent } from '#shared/embedded-apps/agent-event-records.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { Payload } from './ws-client.ts';

type LiveEvent = Extract<AgentEvent, { eventId: string }>;

/** An event of a session, in the form in which applications receive it. Those from a history have the source "http". */
export interface CloudSessionEvent extends Omit<LiveEvent, 'source'> {
  source: LiveEvent['source'] | 'http';
}

interface SequenceMeta {
  seqId: number;
  seqIds: number[];
  eventId: string;
}

/** Reads an event's place in the log. Returns undefined, with a warning, if it has none. */
export function normalizeEventSequenceMeta(
  meta: Payload,
  log: Pick<CategoryLogger, 'warn'>,
): SequenceMeta | undefined {
  const { seq_id: seqId, seq_ids: seqIds, event_id: eventId } = meta;
  const isList = Array.isArray(seqIds) && seqIds.length > 0;
  const numbers = (isList ? seqIds : [seqId]).filter((id): id is number => Number.isFinite(id));
  const sorted = [...new Set(numbers)].sort((a, b) => a - b);
  if (sorted.length === 0) {
    log.warn(
      isList
        ? '[normalizer] seq_ids array contains no valid numbers'
        : '[normalizer] Missing seq_id and seq_ids in outer _meta',
    );
    return undefined;
  }
  if (typeof eventId !== 'string' || eventId === '') {
    log.warn('[normalizer] Missing event_id in outer _meta');
    return undefined;
  }
  return { seqId: sorted[0]!, seqIds: sorted, eventId };
}

/** Returns undefined for a message that has no place in the session's log. */
export function normalizeEvent(
  payload: Payload,
  sessionId: string,
  source: CloudSessionEvent['source'],
  log: Pick<CategoryLogger, 'warn'>,
): CloudSessionEvent | undefined {
  const meta = isRecord(payload._meta) ? payload._meta : {};
  const sequence = normalizeEventSequenceMeta(meta, log);
  if (!sequence) return undefined;
  const { eventId, seqId, seqIds } = sequence;
  const { method, params, result, error } = payload as Partial<SessionEvent>;
  const update = isRecord(params?.update) ? params.update : undefined;
  const createdAt = textOf(meta.created_at) ?? '';
  const createdAtMs = Date.parse(createdAt);
  const turnId = textOf(meta.turn_id);
  const atomId = textOf(meta.atom_id);
  const targetEventId = textOf(meta.target_event_id);
  return {
    id: eventId,
    eventId,
    session_id: sessionId,
    type: method !== undefined ? 'method' : error ? 'error' : 'result',
    method: method ?? null,
    sub_type: textOf(update?.sessionUpdate) ?? null,
    turn_id: turnId ?? null,
    atom_id: atomId ?? null,
    created_at: createdAt,
    seq_id: seqId,
    seq_ids: seqIds,
    seqId,
    seqIds,
    source,
    isAssembled: seqIds.length > 1,
    raw: payload,
    meta,
    ...(turnId !== undefined && { turnId }),
    ...(atomId !== undefined && { atomId }),
    ...(targetEventId !== undefined && { targetEventId }),
    ...(Number.isFinite(createdAtMs) && { createdAtMs }),
    ...(update && { update }),
    ...(isRecord(result) && { result }),
    ...(error && { error }),
  };
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/**
 * Decides which events are new. The history joins the pieces in which a message was streamed, so that one event can take
 * the place of several.
 */
export class EventDeduper {
  /** The accepted event at each position of the log. */
  readonly #positions = new Map<number, CloudSessionEvent>();
  readonly #events = new Map<string, CloudSessionEvent>();

  /** Returns the ids of the events that the new one replaces, or undefined for a duplicate. */
  accept(event: CloudSessionEvent): string[] | undefined {
    const { eventId, seqIds, targetEventId } = event;
    /** How many of the positions each earlier event holds. */
    const overlaps = new Map<CloudSessionEvent, number>();
    for (const seqId of seqIds) {
      const other = this.#positions.get(seqId);
      if (other) overlaps.set(other, (overlaps.get(other) ?? 0) + 1);
    }
    if ([...overlaps.values()].includes(seqIds.length)) return undefined;
    const superseded = new Set<CloudSessionEvent>();
    for (const [other, count] of overlaps) if (count === other.seqIds.length) superseded.add(other);
    const target = targetEventId === undefined ? undefined : this.#events.get(targetEventId);
    if (target) superseded.add(target);
    for (const other of superseded) this.#events.delete(other.eventId);
    this.#events.set(eventId, event);
    // A replaced event keeps the positions that the new one lacks, so that it cannot return.
    for (const seqId of seqIds) this.#positions.set(seqId, event);
    return [...superseded].map((other) => other.eventId);
  }
}

/** Keeps events in the order of the log. */
export class EventSequencer {
  #events: CloudSessionEvent[] = [];

  get events(): readonly CloudSessionEvent[] {
    return this.#events;
  }

  insert(event: CloudSessionEvent): void {
    // Most events arrive in order.
    const index = this.#events.findLastIndex(({ seqId }) => seqId <= event.seqId);
    this.#events.splice(index + 1, 0, event);
  }

  remove(eventIds: readonly string[]): void {
    if (eventIds.length === 0) return;
    const removed = new Set(eventIds);
    this.#events = this.#events.filter(({ eventId }) => !removed.has(eventId));
  }
}

interface Status {
  status: string | null;
  detail: string | null;
}

/** Follows a status that never goes back: not from a terminal status, nor against the order, if there is one. */
export class StatusTracker {
  readonly #terminal: ReadonlySet<string>;
  readonly #order: readonly string[];
  #current: Status;

  constructor(
    terminal: readonly string[] = [],
    order: readonly string[] = [],
    initial: Partial<Status> = {},
  ) {
    this.#terminal = new Set(terminal);
    this.#order = order;
    this.#current = { status: null, detail: null, ...initial };
  }

  get current(): Readonly<Status> {
    return this.#current;
  }

  /** Returns whether the status has changed. */
  tryAdvance(status: string, detail: string | null = null): boolean {
    const { status: known, detail: knownDetail } = this.#current;
    if (known !== null && this.#terminal.has(known)) return false;
    const [from, to] = [this.#order.indexOf(known ?? ''), this.#order.indexOf(status)];
    if (to !== -1 && to < from) return false;
    if (status === known && detail === knownDetail) return false;
    this.#current = { status, detail };
    return true;
  }

  reset(initial: Partial<Status> = {}): void {
    this.#current = { status: null, detail: null, ...initial };
  }
}
