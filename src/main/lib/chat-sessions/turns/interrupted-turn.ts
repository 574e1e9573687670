import { and, eq, isNotNull } from 'drizzle-orm';
import { updateChatTaskStatus } from '#main/lib/data/chats/chat-records.ts';
import { chats, subChats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { saveMessage } from '#main/lib/data/messages/message-writes.ts';
import { chatIdentityCondition, identityTransaction } from '#main/lib/data/ownership.ts';
import { toInterruptedAnswer } from '#shared/messages/interrupted-answer.ts';
import { taskEventBus } from '../task-event-bus.ts';
import { hasPassedPromptChecks } from './prompt-approval.ts';
import { readSessionRecord, updateSessionRecord } from './session-record.ts';

/** Returns the identity's conversations whose answer is streaming, or was when the application crashed. */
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
 * Marks an answer that a crash cut off as interrupted, and returns true if there was one. Call it only while no
 * turn runs in the conversation.
 */
export function settleInterruptedTurn(subChatId: string): boolean {
  const { chatId, streamId } = readSessionRecord(subChatId);
  if (!streamId) return false;
  const message = getMessageById(subChatId, streamId);
  const answer = message ?? { parts: [], metadata: { status: 'streaming' } };
  // If the crash came before the answer was stored, an empty one is created so that the question shows its fate.
  if (answer.metadata.status === 'streaming') {
    const { parts, metadata } = toInterruptedAnswer(answer);
    saveMessage({
      chatId,
      subChatId,
      message: {
        id: streamId,
        role: 'assistant',
        parts,
        metadata: {
          ...metadata,
          ...(isQuestionUnsent(subChatId, message) && { inputSubmitted: false }),
        },
      },
    });
  }
  identityTransaction(() => {
    updateSessionRecord(subChatId, { streamId: null });
    updateChatTaskStatus(chatId, 'interrupted');
    taskEventBus.emit('task:interrupted', { chatId, subChatId });
  });
  return true;
}

/** Returns true if the crash came before the answer's question had passed the checks that precede its submission. */
function isQuestionUnsent(subChatId: string, answer: StoredMessage | undefined): boolean {
  const range = { subChatId, beforeSequence: answer?.sequence, limit: 1 };
  const [question] = readRecentMessages(range).messages;
  return question?.role === 'user' && !hasPassedPromptChecks(question.metadata);
}
