import * as z from 'zod';

/** The state that the sync service holds for a session. */
export const remoteUnreadStateSchema = z.object({
  event_stream_id: z.string(),
  last_event_seq: z.number().int().optional(),
  covered_seq: z.number().int().optional(),
  revision: z.number().int(),
});
export type RemoteUnreadState = z.infer<typeof remoteUnreadStateSchema>;

/** What this computer knows of a session's finished turns. */
export interface LocalUnreadEvidence {
  sessionId: string;
  eventStreamId: string;
  /** The number of the last finished turn's event, or 0. */
  terminalSeq: number;
  unreadTurns: readonly { turn_id: string }[];
  /** The turns of which nobody knows whether they were read. */
  unknownTurns?: readonly { turn_id: string }[];
}

export interface RemoteUnreadUpdate {
  session_id: string;
  event_stream_id: string;
  through_seq: number;
  /** The revision that the update is based on. */
  expected_revision: number;
  unread: boolean;
  unread_turns?: { turn_id: string }[];
}

export const remoteReadReceiptSchema = z.object({
  session_id: z.string(),
  state: remoteUnreadStateSchema.optional(),
  turns: z
    .array(
      z.object({ turn_id: z.string(), status: z.string(), read_version: z.unknown().optional() }),
    )
    .optional(),
});
export type RemoteReadReceipt = z.infer<typeof remoteReadReceiptSchema>;

const maxUnreadTurns = 64;

/** Returns whether the service knows that everything up to the last local turn has been read. */
export function coveredRead(local: LocalUnreadEvidence, remote: RemoteUnreadState): boolean {
  const isSameStream = remote.event_stream_id === local.eventStreamId;
  return isSameStream && (remote.covered_seq ?? 0) >= local.terminalSeq;
}

/** Returns what the service has to be told, or undefined if it knows at least as much. */
export function unreadCandidate(
  local: LocalUnreadEvidence,
  remote?: RemoteUnreadState,
): RemoteUnreadUpdate | undefined {
  const { sessionId, eventStreamId, terminalSeq, unreadTurns, unknownTurns = [] } = local;
  if (terminalSeq <= 0) return undefined;
  if (remote && (remote.event_stream_id !== eventStreamId || coveredRead(local, remote))) {
    return undefined;
  }
  const isUnread = unreadTurns.length > 0;
  if (!isUnread) {
    const knownSeq = Math.max(remote?.last_event_seq ?? 0, remote?.covered_seq ?? 0);
    if (unknownTurns.length > 0 || terminalSeq < knownSeq) return undefined;
  }
  return {
    session_id: sessionId,
    event_stream_id: eventStreamId,
    through_seq: terminalSeq,
    expected_revision: remote?.revision ?? 0,
    unread: isUnread,
    ...(isUnread && {
      unread_turns: unreadTurns.slice(0, maxUnreadTurns).map(({ turn_id }) => ({ turn_id })),
    }),
  };
}

/** Returns the turns that another device has read, according to the service. */
export function readTurnsFromReceipt(
  local: LocalUnreadEvidence,
  { session_id, state, turns = [] }: RemoteReadReceipt,
): string[] {
  if (session_id !== local.sessionId) return [];
  if (state && state.event_stream_id !== local.eventStreamId) return [];
  const unreadIds = local.unreadTurns.map(({ turn_id }) => turn_id);
  if (state && coveredRead(local, state)) {
    return [...unreadIds, ...(local.unknownTurns ?? []).map(({ turn_id }) => turn_id)];
  }
  const read = new Set(
    turns.flatMap(({ turn_id, status, read_version }) =>
      status === 'already_read' && Number.isInteger(read_version) ? [turn_id] : [],
    ),
  );
  return unreadIds.filter((id) => read.has(id));
}
