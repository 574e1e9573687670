import { prepared } from '#main/lib/data/db/database.ts';
import { assertChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { MAX_GATEWAY_PAYLOAD_BYTES } from '#shared/device-sync/gateway-frames.ts';
import type { JsonRpcMessage } from '#shared/embedded-apps/json-rpc.ts';
import { parseJson } from '#shared/json.ts';
import type {
  OutboundEvent,
  SdkSession,
  SessionEventAck,
  SessionEventIdentity,
  SessionEventPage,
  SessionEventPublication,
  SessionEventRecord,
} from './api.ts';
import { assertPublishEventIdentity, assertSameEventIdentity } from './checks.ts';
import { DesktopSessionSdkError, invalidRequest } from './errors.ts';
import { toEventRecord } from './event-records.ts';
import {
  acknowledgeSessionEvents,
  INITIAL_EVENT_STREAM_ID,
  isPromptResponse,
  rotateEventStream,
  selectEvents,
  selectStream,
} from './event-streams.ts';
import { closeTextSegments, readJoinedText, trackTextChunk } from './text-segments.ts';

/** What the fields around a message take at most, both in a sent event and in a page. */
const envelopeBytes = 8 * 1024;
const maxEventBytes = MAX_GATEWAY_PAYLOAD_BYTES - envelopeBytes;
const recordBytes = 512;
const unsentPageSize = 100;

export interface EventListRequest {
  sessionId: string;
  afterSeq: number;
  pageSize: number;
  eventStreamId?: string | undefined;
}

export interface UnackedEvents {
  events: OutboundEvent[];
  /** Where the next page begins. */
  next: number;
}

/** Keeps the logs of the sessions. */
export interface SessionEventStore {
  /** Creates the log of a session unless there is one. */
  ensureSessionStream: (session: Pick<SdkSession, 'runtimeId' | 'sessionId'>) => void;
  /** Adds an event. A repeated one is answered as the first time. */
  append: (publication: SessionEventPublication) => SessionEventIdentity;
  list: (request: EventListRequest) => SessionEventPage;
  /** Returns a page of the events that the gateway does not have, in the order in which they were stored. */
  listUnacked: (runtimeId: string, after?: number) => UnackedEvents;
  acknowledge: (runtimeId: string, acks: readonly SessionEventAck[]) => number;
}

const selectRepeated = selectEvents(
  `session_id = $sessionId AND event_stream_id = $eventStreamId
   AND (source_event_id = $sourceEventId OR event_id = $eventId) LIMIT 1`,
);

const selectNext = selectEvents(
  `session_id = $sessionId AND event_stream_id = $eventStreamId AND seq > $afterSeq ORDER BY seq LIMIT 1`,
);

const selectUnsent = selectEvents(
  `runtime_id = $runtimeId AND id > $after AND acked_at IS NULL AND pull_only = 0
     AND session_id IN (SELECT id FROM chats WHERE identity_key = $identityKey)
   ORDER BY id LIMIT ${unsentPageSize}`,
);

function ensureSessionStream({
  runtimeId,
  sessionId,
}: Pick<SdkSession, 'runtimeId' | 'sessionId'>): void {
  assertChatIdentityAccess(sessionId);
  const stream = selectStream(sessionId);
  if (stream?.runtimeId === runtimeId) return;
  if (stream) {
    // The database came from another computer, whose log other devices may still read.
    rotateEventStream(sessionId, 'runtime-changed', runtimeId);
    return;
  }
  identityTransaction(() =>
    prepared(
      `INSERT INTO session_event_streams (session_id, runtime_id, event_stream_id)
       VALUES ($sessionId, $runtimeId, '${INITIAL_EVENT_STREAM_ID}')`,
    ).run({ sessionId, runtimeId }),
  );
}

function append(publication: SessionEventPublication): SessionEventIdentity {
  assertPublishEventIdentity(publication);
  const { sessionId, eventStreamId, seq, eventId, sourceEventId, jsonRpcMessage } = publication;
  const payload = JSON.stringify(jsonRpcMessage);
  if (Buffer.byteLength(payload) > maxEventBytes) {
    throw invalidRequest('event exceeds the size limit', 'jsonRpcMessage');
  }
  return identityTransaction(() => {
    assertChatIdentityAccess(sessionId);
    const stream = selectStream(sessionId);
    if (stream?.runtimeId !== publication.runtimeId || stream.eventStreamId !== eventStreamId) {
      throw new DesktopSessionSdkError(
        'ABORTED',
        'EVENT_STREAM_REPLACED',
        'the event log of the session has been replaced',
      );
    }
    const [stored] = selectRepeated({ sessionId, eventStreamId, sourceEventId, eventId });
    if (stored) {
      assertSameEventIdentity(stored, publication, sourceEventId);
      return { eventStreamId, seq, eventId };
    }
    if (seq !== stream.highWatermarkSeq + 1) {
      // A gap would hide a lost event from the readers.
      throw new DesktopSessionSdkError(
        'ABORTED',
        'IDEMPOTENCY_CONFLICT',
        'seq must follow that of the last event',
        { field: 'seq', expectedSeq: String(stream.highWatermarkSeq + 1) },
      );
    }
    insertEvent(publication, payload);
    trackTextChunk({ ...publication, message: jsonRpcMessage });
    if (publication.turnId !== undefined && isPromptResponse(jsonRpcMessage)) {
      closeTextSegments(sessionId, eventStreamId, publication.turnId);
    }
    return { eventStreamId, seq, eventId };
  });
}

function insertEvent(publication: SessionEventPublication, payload: string): void {
  const { sessionId, eventStreamId, runtimeId, eventId, sourceEventId, seq } = publication;
  prepared(
    `INSERT INTO session_events (session_id, event_stream_id, runtime_id, event_id, source_event_id, seq,
       seq_ids, turn_id, payload, occurred_at, pull_only, created_at)
     VALUES ($sessionId, $eventStreamId, $runtimeId, $eventId, $sourceEventId, $seq,
       json_array($seq), $turnId, CAST($payload AS BLOB), $occurredAt, $pullOnly, unixepoch())`,
  ).run({
    sessionId,
    eventStreamId,
    runtimeId,
    eventId,
    sourceEventId,
    seq,
    turnId: publication.turnId ?? null,
    payload,
    occurredAt: publication.occurredAt,
    pullOnly: Number(publication.pullOnly ?? false),
  });
  prepared(
    'UPDATE session_event_streams SET high_watermark_seq = $seq WHERE session_id = $sessionId',
  ).run({ seq, sessionId });
}

function list(request: EventListRequest): SessionEventPage {
  const { sessionId } = request;
  assertChatIdentityAccess(sessionId);
  const stream = selectStream(sessionId);
  if (!stream)
    throw new DesktopSessionSdkError('NOT_FOUND', 'SESSION_NOT_FOUND', 'no such session');
  const { eventStreamId, highWatermarkSeq } = stream;
  const isKnown = (request.eventStreamId ?? eventStreamId) === eventStreamId;
  // A reader that is ahead notices it: this database was restored from a backup.
  let nextSeq = isKnown ? Math.min(request.afterSeq, highWatermarkSeq) : 0;
  let remaining = maxEventBytes;
  const events: SessionEventRecord[] = [];
  while (events.length < request.pageSize && nextSeq < highWatermarkSeq) {
    const next = readNextEvent(sessionId, eventStreamId, nextSeq);
    if (!next) break;
    remaining -= next.bytes;
    if (remaining < 0 && events.length > 0) break;
    events.push(next.record);
    nextSeq = next.record.seqId;
  }
  return { sessionId, eventStreamId, events, nextSeq, hasMore: nextSeq < highWatermarkSeq };
}

/** Reads the next event, or the whole text if it is the first piece of one. */
function readNextEvent(
  sessionId: string,
  eventStreamId: string,
  afterSeq: number,
): { record: SessionEventRecord; bytes: number } | undefined {
  const [event] = selectNext({ sessionId, eventStreamId, afterSeq });
  if (!event) return undefined;
  const text = readJoinedText(sessionId, eventStreamId, event.seq);
  if (text) {
    event.payload = text.payload;
    event.seqIds = Array.from(
      { length: text.lastSeq - event.seq + 1 },
      (_, index) => event.seq + index,
    );
    event.seq = text.lastSeq;
  }
  const bytes = event.payload.length + recordBytes + JSON.stringify(event.seqIds).length;
  return { record: toEventRecord(event), bytes };
}

function listUnacked(runtimeId: string, after = 0): UnackedEvents {
  const { identityKey } = requireChatIdentityScope();
  const rows = selectUnsent({ runtimeId, after, identityKey });
  const events = rows.map((row) => ({
    runtimeId,
    sessionId: row.sessionId,
    eventStreamId: row.eventStreamId,
    seq: row.seq,
    eventId: row.eventId,
    ...(row.turnId !== null && { turnId: row.turnId }),
    jsonRpcMessage: parseJson(row.payload.toString()) as JsonRpcMessage,
    occurredAt: row.occurredAt,
  }));
  return { events, next: rows.at(-1)?.id ?? after };
}

/** Keeps the logs in the main database. */
export const sessionEventStore: SessionEventStore = {
  ensureSessionStream,
  append,
  list,
  listUnacked,
  acknowledge: acknowledgeSessionEvents,
};
