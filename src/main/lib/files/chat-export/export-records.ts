import { assertLocalIdentityScope, requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { assertChatInCurrentMode } from '#main/lib/data/chats/chat-records.ts';
import { getChatWithDetails } from '#main/lib/data/chats/read-chats.ts';
import { migrateSubChatOnDemand } from '#main/lib/data/messages/legacy-messages.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { getLocalProject } from '#main/lib/data/projects/project-records.ts';
import type { ToolPart } from '#shared/messages/assistant-parts.ts';
import type { ChatExportRequest } from '#shared/files/file-actions.ts';
import { findCalledTool } from './part-text.ts';

/** Returns the task with its project and the requested conversations, oldest first, or null if it does not exist. */
export function getChatExportMetadata({ chatId, subChatId }: ChatExportRequest) {
  const chat = assertExportAccess(chatId);
  if (!chat) return null;
  const project = (chat.localProjectId && getLocalProject(chat.localProjectId)) || null;
  const subChats = chat.subChats
    .filter(({ id }) => subChatId === undefined || id === subChatId)
    .toReversed()
    .toSorted((a, b) => Number(a.createdAt) - Number(b.createdAt));
  return {
    chat,
    project,
    subChats,
    subChatMissing: subChatId !== undefined && subChats.length === 0,
  };
}

/** Returns a whole conversation, also if an older version has stored it. */
export function readConversation(subChatId: string): StoredMessage[] {
  // After an update, most tasks of an older version are still in its format.
  migrateSubChatOnDemand(subChatId);
  return getAllMessagesBySubChat(subChatId);
}

export async function getChatConversationStats(request: ChatExportRequest) {
  const scope = requireChatIdentityScope();
  const subChats = listSubChatsForChatStats(request);
  const messages = subChats.flatMap(({ id }) => readConversation(id));
  const answers = messages.filter(({ role }) => role === 'assistant');
  const tools = answers
    .flatMap(({ parts }) => parts)
    .flatMap((part) =>
      part.type.startsWith('tool-') ? (findCalledTool(part as ToolPart) ?? []) : [],
    );
  const toolUsage = new Map<string, number>();
  for (const name of tools) toolUsage.set(name, (toolUsage.get(name) ?? 0) + 1);
  assertLocalIdentityScope(scope);
  return {
    messageCount: messages.length,
    userMessageCount: messages.filter(({ role }) => role === 'user').length,
    assistantMessageCount: answers.length,
    toolCalls: tools.length,
    toolUsage: Object.fromEntries(toolUsage),
    subChatCount: subChats.length,
  };
}

function listSubChatsForChatStats(request: ChatExportRequest) {
  return getChatExportMetadata(request)?.subChats ?? [];
}

/** Returns the task if it exists. Throws if it belongs to another identity or mode. */
function assertExportAccess(chatId: string) {
  const chat = getChatWithDetails(chatId);
  if (chat) assertChatInCurrentMode(chat);
  return chat;
}
