import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { SubmitMessageInput, SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import { buildMcpAppContextReminder } from '../prompt/turn-reminders.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';

/** A message that a person sends from a window. */
export async function submitMessage(
  input: SubmitMessageInput,
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>,
): Promise<SubmittedMessage> {
  // Stored in data that is being moved, it could get lost.
  businessAdmission.assertAvailable();
  const { userMessageId = randomUUID(), pageVisitId, mcpAppModelContext, ...message } = input;
  const params: TurnInputParams = {
    ...message,
    userMessageId,
    ...(mcpAppModelContext && {
      runtimeReminders: [buildMcpAppContextReminder(mcpAppModelContext)],
    }),
    callerContext: { source: 'desktop', pageVisitId },
  };
  const requestDigest = durableMessageRequestDigest(params);
  return sessions.submitPersistentInput(params, { requestDigest, source: 'desktop' });
}

/** Equal for the same message, from wherever and in whatever mode it is sent again. */
export function durableMessageRequestDigest(params: TurnInputParams): string {
  const { chatId, subChatId, userMessageId, prompt, userMessageParts } = params;
  const { runtimeReminders, userMessageMetadata } = params;
  return canonicalJsonDigest({
    chatId,
    subChatId,
    userMessageId,
    prompt,
    userMessageParts,
    runtimeReminders,
    userMessageMetadata,
  });
}
