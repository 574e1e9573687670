import { and, eq, isNotNull } from 'drizzle-orm';
import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { chatIdentityCondition } from '#main/lib/data/ownership.ts';
import { MessagePartProjectionAccumulator } from '#shared/messages/message-accumulator.ts';
import { readSessionRecord, updateSessionRecord } from '../executor/session-record.ts';

/** The conversations of the identity in which an answer is being written, or was when the application died. */
export function listStreamingSubChats(): string[] {
  return getDatabase()
    .select({ id: subChats.id })
    .from(subChats)
    .innerJoin(chats, eq(chats.id, subChats.chatId))
    .where(and(isNotNull(subChats.streamId), chatIdentityCondition()))
    .all()
    .map(({ id }) => id);
}

/**
 * Finishes the answer that was being written when the application died, and answers whether there was one.
 * Nothing may run there now.
 */
export function settleInterruptedTurn(subChatId: string): boolean {
  const { chatId, streamId } = readSessionRecord(subChatId);
  if (!streamId) return false;
  const message = getMessageById(subChatId, streamId);
  const { parts, metadata } = message ?? { parts: [], metadata: { status: 'streaming' } };
  // It may have died before the first words were stored. The question must not stand there as if nobody cared.
  if (metadata.status === 'streaming') {
    const accumulator = new MessagePartProjectionAccumulator({
      type: 'message-parts-snapshot',
      parts,
      currentTextAcc: '',
      messageMetadata: {},
    });
    accumulator.apply({ type: 'finish' });
    saveMessage({
      chatId,
      subChatId,
      message: {
        id: streamId,
        role: 'assistant',
        parts: accumulator.getPartsSnapshot(),
        metadata: { ...metadata, status: 'cancelled', taskStatus: 'interrupted' },
      },
    });
  }
  updateSessionRecord(subChatId, { streamId: null });
  updateChatTaskStatus(chatId, 'interrupted');
  return true;
}
