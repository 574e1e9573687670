import { agentExecutionOwner, isCronChat } from '../chats/core/chat-fields.ts';
import type { chats } from '../chats/schema.ts';
import { recordLocalProjectActivity } from './project-records.ts';

type Chat = Pick<
  typeof chats.$inferSelect,
  'localProjectId' | 'chatType' | 'ext' | 'archivedAt' | 'deletedAt'
>;

/**
 * Records that the user moved or renamed an active task of a project. A scheduled run counts only with
 * `includesRuns`, because runs also change while nobody is working in the project.
 */
export function recordTaskProjectActivity(
  chat: Chat,
  time = new Date(),
  includesRuns = false,
): void {
  const { localProjectId, chatType, archivedAt, deletedAt } = chat;
  if (localProjectId === null || chatType !== 'task' || archivedAt || deletedAt) return;
  if (agentExecutionOwner.read(chat) || (isCronChat.read(chat) && !includesRuns)) return;
  recordLocalProjectActivity(localProjectId, time);
}
