import type { ChatRecord, SubChatRecord } from '#shared/chats/chat-records.ts';
import { isTaskDirectory } from '../workspaces/private-workspaces.ts';
import { agentExecutionOwner, channelFields, demoReceiptKey } from './core/chat-fields.ts';
import { ChatFields } from './core/define-chat-field.ts';
import { forkLineage } from './fork-lineage.ts';
import {
  getChatWithDetails,
  getSubChatById,
  parseMessageFeedbacks,
  type SubChatRow,
} from './read-chats.ts';

// Pages receive these records instead of rows, so that `ext` and engine ids stay in the main process.

/** Returns a task with its conversations, even from the trash, or null if it does not exist. */
export function getChatRecord(chatId: string): ChatRecord | null {
  const chat = getChatWithDetails(chatId);
  if (!chat) return null;
  const { worktreePath } = chat;
  const fork = forkLineage.read(chat);
  const channel = new ChatFields(chat.ext).getAll(channelFields);
  const { appId } = agentExecutionOwner.read(chat) ?? {};
  return {
    id: chat.id,
    name: chat.name,
    localProjectId: chat.localProjectId,
    worktreePath,
    outputDirectory: chat.outputDirectory,
    additionalDirectories: chat.additionalDirectories,
    hasPrivateWorkspace: worktreePath === null || isTaskDirectory(worktreePath),
    forkedFrom: fork ? { chatId: fork.sourceChatId, name: fork.sourceChatName } : null,
    channel:
      chat.chatType === 'im' && channel.channelPlatform !== undefined
        ? {
            channelId: channel.channelPlatform,
            isGroup: channel.conversationType === 'group',
            boundToChatId: channel.boundToChatId ?? null,
          }
        : null,
    appId: typeof appId === 'string' ? appId : null,
    ...(demoReceiptKey.read(chat) && { hasReplay: true }),
    createdAt: chat.createdAt,
    updatedAt: chat.updatedAt,
    archivedAt: chat.archivedAt,
    deletedAt: chat.deletedAt,
    subChats: chat.subChats.map(toSubChatRecord),
  };
}

/** Returns a conversation with its task, or null if the identity has no such conversation. */
export function getSubChatRecord(subChatId: string): (SubChatRecord & { chat: ChatRecord }) | null {
  const row = getSubChatById(subChatId);
  return row && { ...toSubChatRecord(row), chat: getChatRecord(row.chatId)! };
}

function toSubChatRecord(row: SubChatRow): SubChatRecord {
  const { id, chatId, name, modelLevel, updatedAt } = row;
  const mode = row.mode === 'plan' ? 'plan' : 'agent';
  const messageFeedbacks = parseMessageFeedbacks(row);
  return { id, chatId, name, mode, modelLevel, messageFeedbacks, updatedAt };
}
