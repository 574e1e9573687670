import { randomUUID } from 'node:crypto';
import * as z from 'zod';
import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { prepared } from '#main/lib/data/db/database.ts';
import { overwriting } from '#main/lib/data/db/overwriting.ts';
import {
  assertChatIdentitiesAccess,
  assertChatIdentityAccess,
  identityTransaction,
} from '#main/lib/data/ownership.ts';
import {
  captureDesktopUnreadChange,
  notifyDesktopUnreadChanged,
} from '#main/lib/desktop/unread/unread-changes.ts';
import { parseJson } from '#shared/json.ts';
import type { SessionEventAck } from './api.ts';

/** The id of the first log of every session. */
export const INITIAL_EVENT_STREAM_ID = 'initial';

export interface SessionEventStream {
  sessionId: string;
  runtimeId: string;
  eventStreamId: string;
  highWatermarkSeq: number;
  backfillState: string | null;
  backfillCursorMessageId: string | null;
}

/** An event as it is stored. */
export interface SessionEventLogRow {
  id: number;
  sessionId: string;
  eventStreamId: string;
  runtimeId: string;
  eventId: string;
  sourceEventId: string;
  seq: number;
  seqIds: number[];
  turnId: string | null;
  payload: Buffer;
  occurredAt: string;
  ackedAt: Date | null;
  pullOnly: boolean;
  createdAt: Date;
}

type StoredRow = Omit<SessionEventLogRow, 'seqIds' | 'ackedAt' | 'pullOnly' | 'createdAt'> & {
  seqIds: string;
  ackedAt: number | null;
  pullOnly: number;
  createdAt: number;
};

const streamColumns = `session_id AS sessionId, runtime_id AS runtimeId, event_stream_id AS eventStreamId,
  high_watermark_seq AS highWatermarkSeq, backfill_state AS backfillState,
  backfill_cursor_message_id AS backfillCursorMessageId`;

const eventColumns = `id, session_id AS sessionId, event_stream_id AS eventStreamId, runtime_id AS runtimeId,
  event_id AS eventId, source_event_id AS sourceEventId, seq, seq_ids AS seqIds, turn_id AS turnId, payload,
  occurred_at AS occurredAt, acked_at AS ackedAt, pull_only AS pullOnly, created_at AS createdAt`;

const seqIdsSchema = z.array(z.int());

function toLogRow(row: StoredRow): SessionEventLogRow {
  return {
    ...row,
    // An unreadable list counts as that of a single event.
    seqIds: seqIdsSchema.safeParse(parseJson(row.seqIds)).data ?? [row.seq],
    ackedAt: row.ackedAt === null ? null : new Date(row.ackedAt * 1000),
    pullOnly: row.pullOnly === 1,
    createdAt: new Date(row.createdAt * 1000),
  };
}

/** Prepares a query for stored events. */
export function selectEvents(
  condition: string,
): (parameters: Record<string, string | number>) => SessionEventLogRow[] {
  return (parameters) =>
    prepared<StoredRow>(`SELECT ${eventColumns} FROM session_events WHERE ${condition}`)
      .all(parameters)
      .map(toLogRow);
}

/** Reads the log of a session, whichever computer it belongs to. */
export function selectStream(sessionId: string): SessionEventStream | undefined {
  return prepared<SessionEventStream>(
    `SELECT ${streamColumns} FROM session_event_streams WHERE session_id = $sessionId`,
  ).get({ sessionId });
}

/** Returns the logs that this computer keeps for the sessions. */
export function getSessionEventStreams(
  runtimeId: string,
  sessionIds: readonly string[],
): Map<string, SessionEventStream> {
  if (sessionIds.length === 0) return new Map();
  assertChatIdentitiesAccess(sessionIds);
  const streams = prepared<SessionEventStream>(
    `SELECT ${streamColumns} FROM session_event_streams
     WHERE runtime_id = $runtimeId AND session_id IN (SELECT value FROM json_each($sessionIds))`,
  ).all({ runtimeId, sessionIds: JSON.stringify(sessionIds) });
  return new Map(streams.map((stream) => [stream.sessionId, stream]));
}

export function getSessionEventStream(
  runtimeId: string,
  sessionId: string,
): SessionEventStream | undefined {
  assertChatIdentityAccess(sessionId);
  const stream = selectStream(sessionId);
  return stream?.runtimeId === runtimeId ? stream : undefined;
}

export interface BackfillProgress {
  /** "partial" while the earlier messages are being added. */
  backfillState: string | null;
  /** The message at which to continue. */
  backfillCursorMessageId: string | null;
}

/** Records how far the earlier messages were added to a log. Does nothing once the log has been replaced. */
export function setBackfillProgress(
  { sessionId, eventStreamId }: Pick<SessionEventStream, 'sessionId' | 'eventStreamId'>,
  { backfillState, backfillCursorMessageId }: BackfillProgress,
): void {
  identityTransaction(() => {
    assertChatIdentityAccess(sessionId);
    prepared(
      `UPDATE session_event_streams
       SET backfill_state = $backfillState, backfill_cursor_message_id = $backfillCursorMessageId
       WHERE session_id = $sessionId AND event_stream_id = $eventStreamId`,
    ).run({ sessionId, eventStreamId, backfillState, backfillCursorMessageId });
  });
}

export type StreamRotation =
  | { status: 'stream_not_found' }
  | { status: 'rotated'; eventStreamId: string; previousEventStreamId: string };

