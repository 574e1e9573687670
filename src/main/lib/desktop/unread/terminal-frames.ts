import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const updateSchema = z.object({
  sessionUpdate: z.string().optional(),
  stopReason: z.string().nullish(),
});

/** A frame of the agent client protocol that a remote session has recorded. */
const frameSchema = z.object({
  method: z.string().optional(),
  params: z.object({ update: updateSchema.optional() }).nullish(),
  update: updateSchema.optional(),
  result: z.object({ stopReason: z.string().nullish() }).nullish(),
  error: z.unknown().optional(),
});

const errorUpdates = new Set(['error', 'voice_error']);
const maxSequence = 10 ** 14 - 1;
const maxTurnIdBytes = 256;

/** Returns whether the frame ends a turn. */
export function isRemoteUnreadTerminal(value: unknown): boolean {
  const frame = frameSchema.safeParse(value).data;
  if (!frame || frame.method === 'session/cancel') return false;
  const { sessionUpdate = '', stopReason } = frame.params?.update ?? frame.update ?? {};
  return (
    frame.method === 'session/error' ||
    errorUpdates.has(sessionUpdate) ||
    Boolean(frame.result?.stopReason) ||
    (frame.error !== undefined && frame.error !== null) ||
    (sessionUpdate === 'prompt_response' && Boolean(stopReason))
  );
}

export interface SessionEventRow {
  turnId: string;
  seq: number;
  /** The JSON list of the sequence numbers that the row covers. */
  seqIds: string;
  /** The recorded frame as UTF-8. */
  payload: Uint8Array;
}

/** Returns whether the row holds exactly one event, and that event ends a turn. */
export function isSingleTerminal({ turnId, seq, seqIds, payload }: SessionEventRow): boolean {
  const isTurnId =
    turnId !== '' &&
    !turnId.startsWith('event:') &&
    turnId.trim() === turnId &&
    Buffer.byteLength(turnId) <= maxTurnIdBytes;
  if (!isTurnId || !Number.isSafeInteger(seq) || seq < 1 || seq > maxSequence) return false;
  const sequences = parseJson(seqIds);
  if (!Array.isArray(sequences) || sequences.length !== 1 || sequences[0] !== seq) return false;
  return isRemoteUnreadTerminal(parseJson(Buffer.from(payload).toString('utf8')));
}
