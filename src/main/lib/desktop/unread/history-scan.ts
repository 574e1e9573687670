import * as z from 'zod';

const historyScanSchema = z.object({
  eventStreamId: z.string(),
  /** The sequence number of the last event that was scanned. */
  cursor: z.number().int().min(0),
  /** The first event since the cut-off time. */
  firstNewSeq: z.number().int().min(0).nullable(),
  /** True if one of the new events was more than a pull. */
  hasNewNonPull: z.boolean(),
});
export type HistoryScanState = z.infer<typeof historyScanSchema>;

export interface SessionEventStream {
  eventStreamId: string;
  highWatermarkSeq: number;
}

interface SessionEvent {
  seq: number;
  /** An ISO 8601 time. */
  occurredAt: string;
  pullOnly: boolean;
}

interface Deps {
  readState: (chatId: string) => unknown;
  writeState: (chatId: string, state: HistoryScanState) => void;
  /** Returns the events after `cursor` in order, at most `limit`. */
  readEvents: (chatId: string, cursor: number, limit: number) => readonly SessionEvent[];
  /** Events before this time count as read. */
  cutOffTime: () => number;
}

const pageSize = 500;

/** Continues the search for new events in a task's session, and returns what is known now. */
export function scanSessionHistory(
  chatId: string,
  { eventStreamId, highWatermarkSeq }: SessionEventStream,
  { readState, writeState, readEvents, cutOffTime }: Deps,
): HistoryScanState {
  const stored = historyScanSchema.safeParse(readState(chatId)).data;
  const canContinue = stored?.eventStreamId === eventStreamId && stored.cursor <= highWatermarkSeq;
  const state: HistoryScanState = canContinue
    ? { ...stored }
    : { eventStreamId, cursor: 0, firstNewSeq: null, hasNewNonPull: false };
  const since = cutOffTime();
  while (state.cursor < highWatermarkSeq) {
    const events = readEvents(chatId, state.cursor, pageSize);
    for (const { seq, occurredAt, pullOnly } of events) {
      state.cursor = seq;
      if (!(Date.parse(occurredAt) >= since)) continue;
      state.firstNewSeq = Math.min(state.firstNewSeq ?? seq, seq);
      state.hasNewNonPull ||= !pullOnly;
    }
    if (events.length < pageSize) break;
  }
  if (!canContinue || state.cursor !== stored.cursor) writeState(chatId, state);
  return state;
}
