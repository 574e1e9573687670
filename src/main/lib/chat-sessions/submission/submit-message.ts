import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { SubmitMessageInput, SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import { buildMcpAppContextReminder } from '../prompt/turn-reminders.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import { submitWithAnnotationCheck } from './annotation-check.ts';

/** Submits a message that the user sent from a window. */
export async function submitMessage(
  input: SubmitMessageInput,
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>,
): Promise<SubmittedMessage> {
  // A message stored during a data migration could be lost.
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
  return submitWithAnnotationCheck(params, (checked) =>
    sessions.submitPersistentInput(checked, { requestDigest, source: 'desktop' }),
  );
}

/** Returns a digest that identifies a message, regardless of the page or mode that resends it. */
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
