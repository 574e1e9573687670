import { and, desc, eq, isNotNull } from 'drizzle-orm';
import * as z from 'zod';
import { defineSubChatField } from '#main/lib/data/chats/core/define-chat-field.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  assertChatIdentityAccess,
  chatIdentityCondition,
  identityTransaction,
} from '#main/lib/data/ownership.ts';
import { sessionEventStreams } from '../session-sdk/schema.ts';

const interruptionSchema = z.object({
  runtimeId: z.string(),
  /** The log that was current when the turn was interrupted. */
  eventStreamId: z.string(),
  /** The number of that log's last event. */
  highWatermarkSeq: z.int().positive(),
});
/** Says where the log of a task stood when the application ended in the middle of a turn. */
export type RestartInterruption = z.infer<typeof interruptionSchema>;

const restartInterruptions = defineSubChatField({
  name: 'restartInterruptions',
  schema: z.array(interruptionSchema),
  sync: false,
});

const requestIdSchema = z.union([z.string(), z.number()]);
const openEntryFields = {
  runtimeId: z.string(),
  namespace: z.string(),
  sessionId: z.string(),
  subChatId: z.string(),
  /** The turn's id in the log. */
  outboundTurnId: z.string(),
  /** Milliseconds since the epoch. */
  openedAt: z.number(),
};
const openEntrySchema = z.discriminatedUnion('type', [
  z.object({
    ...openEntryFields,
    type: z.literal('turn'),
    turnId: z.string(),
    promptRequestId: requestIdSchema.optional(),
  }),
  z.object({
    ...openEntryFields,
    type: z.literal('interaction'),
    requestId: z.string(),
    kind: z.enum(['perm', 'ask', 'budget']),
  }),
]);
/** A turn or a question that the log of a task has begun and not yet ended. */
export type OpenOutboundEntry = z.infer<typeof openEntrySchema>;

const openOutboundEntries = defineSubChatField({
  name: 'openOutboundEntries',
  schema: z.array(z.unknown()).transform((entries) => entries.filter(isValidEntry)),
  sync: false,
});

export function isValidEntry(value: unknown): value is OpenOutboundEntry {
  return openEntrySchema.safeParse(value).success;
}

interface StartupInterruption {
  subChatId: string;
  snapshot: RestartInterruption;
  /** The number of the log's last event by now. */
  highWatermarkSeq: number;
  /** Whether the conversation is working again. */
  hasCurrentExecution: boolean;
}

type Stream = typeof sessionEventStreams.$inferSelect;

/**
 * Notes where the log of the task stands, for a turn that the last end of the application has cut off. Call it in the
 * transaction that marks the turn as interrupted.
 */
export function noteInterruptedTurn({
  chatId,
  subChatId,
}: {
  chatId: string;
  subChatId: string;
}): void {
  const stream = readStream(chatId);
  const ext = readExt(subChatId);
  if (!ext || (!stream && !restartInterruptions.read(ext))) return;
  const { interruptions } = merge(restartInterruptions.read(ext), stream);
  writeInterruptions(subChatId, interruptions);
}

/** Notes the same for turns that run while the connection to other devices ends. Returns how many were new. */
export function recordRestartInterruptions(
  entries: readonly { runtimeId: string; sessionId: string; subChatId: string }[],
): number {
  if (entries.length === 0) return 0;
  return identityTransaction(() => {
    let count = 0;
    for (const { runtimeId, sessionId, subChatId } of entries) {
      assertChatIdentityAccess(sessionId);
      const stream = readStream(sessionId);
      const ext = readExt(subChatId);
      if (!ext || stream?.runtimeId !== runtimeId || stream.highWatermarkSeq === 0) continue;
      const { interruptions, isNew } = merge(restartInterruptions.read(ext), stream);
      if (!isNew) continue;
      writeInterruptions(subChatId, interruptions);
      count += 1;
    }
    return count;
  });
}

