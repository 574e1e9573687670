import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { ReplayTurnInput } from '#shared/chat-session/submit-message.ts';
import { CodedError } from '#shared/errors.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

/** Asks the last question of the conversation again. */
export function replayTurn(
  { chatId, subChatId, userMessageId, mode }: ReplayTurnInput,
  sessions: Pick<ChatSessionService, 'startInput' | 'runSubChatSerial'>,
): Promise<void> {
  return sessions.runSubChatSerial(subChatId, () => {
    const { messages } = listMessagesBySubChat({ subChatId });
    const question = messages.findLast(({ role }) => role === 'user');
    if (question?.id !== userMessageId) throw new CodedError('TURN_REPLAY_CONFLICT');
    // The list leaves out the content of very large messages.
    const parts = getMessageById(subChatId, userMessageId)?.parts as UserMessagePart[];
    const isStarted = sessions.startInput({
      chatId,
      subChatId,
      userMessageId,
      mode,
      prompt: getUserMessageText(parts),
      cwd: '',
      userMessageParts: parts,
    });
    if (!isStarted) throw new CodedError('SESSION_BUSY');
  });
}
