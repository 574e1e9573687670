import { and, asc, eq, inArray, or } from 'drizzle-orm';
import * as z from 'zod';
import { followUpModeSchema, type QueuePauseReason } from '#shared/chat-session/turn-queue.ts';
import { isRecord } from '#shared/json.ts';
import {
  defineSubChatField,
  type FieldValues,
  SubChatFields,
  updateSubChatFields,
} from '../chats/core/define-chat-field.ts';
import { subChats } from '../chats/schema.ts';
import { getDatabase } from '../db/database.ts';
import { agentTurnInputs } from './schema.ts';
import { type TurnInputRow, VISIBLE_QUEUE_STATES } from './turn-input.ts';

interface QueuePause {
  reason: QueuePauseReason;
  pausedAt: string;
  /** The input that failed to start. */
  blockedMessageId?: string;
  /** Set when the user resumes. The pause ends once this input has started. */
  resumingMessageId?: string;
}

const queueFields = {
  turnInputQueueVersion: defineSubChatField({
    name: 'turnInputQueueVersion',
    schema: z.number(),
    sync: true,
  }),
  steerPresentationVersion: defineSubChatField({
    name: 'steerPresentationVersion',
    schema: z.number(),
    sync: true,
  }),
  followUpMode: defineSubChatField({
    name: 'followUpMode',
    schema: followUpModeSchema,
    sync: true,
  }),
  // Unchecked, because inputs that a pause holds would never start if it could not be read.
  queuePause: defineSubChatField({
    name: 'queuePause',
    schema: z.custom<QueuePause>(isRecord),
    sync: true,
  }),
};

type QueueRecord = FieldValues<typeof queueFields>;

export function readQueueRecord(subChatId: string): QueueRecord {
  return new SubChatFields(readExtText(subChatId)).getAll(queueFields);
}

/** Updates the record without raising the queue version. Use it only for changes that pages do not show. */
export function updateQueueRecord(subChatId: string, change: (record: QueueRecord) => void): void {
  updateSubChatFields(subChatId, (fields) => {
    const record = fields.getAll(queueFields);
    change(record);
    fields.setAll(queueFields, record);
  });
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

/** Returns the conversation's queued inputs in order. */
export function listVisibleInputs(subChatId: string): TurnInputRow[] {
  return getDatabase()
    .select()
    .from(agentTurnInputs)
    .where(visible(subChatId))
    .orderBy(asc(agentTurnInputs.position), asc(agentTurnInputs.createdAt))
    .all();
}

/**
 * Holds the currently queued inputs until the user resumes. Only the user of the window can do that, so those of
 * schedules and channels are held only if that user has stopped them too.
 */
export function pauseQueue(
  subChatId: string,
  pause: Pick<QueuePause, 'reason' | 'blockedMessageId'>,
  holdsAll = false,
): void {
  const { blockedMessageId = '' } = pause;
  const held = or(eq(agentTurnInputs.source, 'desktop'), eq(agentTurnInputs.id, blockedMessageId));
  getDatabase()
    .update(agentTurnInputs)
    .set({ blockedByPause: true })
    .where(and(visible(subChatId), holdsAll ? undefined : held))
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

/** Ends the pause when it no longer holds any input. */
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
