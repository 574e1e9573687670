import { readRecentMessages } from '#main/lib/data/messages/recent-messages.ts';
import { getMessageById, hasUnseenMessages } from '#main/lib/data/messages/message-lookups.ts';
import { updateMessageMetadata } from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { ProfileHooks } from '#main/lib/permissions/hooks/profile-hooks.ts';
import { isRecord } from '#shared/json.ts';
import { isGuestMessage } from '#shared/messages/foreign-messages.ts';
import { getUserMessageText } from '#shared/messages/inline-parts.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { noteUnsubmittedInput, rebuildMessageLimit } from '../replay/empty-replay-history.ts';
import { readForModel } from '../replay/checkpoint-messages.ts';
import {
  type ApprovalDeps,
  approveQuestion,
  isPromptRefusal,
  markPromptBlocked,
  persistPassedPrompt,
} from '../turns/prompt-approval.ts';
import type { LaunchKind } from '../environment/turn-prepare.ts';

const replacedNote =
  'You had answered this earlier, and the user still sees that answer in the conversation:';

interface Deps extends ApprovalDeps {
  checkPrompt: ProfileHooks['checkPrompt'];
}

interface UnseenMessages {
  /** Tells the agent what the messages say. */
  reminders: string[];
  /** Call it once the agent's message is complete, so that no later turn hands them over again. */
  markSeen: () => void;
}

/**
 * Hands over the messages of the conversation that the session's agent has never seen: questions that failed before
 * they were sent, and answers that a failed repetition should have replaced.
 */
export async function handOverUnseenMessages(
  params: TurnInputParams,
  session: { sessionId: string; cwd: string; launchKind?: LaunchKind },
  deps: Deps,
  signal: AbortSignal,
): Promise<UnseenMessages> {
  // This spares nearly every turn the reading of its history.
  if (!hasUnseenMessages(params.subChatId, params.userMessageId)) {
    return { reminders: [], markSeen: () => {} };
  }
  const beforeSequence = getMessageById(params.subChatId, params.userMessageId)?.sequence;
  const range = { subChatId: params.subChatId, beforeSequence, limit: rebuildMessageLimit };
  const { messages } = readRecentMessages(range);
  // What the owner has asked waits for their own next message.
  const isForGuest = isGuestMessage(params.userMessageMetadata);
  const isMeant = ({ metadata }: StoredMessage): boolean => !isForGuest || isGuestMessage(metadata);
  const replaced = messages.filter((each) => each.metadata.isReplaced && isMeant(each));
  // A new session has just been told the stored history.
  const isKnown = replaced.length === 0 || session.launchKind === 'create';
  const reminders = isKnown ? [] : [describeReplaced(replaced)];
  const passed: TurnInputParams[] = [];
  for (const message of messages.filter(isUnsent).filter(isMeant)) {
    const input = toInput(message, params);
    try {
      const { prompt } = await approveQuestion(input, deps, signal);
      const check = { session_id: session.sessionId, cwd: session.cwd, prompt };
      const context = await deps.checkPrompt(check, signal);
      const approved = getMessageById(params.subChatId, message.id) ?? message;
      reminders.push(noteUnsubmittedInput(readForModel(approved)), ...context);
      passed.push(input);
    } catch (error) {
      signal.throwIfAborted();
      // If the check itself has failed, a later turn tries again.
      if (isPromptRefusal(error)) markPromptBlocked(input);
    }
  }
  return {
    reminders,
    markSeen() {
      passed.forEach(persistPassedPrompt);
      for (const { id: messageId, metadata } of replaced) {
        const { isReplaced: _, ...rest } = metadata;
        updateMessageMetadata({ subChatId: params.subChatId, messageId, metadata: rest });
      }
    },
  };
}

/** The messages are the earlier answer and what the user added while it was written. */
function describeReplaced(messages: readonly StoredMessage[]): string {
  const lines = messages.map(
    (message) => `${message.role === 'user' ? 'User' : 'You'}: ${readForModel(message)}`,
  );
  return [replacedNote, ...lines].join('\n');
}

/** The user knows that a question was not sent if it was stopped, and may have stopped it for that reason. */
function isUnsent(
  { role, metadata: { promptApproval } }: StoredMessage,
  index: number,
  messages: readonly StoredMessage[],
): boolean {
  const isPending = isRecord(promptApproval) && promptApproval.pending === true;
  const isStopped = messages[index + 1]?.metadata.taskStatus === 'cancelled';
  return role === 'user' && isPending && !isStopped;
}

function toInput(
  { id, parts }: StoredMessage,
  { chatId, subChatId, cwd, mode }: TurnInputParams,
): TurnInputParams {
  const prompt = getUserMessageText(parts);
  const userMessageParts = parts as UserMessagePart[];
  return { chatId, subChatId, cwd, mode, userMessageId: id, prompt, userMessageParts };
}
