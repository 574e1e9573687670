import { randomUUID } from 'node:crypto';
import { and, asc, count, desc, eq, lt, max, notInArray, or, sql } from 'drizzle-orm';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { type AppDatabase, getDatabase, writeTransaction } from '#main/lib/data/db/database.ts';
import { agentTrajectoryLog } from './schema.ts';

export interface TrajectoryFact {
  eventType: string;
  /** Identifies the event within its conversation. A fact is stored only once. */
  sourceEventId: string;
  payload: Buffer;
  occurredAt: Date;
}

interface TurnKey {
  subChatId: string;
  turnId: string;
}

export type AppendResult =
  | { status: 'empty' }
  | { status: 'appended'; seqs: number[]; skippedSourceEventIds: string[] };

const ofTurn = ({ subChatId, turnId }: TurnKey) =>
  and(eq(agentTrajectoryLog.subChatId, subChatId), eq(agentTrajectoryLog.turnId, turnId));

/** Adds the facts to their turn, in order. Facts that the conversation has already are left out. */
export function appendTrajectoryFacts(
  { facts, ...turn }: TurnKey & { facts: readonly TrajectoryFact[] },
  database: AppDatabase = getDatabase(),
): AppendResult {
  if (facts.length === 0) return { status: 'empty' };
  return writeTransaction(() => {
    const { seq } = agentTrajectoryLog;
    const last = database
      .select({ seq: max(seq) })
      .from(agentTrajectoryLog)
      .where(ofTurn(turn))
      .get();
    let next = (last?.seq ?? 0) + 1;
    const seqs: number[] = [];
    const skippedSourceEventIds: string[] = [];
    for (const fact of facts) {
      const { changes } = database
        .insert(agentTrajectoryLog)
        .values({ id: randomUUID(), ...turn, ...fact, seq: next })
        .onConflictDoNothing({
          target: [agentTrajectoryLog.subChatId, agentTrajectoryLog.sourceEventId],
        })
        .run();
      if (changes === 0) skippedSourceEventIds.push(fact.sourceEventId);
      else seqs.push(next++);
    }
    return { status: 'appended', seqs, skippedSourceEventIds };
  }, database);
}

export function listTrajectoryFacts(turn: TurnKey): (TrajectoryFact & { seq: number })[] {
  const { seq, eventType, sourceEventId, payload, occurredAt } = agentTrajectoryLog;
  return getDatabase()
    .select({ seq, eventType, sourceEventId, payload, occurredAt })
    .from(agentTrajectoryLog)
    .where(ofTurn(turn))
    .orderBy(asc(seq))
    .all();
}

/** Returns the conversation's latest turns, the oldest of them first. */
export function listRecentTrajectoryTurns(subChatId: string, limit: number): string[] {
  const { turnId, occurredAt } = agentTrajectoryLog;
  const turns = getDatabase()
    .select({ turnId })
    .from(agentTrajectoryLog)
    .where(eq(agentTrajectoryLog.subChatId, subChatId))
    .groupBy(turnId)
    .orderBy(desc(max(occurredAt)))
    .limit(limit)
    .all();
  return turns.map((turn) => turn.turnId).toReversed();
}

/** Removes the facts of earlier releases, which nothing can read any more. Returns their number. */
export function purgeLegacyTrajectoryFacts(prefix: Buffer): number {
  const { payload } = agentTrajectoryLog;
  return getDatabase()
    .delete(agentTrajectoryLog)
    .where(sql`substr(${payload}, 1, ${prefix.length}) <> ${prefix}`)
    .run().changes;
}

/** Removes the facts from before the time, and those of deleted conversations. Returns their number. */
export function pruneTrajectoryByAge(before: Date): number {
  const database = getDatabase();
  const existing = database.select({ id: subChats.id }).from(subChats);
  return database
    .delete(agentTrajectoryLog)
    .where(
      or(
        lt(agentTrajectoryLog.occurredAt, before),
        notInArray(agentTrajectoryLog.subChatId, existing),
      ),
    )
    .run().changes;
}

/** Removes the oldest facts until the others fit the limits. Returns the number of removed ones. */
export function pruneTrajectoryToBudget(budget: { maxBytes: number; maxRecords: number }): number {
  const database = getDatabase();
  const { id, seq, occurredAt, payload } = agentTrajectoryLog;
  const bytes = sql<number>`coalesce(sum(length(${payload})), 0)`;
  const total = database.select({ records: count(), bytes }).from(agentTrajectoryLog).get()!;
  if (total.records <= budget.maxRecords && total.bytes <= budget.maxBytes) return 0;
  const newestFirst = sql`order by ${occurredAt} desc, ${seq} desc, ${id} rows unbounded preceding`;
  return database
    .delete(agentTrajectoryLog)
    .where(
      sql`${id} in (select id from (
        select ${id} as id, count(*) over (${newestFirst}) as records,
          sum(length(${payload})) over (${newestFirst}) as bytes
        from ${agentTrajectoryLog}
      ) where records > ${budget.maxRecords} or bytes > ${budget.maxBytes})`,
    )
    .run().changes;
}
