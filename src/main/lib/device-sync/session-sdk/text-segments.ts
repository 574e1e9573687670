import * as z from 'zod';
import { prepared } from '#main/lib/data/db/database.ts';
import { parseJson } from '#shared/json.ts';
import { invalidRequest } from './errors.ts';

// An answer reaches other devices in pieces, one event each. Once it is finished, readers of the log get it as one.

const maxChunks = 4096;
/** As JSON, which has to fit into a frame. */
const maxTextBytes = 256 * 1024;

const textChunkSchema = z.looseObject({
  method: z.literal('session/update'),
  params: z.looseObject({
    update: z.looseObject({
      sessionUpdate: z.literal('agent_message_chunk'),
      content: z.looseObject({ type: z.literal('text'), text: z.string() }),
      _meta: z.looseObject({
        target_event_id: z.string().min(1),
        atom_id: z.string().min(1),
        chunk_index: z.int().min(0),
        assembled: z
          .unknown()
          .refine((assembled) => assembled !== true)
          .optional(),
      }),
    }),
  }),
});

interface StoredEvent {
  sessionId: string;
  eventStreamId: string;
  seq: number;
  turnId?: string | undefined;
  message: unknown;
}

interface SegmentState {
  turnId: string;
  firstSeq: number;
  lastSeq: number;
  rawOnly: number;
  closed: number;
}

const segmentKey = `session_id = $sessionId AND event_stream_id = $eventStreamId
  AND target_event_id = $targetEventId`;

/** Notes which text an event continues. Runs in the transaction that stores the event. */
export function trackTextChunk({ turnId, message, ...event }: StoredEvent): void {
  const chunk = textChunkSchema.safeParse(message).data;
  if (!chunk || turnId === undefined) return;
  const { target_event_id: targetEventId, chunk_index: index } = chunk.params.update._meta;
  const key = { sessionId: event.sessionId, eventStreamId: event.eventStreamId, targetEventId };
  const segment = prepared<SegmentState>(
    `SELECT turn_id AS turnId, first_seq AS firstSeq, last_seq AS lastSeq, raw_only AS rawOnly, closed
     FROM session_text_segments WHERE ${segmentKey}`,
  ).get(key);
  if (!segment) {
    prepared(
      `INSERT INTO session_text_segments
         (session_id, event_stream_id, target_event_id, turn_id, first_seq, last_seq, raw_only, closed)
       VALUES ($sessionId, $eventStreamId, $targetEventId, $turnId, $seq, $seq, $rawOnly, 0)`,
    ).run({ ...key, turnId, seq: event.seq, rawOnly: Number(index !== 0) });
    return;
  }
  if (segment.closed) throw invalidRequest('closed text segment cannot receive more chunks');
  const isNext =
    segment.turnId === turnId &&
    event.seq === segment.lastSeq + 1 &&
    index === event.seq - segment.firstSeq;
  prepared(
    `UPDATE session_text_segments SET last_seq = $seq, raw_only = $rawOnly WHERE ${segmentKey}`,
  ).run({ ...key, seq: event.seq, rawOnly: Number(Boolean(segment.rawOnly) || !isNext) });
}

/** Marks the texts of a turn as finished. */
export function closeTextSegments(sessionId: string, eventStreamId: string, turnId: string): void {
  prepared(
    `UPDATE session_text_segments SET closed = 1
     WHERE session_id = $sessionId AND event_stream_id = $eventStreamId AND turn_id = $turnId`,
  ).run({ sessionId, eventStreamId, turnId });
}

interface JoinedText {
  lastSeq: number;
  /** The event with the whole text. */
  payload: Buffer;
}

/**
 * Returns the finished text whose first piece is the given event, if its pieces can be joined. That is done when the
 * text is first read.
 */
export function readJoinedText(
  sessionId: string,
  eventStreamId: string,
  firstSeq: number,
): JoinedText | undefined {
  const segment = prepared<{ targetEventId: string; lastSeq: number; payload: Buffer | null }>(
    `SELECT target_event_id AS targetEventId, last_seq AS lastSeq, payload FROM session_text_segments
     WHERE session_id = $sessionId AND event_stream_id = $eventStreamId AND first_seq = $firstSeq
       AND closed = 1 AND raw_only = 0`,
  ).get({ sessionId, eventStreamId, firstSeq });
  if (!segment) return undefined;
  const { targetEventId, lastSeq } = segment;
  if (segment.payload) return { lastSeq, payload: segment.payload };
  const payload = joinChunks(sessionId, eventStreamId, firstSeq, lastSeq);
  prepared(
    // Cached statements take no bytes.
    `UPDATE session_text_segments SET payload = CAST($payload AS BLOB), raw_only = $payload IS NULL
     WHERE ${segmentKey}`,
  ).run({ sessionId, eventStreamId, targetEventId, payload: payload ?? null });
  return payload === undefined ? undefined : { lastSeq, payload: Buffer.from(payload) };
}

/** Returns the event with the whole text as JSON, or undefined if that would be too large. */
function joinChunks(
  sessionId: string,
  eventStreamId: string,
  firstSeq: number,
  lastSeq: number,
): string | undefined {
  if (lastSeq - firstSeq >= maxChunks) return undefined;
  const rows = prepared<{ payload: Buffer }>(
    `SELECT payload FROM session_events
     WHERE session_id = $sessionId AND event_stream_id = $eventStreamId
       AND seq BETWEEN $firstSeq AND $lastSeq
     ORDER BY seq`,
  ).all({ sessionId, eventStreamId, firstSeq, lastSeq });
  const chunks = rows.map(
    ({ payload }) => textChunkSchema.safeParse(parseJson(payload.toString())).data,
  );
  const [first] = chunks;
  if (!first) return undefined;
  const { chunk_index: _index, ...meta } = first.params.update._meta;
  let text = '';
  let bytes = 0;
  for (const chunk of chunks) {
    if (chunk?.params.update._meta.atom_id !== meta.atom_id) return undefined;
    const { content } = chunk.params.update;
    bytes += Buffer.byteLength(JSON.stringify(content.text));
    if (bytes > maxTextBytes) return undefined;
    text += content.text;
  }
  const { update } = first.params;
  const joined = {
    ...update,
    content: { ...update.content, text },
    _meta: { ...meta, assembled: true },
  };
  return JSON.stringify({ ...first, params: { ...first.params, update: joined } });
}
