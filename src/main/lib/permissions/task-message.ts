import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import type { Translator } from '#shared/locale/translate.ts';

/** The tool with which an agent writes to another task. The user reads each message before it is sent. */
export const taskMessageToolName = 'nuvikwork_task_send_message';

/** Names the task that will get the message, because the message can make it use its own files and approvals. */
export function describeTaskMessage(
  { chatId, message }: Record<string, unknown>,
  t: Translator,
): ApprovalDescription {
  const name = typeof chatId === 'string' ? getChatRow(chatId)?.name : undefined;
  return {
    title: t('permissions.messageTask', { name: name || t('permissions.untitledTask') }),
    summary: t('permissions.messageTask.summary'),
    subject: String(message),
  };
}