/** Replaces the log of a session by an empty one, and deletes its events. Readers then start again. */
export function rotateEventStream(
  sessionId: string,
  reason: string,
  runtimeId?: string,
): StreamRotation {
  const rotation = overwriting(() =>
    identityTransaction((): StreamRotation => {
      assertChatIdentityAccess(sessionId);
      const stream = selectStream(sessionId);
      if (!stream) return { status: 'stream_not_found' };
      const eventStreamId = `gen-${randomUUID()}`;
      prepared(
        `UPDATE session_event_streams
         SET event_stream_id = $eventStreamId, runtime_id = $runtimeId, high_watermark_seq = 0,
           backfill_state = NULL, backfill_cursor_message_id = NULL,
           last_rotation_reason = $reason, rotated_at = unixepoch()
         WHERE session_id = $sessionId`,
      ).run({ sessionId, eventStreamId, reason, runtimeId: runtimeId ?? stream.runtimeId });
      for (const table of ['session_events', 'session_text_segments']) {
        prepared(`DELETE FROM ${table} WHERE session_id = $sessionId`).run({ sessionId });
      }
      return { status: 'rotated', eventStreamId, previousEventStreamId: stream.eventStreamId };
    }),
  );
  if (rotation.status === 'rotated') {
    const change = captureDesktopUnreadChange(sessionId, 'stream');
    // The caller may be inside a transaction of its own.
    setImmediate(() => notifyDesktopUnreadChanged(change));
  }
  return rotation;
}

interface SeqRange {
  sessionId: string;
  eventStreamId: string;
  afterSeq: number;
  throughSeq: number;
  limit: number;
}

const selectRange = selectEvents(
  `session_id = $sessionId AND event_stream_id = $eventStreamId AND seq > $afterSeq AND seq <= $throughSeq
   ORDER BY seq LIMIT $limit`,
);

/** Returns the events after `afterSeq` up to `throughSeq`, in order. */
export function listSessionEventsBySeqRange(range: SeqRange): SessionEventLogRow[] {
  assertChatIdentityAccess(range.sessionId);
  const { sessionId, eventStreamId, afterSeq, throughSeq, limit } = range;
  return selectRange({ sessionId, eventStreamId, afterSeq, throughSeq, limit });
}

const responseSchema = z.object({
  jsonrpc: z.literal('2.0'),
  method: z.undefined().optional(),
  error: z.looseObject({}).optional(),
  result: z.object({ stopReason: z.string().optional() }).nullish(),
});

/** Returns whether the message answers a prompt, which ends its turn. */
export function isPromptResponse(message: unknown): boolean {
  const response = responseSchema.safeParse(message).data;
  return response?.error !== undefined || response?.result?.stopReason !== undefined;
}

/** Records that the gateway has taken the events. Returns how many of them are in a current log of this computer. */
export function acknowledgeSessionEvents(
  runtimeId: string,
  acks: readonly SessionEventAck[],
): number {
  if (acks.length === 0) return 0;
  return identityTransaction(() => {
    // A task may have been deleted since its event was sent.
    for (const sessionId of new Set(acks.map((ack) => ack.sessionId))) {
      assertChatIdentityAccess(sessionId);
    }
    const now = Math.floor(Date.now() / 1000);
    const acknowledge = prepared(
      `UPDATE session_events SET acked_at = coalesce(acked_at, $now)
       WHERE session_id = $sessionId AND event_stream_id = $eventStreamId AND seq = $seq AND event_id = $eventId
         AND EXISTS (SELECT 1 FROM session_event_streams AS stream
           WHERE stream.session_id = $sessionId AND stream.event_stream_id = $eventStreamId
             AND stream.runtime_id = $runtimeId)`,
    );
    let count = 0;
    for (const { sessionId, eventStreamId, seq, eventId } of acks) {
      count += acknowledge.run({ sessionId, eventStreamId, seq, eventId, runtimeId, now }).changes;
    }
    return count;
  });
}

/** Returns the logs to which an older version may have added earlier messages incompletely, the longest first. */
export function listLegacyBackfillRepairCandidates(): Pick<
  SessionEventStream,
  'sessionId' | 'eventStreamId' | 'highWatermarkSeq'
>[] {
  return prepared<SessionEventStream>(
    `SELECT session_id AS sessionId, event_stream_id AS eventStreamId, high_watermark_seq AS highWatermarkSeq
     FROM session_event_streams AS stream JOIN chats ON chats.id = stream.session_id
     WHERE backfill_cursor_message_id IS NULL AND backfill_state IS NOT 'partial'
       AND chats.identity_key = coalesce($identityKey, chats.identity_key)
     ORDER BY high_watermark_seq DESC`,
  ).all({ identityKey: getChatIdentityScope()?.identityKey ?? null });
}

/** Returns whether the log holds a notice of the given kind. */
export function hasLegacyBackfillSignalFrame(
  sessionId: string,
  eventStreamId: string,
  signal: string,
): boolean {
  assertChatIdentityAccess(sessionId);
  const frame = prepared(
    // Searching the text first saves parsing most events.
    `SELECT 1 FROM session_events
     WHERE session_id = $sessionId AND event_stream_id = $eventStreamId
       AND instr(CAST(payload AS TEXT), $signal) > 0
       AND CAST(payload AS TEXT) ->> '$.params.update._meta.dovri.signal' = $signal
     LIMIT 1`,
  ).get({ sessionId, eventStreamId, signal });
  return frame !== undefined;
}
