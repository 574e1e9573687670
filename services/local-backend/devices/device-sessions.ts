import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { delay } from '#shared/async/abort.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { SessionEvent } from '#shared/cloud-sessions/protocol.ts';
import {
  eventStreamIdSchema,
  type PublishedEvent,
  type PublishedSession,
  type PublishRecords,
  sessionRecordSchema,
} from '#shared/device-sync/gateway-frames.ts';
import { isRecord } from '#shared/json.ts';
import { DeviceRequestError } from './device-connection.ts';

/** A task on one of the user's computers. */
export interface DeviceSession {
  deviceId: string;
  record: PublishedSession;
}

interface FollowOptions {
  /** The last event that the reader has. */
  afterSeq: number;
  /** The log that `afterSeq` refers to. */
  eventStreamId?: string;
  signal: AbortSignal;
}

/** In characters of JSON. */
const maxLogSize = 512 * 1024;
const retryMs = 1000;

/** What a computer answers to "listSessionEvents". */
const pageSchema = z.object({
  eventStreamId: eventStreamIdSchema,
  events: z.array(
    z.looseObject({
      eventId: z.string(),
      seqId: z.int(),
      seqIds: z.array(z.int()),
      raw: z.record(z.string(), z.unknown()),
      turnId: z.string().optional(),
      createdAt: z.string(),
    }),
  ),
  nextSeq: z.int(),
  hasMore: z.boolean(),
});

const newTaskSchema = z.object({ session: sessionRecordSchema });

/** The latest events of a session. Readers get earlier ones from the computer. */
class RecentEvents {
  #streamId = '';
  /** Rises when the computer continues from an earlier state, as after a restored backup. */
  #restores = 0;
  #events: { event: PublishedEvent; size: number }[] = [];
  #size = 0;

