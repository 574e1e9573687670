import * as z from 'zod';

const sequence = z.number().int().min(0);

const turnSchema = z.object({ turn_id: z.string(), terminal_seq: sequence, read: z.boolean() });
export type UnreadTurn = z.infer<typeof turnSchema>;

/** What the user has read on this computer. */
export const localReadSchema = z.object({
  eventStreamId: z.string(),
  taskReadThrough: sequence,
  historyReadThrough: sequence,
  turns: z.array(turnSchema),
});
export type LocalRead = z.infer<typeof localReadSchema>;

/** The finished turns of a task. Everything up to `taskReadThrough` has been read. */
export const unreadProjectionSchema = localReadSchema.extend({
  /** The number of the last finished turn's event. */
  terminalSeq: sequence,
  revision: sequence,
});
export type UnreadProjection = z.infer<typeof unreadProjectionSchema>;

/** Maps the id of an assistant message to its turn. */
export const turnAliasesSchema = z.record(z.string(), z.string());
export type TurnAliases = z.infer<typeof turnAliasesSchema>;

/** The task list and the history are read separately. */
export type UnreadView = 'task' | 'history';

export interface UnreadState {
  eventStreamId: string;
  terminalSeq: number;
  isUnread: boolean;
  unreadTurns: UnreadTurn[];
}

/** The turns that a task's documents hold at most; the oldest go first. */
const maxTurns = 200;

/** Adds a finished turn. A turn that is known already only moves to the end. */
export function addFinishedTurn(projection: UnreadProjection, turnId: string): UnreadProjection {
  const terminalSeq = projection.terminalSeq + 1;
  const others = projection.turns.filter((turn) => turn.turn_id !== turnId);
  return {
    ...projection,
    terminalSeq,
    turns: [...others, { turn_id: turnId, terminal_seq: terminalSeq, read: false }].slice(
      -maxTurns,
    ),
    revision: projection.revision + 1,
  };
}

/** Takes in what was read on this computer. Returns the same object if nothing changes. */
export function mergeLocalRead(projection: UnreadProjection, local?: LocalRead): UnreadProjection {
  if (local?.eventStreamId !== projection.eventStreamId) return projection;
  const readTurns = new Map(
    local.turns.flatMap((turn) => (turn.read ? [[turn.turn_id, turn.terminal_seq]] : [])),
  );
  let hasChanged = false;
  const turns = projection.turns.map((turn) => {
    if (turn.read || readTurns.get(turn.turn_id) !== turn.terminal_seq) return turn;
    hasChanged = true;
    return { ...turn, read: true };
  });
  const taskReadThrough = Math.max(projection.taskReadThrough, local.taskReadThrough);
  const historyReadThrough = Math.max(projection.historyReadThrough, local.historyReadThrough);
  hasChanged ||=
    taskReadThrough > projection.taskReadThrough ||
    historyReadThrough > projection.historyReadThrough;
  if (!hasChanged) return projection;
  const revision = projection.revision + 1;
  return { ...projection, turns, taskReadThrough, historyReadThrough, revision };
}

export function readUnreadState(projection: UnreadProjection, view: UnreadView): UnreadState {
  const { eventStreamId, terminalSeq, taskReadThrough, historyReadThrough } = projection;
  const readThrough = view === 'task' ? taskReadThrough : historyReadThrough;
  const unreadTurns = projection.turns.filter(
    (turn) => !turn.read && turn.terminal_seq > readThrough,
  );
  return { eventStreamId, terminalSeq, isUnread: unreadTurns.length > 0, unreadTurns };
}

/** Records the turns as read. Both marks advance once no turn before them is unread. */
export function addReadTurns(
  projection: UnreadProjection,
  local: LocalRead | undefined,
  turnIds: ReadonlySet<string>,
): LocalRead {
  const known = local?.eventStreamId === projection.eventStreamId ? local : undefined;
  const turns = projection.turns.filter(({ turn_id, read }) => read || turnIds.has(turn_id));
  const firstUnread = projection.turns.find(
    ({ turn_id, terminal_seq, read }) =>
      !read && !turnIds.has(turn_id) && terminal_seq > projection.taskReadThrough,
  );
  const readThrough = firstUnread ? firstUnread.terminal_seq - 1 : projection.terminalSeq;
  return {
    eventStreamId: projection.eventStreamId,
    taskReadThrough: Math.max(known?.taskReadThrough ?? 0, readThrough),
    historyReadThrough: Math.max(known?.historyReadThrough ?? 0, readThrough),
    turns: turns.map((turn) => ({ ...turn, read: true })),
  };
}