/** Returns the interruption of the task that its current log does not tell yet. */
export function readStartupInterruption(
  runtimeId: string,
  sessionId: string,
): StartupInterruption | undefined {
  assertChatIdentityAccess(sessionId);
  const stream = readStream(sessionId);
  if (stream?.runtimeId !== runtimeId) return undefined;
  const conversations = getDatabase()
    .select({ id: subChats.id, streamId: subChats.streamId, ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.chatId, sessionId))
    .orderBy(desc(subChats.updatedAt), desc(subChats.id))
    .all();
  for (const conversation of conversations) {
    const snapshot = restartInterruptions
      .read(conversation)
      ?.find((interruption) => belongsTo(interruption, stream));
    if (!snapshot) continue;
    const { highWatermarkSeq } = stream;
    const hasCurrentExecution = conversation.streamId !== null;
    return { subChatId: conversation.id, snapshot, highWatermarkSeq, hasCurrentExecution };
  }
  return undefined;
}

/** Forgets an interruption that the log has told. */
export function retireStartupInterruption({
  subChatId,
  snapshot,
}: Pick<StartupInterruption, 'subChatId' | 'snapshot'>): void {
  identityTransaction(() => {
    const known = restartInterruptions.read(readExt(subChatId)) ?? [];
    const others = known.filter(
      (other) =>
        !belongsTo(other, snapshot) || other.highWatermarkSeq !== snapshot.highWatermarkSeq,
    );
    if (others.length < known.length) writeInterruptions(subChatId, others);
  });
}

export function readOpenEntries(subChatId: string): OpenOutboundEntry[] {
  return openOutboundEntries.read(readExt(subChatId)) ?? [];
}

export function changeOpenEntries(
  subChatId: string,
  change: (entries: OpenOutboundEntry[]) => OpenOutboundEntry[],
): void {
  identityTransaction(() => {
    const next = change(readOpenEntries(subChatId));
    openOutboundEntries.write(subChatId, next.length > 0 ? next : undefined);
  });
}

/** Returns the identity's conversations whose log has begun something that it has not ended. */
export function listOpenConversations(): { sessionId: string; subChatId: string }[] {
  return getDatabase()
    .select({ sessionId: subChats.chatId, subChatId: subChats.id })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(chatIdentityCondition(), isNotNull(openOutboundEntries.sql())))
    .all();
}

/** Drops the interruptions of earlier logs, and adds one for the current log unless it has no events. */
function merge(
  known: readonly RestartInterruption[] = [],
  stream: Stream | undefined,
): { interruptions: RestartInterruption[]; isNew: boolean } {
  const kept = stream ? known.filter((interruption) => belongsTo(interruption, stream)) : [];
  const isNew =
    stream !== undefined &&
    stream.highWatermarkSeq > 0 &&
    !kept.some(({ highWatermarkSeq }) => highWatermarkSeq === stream.highWatermarkSeq);
  if (!isNew) return { interruptions: kept, isNew };
  const { runtimeId, eventStreamId, highWatermarkSeq } = stream;
  return { interruptions: [...kept, { runtimeId, eventStreamId, highWatermarkSeq }], isNew };
}

function belongsTo(
  interruption: RestartInterruption,
  stream: Pick<Stream, 'runtimeId' | 'eventStreamId'>,
): boolean {
  return (
    interruption.runtimeId === stream.runtimeId &&
    interruption.eventStreamId === stream.eventStreamId
  );
}

function writeInterruptions(subChatId: string, interruptions: RestartInterruption[]): void {
  restartInterruptions.write(subChatId, interruptions.length > 0 ? interruptions : undefined);
}

function readStream(sessionId: string): Stream | undefined {
  const isOfSession = eq(sessionEventStreams.sessionId, sessionId);
  return getDatabase().select().from(sessionEventStreams).where(isOfSession).get();
}

function readExt(subChatId: string): { ext: string | null } | undefined {
  return getDatabase()
    .select({ ext: subChats.ext })
    .from(subChats)
    .where(eq(subChats.id, subChatId))
    .get();
}
