import { listMessagesBySubChat } from '#main/lib/data/messages/history-pages.ts';
import { getMessageById } from '#main/lib/data/messages/message-lookups.ts';
import type { ReplayTurnInput } from '#shared/chat-session/submit-message.ts';
import { CodedError } from '#shared/errors.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { replayContextSchema } from '../executor/turn-question.ts';
import type { TurnDispatcher } from '../turns/turn-dispatcher.ts';

/** Runs the conversation's last user message again, replacing its answer. */
export function replayTurn(
  { chatId, subChatId, userMessageId, mode }: ReplayTurnInput,
  dispatcher: Pick<TurnDispatcher, 'executeNow' | 'runSubChatSerial'>,
): Promise<void> {
  return dispatcher.runSubChatSerial(subChatId, () => {
    const { messages } = listMessagesBySubChat({ subChatId });
    const question = messages.findLast(({ role }) => role === 'user');
    if (question?.id !== userMessageId) throw new CodedError('TURN_REPLAY_CONFLICT');
    // The list leaves out the content of very large messages.
    const stored = getMessageById(subChatId, userMessageId);
    const parts = stored?.parts as UserMessagePart[];
    const turn = dispatcher.executeNow({
      ...replayContextSchema.safeParse(stored?.metadata.replayContext).data,
      chatId,
      subChatId,
      userMessageId,
      mode,
      prompt: getUserMessageText(parts),
      cwd: '',
      userMessageParts: parts,
      turnInputSource: 'desktop',
      callerContext: { source: 'desktop' },
    });
    if (!turn) throw new CodedError('SESSION_BUSY');
  });
}
