import { randomUUID } from 'node:crypto';
import type { TurnInputParams } from '#main/lib/data/turn-inputs/turn-input.ts';
import { chatWorkspaces } from '#main/lib/data/workspaces/chat-workspaces.ts';
import { businessAdmission } from '#main/lib/system/lifecycle/business-admission.ts';
import type { SubmitMessageInput, SubmittedMessage } from '#shared/chat-session/submit-message.ts';
import { buildMcpAppModelContextReminder } from '../prompt/turn-reminders.ts';
import { restoreArchivedTask } from '../turns/archived-questions.ts';
import type { ChatSessionService } from '../turns/chat-session-service.ts';
import { submitWithOwnUploads, type UploadAdopter } from './adopt-uploads.ts';
import { createComposerCheck, submitWithAnnotationCheck } from './annotation-check.ts';
import { submitDurably } from '../turns/durable-submissions.ts';

/**
 * Submits a message that the user sent from a window. An archived task returns to the task list, where the user looks for the
 * answer.
 */
export async function submitMessage(
  input: SubmitMessageInput,
  sessions: Pick<ChatSessionService, 'submitPersistentInput'>,
  pageId?: string,
  workspaces: UploadAdopter = chatWorkspaces,
): Promise<SubmittedMessage> {
  // A message stored during a data migration could be lost.
  businessAdmission.assertAvailable();
  const params = toTurnInputParams(input);
  const checks = { submitWithSensitiveCheck: createComposerCheck(pageId) };
  const submitted = await submitDurably(params, (requestDigest) =>
    submitWithOwnUploads(params, workspaces, (adopted) =>
      submitWithAnnotationCheck('submit-message', adopted, checks, (checked) =>
        sessions.submitPersistentInput(checked, { requestDigest, source: 'desktop' }),
      ),
    ),
  );
  restoreArchivedTask(params.subChatId);
  return submitted;
}

export function toTurnInputParams(input: SubmitMessageInput): TurnInputParams {
  const { userMessageId = randomUUID(), pageVisitId, mcpAppModelContext, ...message } = input;
  const appReminder = buildMcpAppModelContextReminder(mcpAppModelContext);
  return {
    ...message,
    userMessageId,
    ...(appReminder && { runtimeReminders: [appReminder] }),
    callerContext: { source: 'desktop', pageVisitId },
  };
}
