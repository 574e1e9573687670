import { and, asc, eq, inArray } from 'drizzle-orm';
import type { FollowUpMode, QueuePauseReason } from '#shared/chat-session/turn-queue.ts';
import { parseExt, updateSubChatExt } from '../chats/ext.ts';
import { subChats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { agentTurnInputs } from './schema.ts';
import { type TurnInputRow, VISIBLE_QUEUE_STATES } from './turn-input.ts';

interface QueuePause {
  reason: QueuePauseReason;
  pausedAt: string;
  /** The input that failed to start. */
  blockedMessageId?: string;
  /** The user wants to go on: the pause ends when this input has started. */
  resumingMessageId?: string;
}

/** What the sub-chat keeps about its queue, among the members of other areas. */
interface QueueRecord {
  turnInputQueueVersion?: number;
  steerPresentationVersion?: number;
  followUpMode?: FollowUpMode;
  queuePause?: QueuePause;
}

export function readQueueRecord(subChatId: string): QueueRecord {
  return parseExt(readExtText(subChatId));
}

/** For what no page sees; everything else also raises the version. */
export function updateQueueRecord(subChatId: string, change: (record: QueueRecord) => void): void {
  updateSubChatExt(subChatId, change);
}

export function bumpQueueVersion(
  subChatId: string,
  change: (record: QueueRecord) => void = () => {},
): void {
  updateQueueRecord(subChatId, (record) => {
    record.turnInputQueueVersion = (record.turnInputQueueVersion ?? 0) + 1;
    change(record);
  });
}

/** What waits in the conversation, in order. */
export function listVisibleInputs(subChatId: string): TurnInputRow[] {
  return getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(visible(subChatId))
    .orderBy(asc(agentTurnInputs.position), asc(agentTurnInputs.createdAt))
    .all();
}

/** Nothing that waits now starts before the user goes on. */
export function pauseQueue(
  subChatId: string,
  pause: Pick<QueuePause, 'reason' | 'blockedMessageId'>,
): void {
  getDatabase()
    .update(agentTurnInputs)
    .set({ blockedByPause: true })
    .where(visible(subChatId))
    .run();
  bumpQueueVersion(subChatId, (record) => {
    record.queuePause = { ...pause, pausedAt: new Date().toISOString() };
  });
}

export function endPause(subChatId: string): void {
  getDatabase()
    .update(agentTurnInputs)
    .set({ blockedByPause: false })
    .where(visible(subChatId))
    .run();
  updateQueueRecord(subChatId, (record) => delete record.queuePause);
}

/** A pause that holds nothing any more is over. */
export function clearPauseIfQueueEmpty(subChatId: string): void {
  if (!readQueueRecord(subChatId).queuePause) return;
  const held = getDatabase()
    .select({ id: agentTurnInputs.id })
    .from(agentTurnInputs)
    .where(and(visible(subChatId), eq(agentTurnInputs.blockedByPause, true)))
    .get();
  if (!held) updateQueueRecord(subChatId, (record) => delete record.queuePause);
}

function visible(subChatId: string) {
  return and(
    eq(agentTurnInputs.subChatId, subChatId),
    inArray(agentTurnInputs.state, [...VISIBLE_QUEUE_STATES]),
  );
}

function readExtText(subChatId: string): string | null | undefined {
  return getDatabase()
    .select({ ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get()?.ext;
}
