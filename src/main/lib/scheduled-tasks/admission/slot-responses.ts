import { isRecord } from '#shared/json.ts';
import { SLOT_STATUSES } from '#shared/scheduled-tasks/slot-protocol.ts';

export interface AdmissionTimestamp {
  raw: string;
  floorMs: number;
  /** One more than `floorMs` if the timestamp has a fraction of a millisecond. */
  ceilMs: number;
}

export type SlotOccurrence = { occurrenceId: string; clockOffsetMs: number } & (
  | { status: 'queued'; nextPollAtMs: number }
  | { status: 'granted'; executeAt: AdmissionTimestamp; expiresAt: AdmissionTimestamp }
  | { status: 'expired'; executeAt: AdmissionTimestamp | null }
);

const timestampPattern =
  /^(\d{4}-\d\d-\d\d)T((?:[01]\d|2[0-3]):[0-5]\d:[0-5]\d)(?:\.(\d+))?(Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)$/i;
const timestampFields = ['server_time', 'next_poll_at', 'execute_at', 'expires_at'] as const;

/** Parses a full ISO timestamp with a zone. Unlike `Date.parse`, it refuses dates such as 30 February. */
export function parseAdmissionTimestamp(text: unknown): AdmissionTimestamp | null {
  const match = typeof text === 'string' ? timestampPattern.exec(text) : null;
  if (!match) return null;
  const [raw, date = '', time, fraction = '', zone = ''] = match;
  if (!new Date(`${date}T00:00:00Z`).toJSON()?.startsWith(date)) return null;
  const milliseconds = fraction.slice(0, 3).padEnd(3, '0');
  const floorMs = Date.parse(`${date}T${time}.${milliseconds}${zone.toUpperCase()}`);
  return { raw, floorMs, ceilMs: floorMs + Number(/[1-9]/.test(fraction.slice(3))) };
}

/** Returns undefined if the body lacks anything that its status requires. */
export function parseSlotOccurrence(
  body: unknown,
  sentAt: number,
  receivedAt: number,
): SlotOccurrence | undefined {
  const data = dataOf(body);
  const occurrenceId = readOccurrenceId(data);
  const [serverTime, nextPollAt, executeAt = null, expiresAt] = timestampFields.map((field) =>
    parseAdmissionTimestamp(data[field]),
  );
  if (!occurrenceId || !serverTime) return undefined;
  // The server is assumed to have read its clock halfway through the round trip.
  const midpoint = sentAt + Math.max(0, receivedAt - sentAt) / 2;
  const common = { occurrenceId, clockOffsetMs: Math.round(serverTime.floorMs - midpoint) };
  const { status } = data;
  if (status === 'queued' && nextPollAt)
    return { ...common, status, nextPollAtMs: nextPollAt.ceilMs };
  if (status === 'granted' && executeAt && expiresAt) {
    return { ...common, status, executeAt, expiresAt };
  }
  return status === 'expired' ? { ...common, status, executeAt } : undefined;
}

export function readAdmissionErrorPayload(body: unknown) {
  const { code, error_code, request_id } = isRecord(body) ? body : ({} as Record<string, unknown>);
  return {
    errorCode: code === 'poll_too_early' ? 'poll_too_early' : asText(error_code),
    requestId: asText(request_id),
    nextPollAtMs: parseAdmissionTimestamp(dataOf(body).next_poll_at)?.ceilMs,
  };
}

/** Returns the fields of a response that are safe to log: only values of a known form. */
export function readResponseLogFields(
  body: unknown,
  headers: Pick<Headers, 'get'>,
  clientRequestId: string,
  sentAt: number,
  receivedAt: number,
): Record<string, unknown> {
  const data = dataOf(body);
  const { errorCode, requestId = headers.get('X-Request-Id') } = readAdmissionErrorPayload(body);
  const occurrence = parseSlotOccurrence(body, sentAt, receivedAt);
  return {
    occurrenceId: readOccurrenceId(data),
    serverRequestId: requestId && requestId !== clientRequestId ? requestId : undefined,
    status: SLOT_STATUSES.find((status) => status === data.status),
    ...Object.fromEntries(
      timestampFields.map((field) => [field, parseAdmissionTimestamp(data[field])?.raw]),
    ),
    clockOffsetMs: occurrence?.status === 'queued' ? undefined : occurrence?.clockOffsetMs,
    errorCode,
  };
}

function dataOf(body: unknown): Record<string, unknown> {
  return isRecord(body) && isRecord(body.data) ? body.data : {};
}

/** The id becomes part of a request path, so it may hold no separators. */
function readOccurrenceId({ occurrence_id: id }: Record<string, unknown>): string | undefined {
  return typeof id === 'string' && /^[\w-]{1,128}$/.test(id) ? id : undefined;
}

function asText(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}
