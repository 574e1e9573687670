import * as z from 'zod';
import {
  getAllMessagesBySubChat,
  getMessageById,
} from '#main/lib/data/messages/message-lookups.ts';
import {
  deleteMessageById,
  deleteMessagesAfter,
  updateMessageMetadata,
} from '#main/lib/data/messages/message-writes.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import type { StreamStartUserMessage } from '#shared/chat-session/window-events.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { hasAgentOutput, isSteeredMessage } from '#shared/messages/message.ts';
import type { UserMessagePart } from '#shared/messages/parts.ts';
import { storeUserMessage } from '../turns/store-user-message.ts';
import { requesterOf } from '../turns/turn-policies.ts';
import { pendingPromptApproval } from '../turns/prompt-approval.ts';

export interface Question {
  message: StoredMessage;
  /** True if the message was already in the history. */
  isRepeated: boolean;
  /** The messages of the earlier answer, which the new one replaces once it is complete. */
  replacedIds: readonly string[];
}

const isApplication = (source: unknown): boolean =>
  requesterOf(source as TurnInputSource) === 'application';

/** The fields of an input that its message does not show, but that a replay has to send again. */
export const replayContextSchema = z.object({
  outputDirectory: z.string().optional(),
  userSelectedDirectories: z.array(z.string()).optional(),
  runtimeReminders: z.array(z.string()).optional(),
  /** Set if an application has sent the message. Its rights are not the user's. */
  turnInputSource: z.custom<TurnInputSource>(isApplication).optional().catch(undefined),
  /** Set if another task has sent the message, whose limits then apply. */
  delegation: z.record(z.string(), z.unknown()).optional(),
});

/** Stores the input as a user message that has yet to pass the prompt checks. Call it inside a transaction. */
export function storeQuestion(params: TurnInputParams): Question {
  const { subChatId, userMessageId } = params;
  const known = getMessageById(subChatId, userMessageId);
  if (known) {
    const repeated = { isRepeated: true, replacedIds: prepareRepetition(subChatId, known) };
    if (!params.userMessageMetadata) return { message: known, ...repeated };
    const metadata = { ...known.metadata, ...params.userMessageMetadata };
    updateMessageMetadata({ subChatId, messageId: userMessageId, metadata });
    return { message: { ...known, metadata }, ...repeated };
  }
  const delegation = params.callerContext?.delegation;
  const replayContext = replayContextSchema.parse({ ...params, delegation });
  const isWorthKeeping = Object.values(replayContext).some((value) => !isEmpty(value));
  const message = storeUserMessage(params, {
    ...(isWorthKeeping && { replayContext }),
    promptApproval: pendingPromptApproval,
  });
  return { message, isRepeated: false, replacedIds: [] };
}

function isEmpty(value: string | object | undefined): boolean {
  return value === undefined || Object.keys(value).length === 0;
}

/** Marks an earlier answer that the agent has forgotten, but the user still sees. */
export function markReplaced(subChatId: string, { replacedIds }: Question): void {
  for (const messageId of replacedIds) {
    const { metadata } = getMessageById(subChatId, messageId) ?? {};
    if (!metadata) continue;
    updateMessageMetadata({ subChatId, messageId, metadata: { ...metadata, isReplaced: true } });
  }
}

/**
 * Returns the ids of the messages of the answer that is about to be repeated, and deletes what says nothing, such as a
 * failure. What the user had added to the turn stays in the conversation.
 */
function prepareRepetition(subChatId: string, question: StoredMessage): string[] {
  const { id: sdkMessageUuid, sequence } = question;
  const earlier = getAllMessagesBySubChat(subChatId).filter(
    (message) => message.sequence > sequence,
  );
  if (!earlier.some((message) => hasAgentOutput(message) || isSteeredMessage(message.metadata))) {
    deleteMessagesAfter(subChatId, sequence);
    return [];
  }
  return earlier.flatMap((message) => {
    const { id: messageId, role, metadata } = message;
    if (isSteeredMessage(metadata)) {
      // The agent gets it together with the question.
      updateMessageMetadata({ subChatId, messageId, metadata: { ...metadata, sdkMessageUuid } });
      return [];
    }
    if (role === 'assistant' && !hasAgentOutput(message)) {
      deleteMessageById({ subChatId, messageId });
      return [];
    }
    return messageId;
  });
}

export function toStreamStartUserMessage(message: StoredMessage): StreamStartUserMessage {
  const { id, parts, createdAt, metadata } = message;
  return {
    id,
    role: 'user',
    parts: parts as UserMessagePart[],
    createdAt: createdAt.toISOString(),
    metadata,
  };
}