  add(event: PublishedEvent): void {
    if (event.event_stream_id !== this.#streamId) {
      this.#restores = 0;
      this.#clear(event.event_stream_id);
    }
    const last = this.#events.at(-1)?.event.seq ?? 0;
    if (event.seq <= last) {
      const known = this.#events.find((entry) => entry.event.seq === event.seq)?.event;
      if (known?.event_id === event.event_id) return;
      this.restart(this.#streamId);
    }
    const size = JSON.stringify(event.raw).length;
    this.#events.push({ event, size });
    this.#size += size;
    while (this.#size > maxLogSize && this.#events.length > 1)
      this.#size -= this.#events.shift()!.size;
  }

  /** Gives the log another name, because its events are not those that readers have. */
  restart(streamId: string): void {
    if (streamId !== this.#streamId) this.#restores = 0;
    this.#restores += 1;
    this.#clear(streamId);
  }

  /** Returns the name under which readers know the log. They begin anew when it changes. */
  nameOf(streamId: string): string {
    const isRestored = this.#restores > 0 && streamId === this.#streamId;
    return isRestored ? `${streamId}+${this.#restores}` : streamId;
  }

  /** Returns the events that follow the position without a gap, and whether there are later ones at all. */
  after(name: string, position: number): { events: PublishedEvent[]; hasLater: boolean } {
    const isSameLog = name === this.nameOf(this.#streamId);
    const later = isSameLog
      ? this.#events.filter(({ event }) => event.seq > position)
      : this.#events;
    const events = later
      .map(({ event }) => event)
      .filter((event, index) => isSameLog && event.seq === position + index + 1);
    return { events, hasLater: later.length > 0 };
  }

  #clear(streamId: string): void {
    this.#streamId = streamId;
    this.#events = [];
    this.#size = 0;
  }
}

interface EventPage {
  eventStreamId: string;
  events: SessionEvent[];
  /** The `afterSeq` of the next page. */
  nextSeq: number;
  hasMore: boolean;
}

interface Entry {
  deviceId: string;
  /** Missing until the computer has published it. Its first event may come earlier. */
  record?: PublishedSession;
  recent: RecentEvents;
}

interface RequestOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
}

interface SessionRequestOptions extends RequestOptions {
  /** Who asks. The user's personal assistant has fewer rights than the user, who is the default. */
  actorType?: 'user' | 'personal_assistant';
}

interface Options {
  ask: (
    identityId: string,
    deviceId: string,
    method: string,
    params: unknown,
    options?: RequestOptions,
  ) => Promise<unknown>;
}

/**
 * Knows the tasks on the computers of each identity, and leads readers through their logs. Nothing is stored: the text of
 * a task stays on its computer.
 */
export class DeviceSessions {
  /** Emits the session whose record or log has changed, or none if a computer has connected. */
  readonly changed = new Emitter<{
    identityId: string;
    sessionId?: string;
    hasNewRecord?: boolean;
  }>();
  readonly #ask: Options['ask'];
  readonly #identities = new Map<string, Map<string, Entry>>();

  #revision = 0;

  constructor({ ask }: Options) {
    this.#ask = ask;
    this.changed.on(() => (this.#revision += 1));
  }

  list(identityId: string): DeviceSession[] {
    return [...this.#of(identityId).values()].flatMap(({ deviceId, record }) =>
      record ? { deviceId, record } : [],
    );
  }

  find(identityId: string, sessionId: string): DeviceSession | undefined {
    const { deviceId = '', record } = this.#of(identityId).get(sessionId) ?? {};
    return record && { deviceId, record };
  }

  /** Begins a task on a computer and returns its id, which is the same for a repeated request. */
  async create(
    identityId: string,
    deviceId: string,
    { id, ...task }: { id: string; title?: string; initialTurn?: object },
  ): Promise<string> {
    const answer = await this.#ask(identityId, deviceId, 'createSession', {
      context: { requestId: randomUUID(), runtimeId: deviceId, actorType: 'user' },
      idempotencyKey: id,
      agentId: 'nuvikwork',
      ...task,
    });
    const { session } = newTaskSchema.parse(answer);
    // The computer reports its tasks a little later, but this one is used at once.
    if (!this.find(identityId, session.sessionId))
      this.publish(identityId, deviceId, { records: [session] });
    return session.sessionId;
  }

  /** Takes over what a computer reports. Returns the ids of the sessions that belong to another computer. */
  publish(identityId: string, deviceId: string, report: PublishRecords): string[] {
    const sessions = this.#of(identityId);
    const refused: string[] = [];
    const changed: string[] = [];
    const remaining = report.session_ids && new Set(report.session_ids);
    for (const record of report.records) {
      const { sessionId } = record;
      const known = sessions.get(sessionId);
      if (known && known.deviceId !== deviceId) refused.push(sessionId);
      else {
        sessions.set(sessionId, { deviceId, record, recent: known?.recent ?? new RecentEvents() });
        changed.push(sessionId);
      }
    }
    for (const [sessionId, entry] of sessions) {
      const isGone = remaining?.has(sessionId) === false || report.removed?.includes(sessionId);
      if (entry.deviceId !== deviceId || !isGone) continue;
      sessions.delete(sessionId);
      changed.push(sessionId);
    }
    for (const sessionId of changed)
      this.changed.emit({ identityId, sessionId, hasNewRecord: true });
    return refused;
  }

  /** Returns false if the session belongs to another computer. */
  addEvent(identityId: string, deviceId: string, event: PublishedEvent): boolean {
    const sessions = this.#of(identityId);
    const { session_id: sessionId } = event;
    const entry = sessions.get(sessionId) ?? { deviceId, recent: new RecentEvents() };
    if (entry.deviceId !== deviceId) return false;
    sessions.set(sessionId, entry);
    entry.recent.add(event);
    this.changed.emit({ identityId, sessionId });
    return true;
  }

  /** Forgets the sessions of a removed computer. */
  forget(identityId: string, deviceId: string): void {
    this.publish(identityId, deviceId, { records: [], session_ids: [] });
  }

  /** Asks the computer that owns the session for an operation on it. */
  async request(
    identityId: string,
    sessionId: string,
    method: string,
    params: Record<string, unknown>,
    { actorType = 'user', ...options }: SessionRequestOptions = {},
  ): Promise<unknown> {
    const { deviceId, record } = this.#require(identityId, sessionId);
    const context = { requestId: randomUUID(), runtimeId: record.runtimeId, actorType };
    return this.#ask(identityId, deviceId, method, { ...params, sessionId, context }, options);
  }

  /** Asks the computer for the events after a position. Long texts come as one event. */
  async readPage(
    identityId: string,
    sessionId: string,
    position: { afterSeq: number; eventStreamId?: string },
    signal?: AbortSignal,
  ): Promise<EventPage> {
    const answer = await this.request(identityId, sessionId, 'listSessionEvents', position, {
      signal,
    });
    const page = pageSchema.parse(answer);
    return { ...page, events: page.events.map(toStoredEvent) };
  }

  /** Returns the `eventStreamId` under which readers know the log of a session. */
  nameLog(identityId: string, sessionId: string): string {
    const { recent, record } = this.#require(identityId, sessionId);
    return recent.nameOf(record.eventStreamId);
  }

  /**
   * Yields the events after a position, then each new one, until `signal` aborts. Each comes once and in order. While the
   * computer is off, only its latest events are known. Another `eventStreamId` means that the log was replaced and begins
   * anew. Throws if the session no longer exists.
   */
  async *follow(
    identityId: string,
    sessionId: string,
    { afterSeq, eventStreamId, signal }: FollowOptions,
  ): AsyncGenerator<{ eventStreamId: string; events: SessionEvent[] }, void> {
    let position = afterSeq;
    let name = eventStreamId ?? (afterSeq > 0 ? this.nameLog(identityId, sessionId) : undefined);
    /** Whether the computer has sent all events up to the position. */
    let isCaughtUp = false;
    while (!signal.aborted) {
      const revision = this.#revision;
      const waitForChange = async (): Promise<void> => {
        // Something may have changed while the computer was asked.
        if (revision === this.#revision) await this.#nextChange(identityId, sessionId, signal);
      };
      const { record, recent } = this.#require(identityId, sessionId);
      const { events, hasLater } = recent.after(
        name ?? recent.nameOf(record.eventStreamId),
        position,
      );
      if (isCaughtUp && !hasLater) {
        await waitForChange();
        continue;
      }
      if (isCaughtUp && events.length > 0) {
        position = events.at(-1)!.seq;
        yield { eventStreamId: name!, events: events.map(toSessionEvent) };
        continue;
      }
      const streamId = name?.replace(/\+\d+$/, '');
      const isKnown = streamId !== undefined && recent.nameOf(streamId) === name;
      const known = isKnown ? { afterSeq: position, eventStreamId: streamId } : { afterSeq: 0 };
      let page: EventPage;
      try {
        page = await this.readPage(identityId, sessionId, known, signal);
      } catch (error) {
        if (signal.aborted) return;
        const reason = error instanceof DeviceRequestError ? error.reason : undefined;
        if (reason === 'RUNTIME_NOT_READY') await delay(retryMs, signal).catch(() => {});
        else if (reason !== 'DEVICE_OFFLINE') throw error;
        else if (events.length > 0) {
          position = events.at(-1)!.seq;
          name ??= recent.nameOf(record.eventStreamId);
          yield { eventStreamId: name, events: events.map(toSessionEvent) };
        } else await waitForChange();
        continue;
      }
      // The computer has fewer events than the reader.
      if (isKnown && page.eventStreamId === streamId && page.nextSeq < position) {
        recent.restart(streamId);
        continue;
      }
      const pageName = recent.nameOf(page.eventStreamId);
      const isNewLog = pageName !== name;
      // A computer may announce events that it does not have.
      isCaughtUp = !page.hasMore || (!isNewLog && page.nextSeq === position);
      name = pageName;
      position = page.nextSeq;
      if (isNewLog || page.events.length > 0) yield { eventStreamId: name, events: page.events };
      // The computer does not have what comes next, so asking again at once would not help.
      else if (isCaughtUp) await waitForChange();
    }
  }

  #require(identityId: string, sessionId: string): Entry & DeviceSession {
    const entry = this.#of(identityId).get(sessionId);
    if (entry?.record) return { ...entry, record: entry.record };
    const message = 'The task no longer exists';
    throw new DeviceRequestError({ code: 'NOT_FOUND', reason: 'SESSION_NOT_FOUND', message });
  }

  #of(identityId: string): Map<string, Entry> {
    const sessions = this.#identities.get(identityId) ?? new Map<string, Entry>();
    this.#identities.set(identityId, sessions);
    return sessions;
  }

  #nextChange(identityId: string, sessionId: string, signal: AbortSignal): Promise<void> {
    return new Promise((resolve) => {
      const finish = (): void => {
        stopListening();
        signal.removeEventListener('abort', finish);
        resolve();
      };
      const stopListening = this.changed.on((change) => {
        const isOurs = change.sessionId === undefined || change.sessionId === sessionId;
        if (isOurs && change.identityId === identityId) finish();
      });
      signal.addEventListener('abort', finish);
    });
  }
}

function toSessionEvent(event: PublishedEvent): SessionEvent {
  const { event_id, seq: seq_id, turn_id = null, occurred_at: created_at, raw } = event;
  return toLogged(raw, { event_id, seq_id, turn_id, created_at });
}

function toStoredEvent({
  eventId: event_id,
  seqId,
  seqIds: seq_ids,
  turnId,
  createdAt: created_at,
  raw,
}: z.infer<typeof pageSchema>['events'][number]): SessionEvent {
  const meta = { event_id, turn_id: turnId ?? null, created_at };
  const isJoined = seq_ids.length > 1;
  return toLogged(
    raw,
    isJoined ? { ...meta, seq_id: seq_ids[0]!, seq_ids } : { ...meta, seq_id: seqId },
  );
}

/** Brings an event into the form of the sessions that run in the background. */
function toLogged(raw: Record<string, unknown>, meta: SessionEvent['_meta']): SessionEvent {
  const own = isRecord(raw._meta) ? raw._meta : {};
  return { ...raw, jsonrpc: '2.0', _meta: { ...own, ...meta } };
}
