import { isRecord, parseJson } from '#shared/json.ts';
import type { SessionEventRecord } from './api.ts';
import { DesktopSessionSdkError } from './errors.ts';
import type { SessionEventLogRow } from './event-streams.ts';

type EventSource = Pick<
  SessionEventLogRow,
  | 'eventId'
  | 'seq'
  | 'seqIds'
  | 'payload'
  | 'sourceEventId'
  | 'eventStreamId'
  | 'turnId'
  | 'occurredAt'
  | 'pullOnly'
>;

/** Returns a stored event in the form that other devices read. Throws `DATA_LOSS` if it is unreadable. */
export function toEventRecord(event: EventSource): SessionEventRecord {
  const message = parseJson(event.payload.toString());
  if (!isRecord(message)) {
    const problem = message === undefined ? 'valid JSON' : 'a JSON object';
    throw new DesktopSessionSdkError(
      'DATA_LOSS',
      'EVENT_HISTORY_UNAVAILABLE',
      `stored session event payload is not ${problem}`,
      { eventId: event.eventId, seq: String(event.seq) },
    );
  }
  return {
    eventId: event.eventId,
    seqId: event.seq,
    seqIds: event.seqIds,
    raw: event.pullOnly ? markAsHistory(message) : message,
    meta: { sourceEventId: event.sourceEventId, eventStreamId: event.eventStreamId },
    type: 'acp_jsonrpc',
    ...(typeof message.method === 'string' && { method: message.method }),
    ...(event.turnId !== null && { turnId: event.turnId }),
    createdAt: event.occurredAt,
  };
}

function markAsHistory(message: Record<string, unknown>): Record<string, unknown> {
  const { method, params } = message;
  if (method !== 'session/update' || !isRecord(params)) return message;
  const meta = isRecord(params._meta) ? params._meta : {};
  const dovri = isRecord(meta.dovri) ? meta.dovri : {};
  const marked = { ...meta, dovri: { ...dovri, history_backfill: true } };
  return { ...message, params: { ...params, _meta: marked } };
}
