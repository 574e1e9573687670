import { and, desc, eq, isNotNull, isNull, not, sql, type SQL } from 'drizzle-orm';
import type { ChatRecord, HiddenChat, SubChatRecord } from '#shared/chats/chat-records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { getDatabase } from '../db/database.ts';
import {
  chatIdentityCondition,
  checkChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '../ownership.ts';
import { readChatDirectories } from '../workspaces/chat-directories.ts';
import { isTaskDirectory } from '../workspaces/private-workspaces.ts';
import { nativeChatCondition } from './chat-conditions.ts';
import { parseExt } from './ext.ts';
import { isForkLineage } from './fork-lineage.ts';
import { isIncomplete } from './incomplete-chats.ts';
import { chats, subChats } from './schema.ts';
import { getCurrentSessionNamespace } from './session-namespace.ts';

// Leaves out the legacy `messages` column, which can be large.
const subChatColumns = {
  id: subChats.id,
  chatId: subChats.chatId,
  name: subChats.name,
  mode: subChats.mode,
  modelLevel: subChats.modelLevel,
  messageFeedbacks: subChats.messageFeedbacks,
  updatedAt: subChats.updatedAt,
};

/** Returns a task with its conversations, even from the trash, or null if it does not exist. */
export function getChatWithDetails(chatId: string): ChatRecord | null {
  if (!checkChatIdentityAccess(chatId)) return null;
  const chat = getDatabase().select().from(chats).where(eq(chats.id, chatId)).get()!;
  const directories = readChatDirectories(chatId)!;
  const { worktreePath } = directories;
  const conversations = getDatabase()
    .select(subChatColumns)
    .from(subChats)
    .where(eq(subChats.chatId, chatId))
    .orderBy(desc(subChats.updatedAt), desc(subChats.id))
    .all();
  const { fork } = parseExt(chat.ext);
  return {
    id: chat.id,
    name: chat.name,
    localProjectId: chat.localProjectId,
    ...directories,
    hasPrivateWorkspace: worktreePath === null || isTaskDirectory(worktreePath),
    forkedFrom: isForkLineage(fork)
      ? { chatId: fork.sourceChatId, name: fork.sourceChatName }
      : null,
    createdAt: chat.createdAt,
    updatedAt: chat.updatedAt,
    archivedAt: chat.archivedAt,
    deletedAt: chat.deletedAt,
    subChats: conversations.map(toSubChatRecord),
  };
}

/** Returns a conversation with its task, or null if it does not exist. */
export function getSubChatById(subChatId: string): (SubChatRecord & { chat: ChatRecord }) | null {
  if (!checkSubChatIdentityAccess(subChatId)) return null;
  const byId = eq(subChats.id, subChatId);
  const row = getDatabase().select(subChatColumns).from(subChats).where(byId).get()!;
  return { ...toSubChatRecord(row), chat: getChatWithDetails(row.chatId)! };
}

/** Lists the archived chats, most recently archived first. */
export function listArchivedChats(): HiddenChat[] {
  return listHiddenChats(chats.archivedAt, isNull(chats.deletedAt));
}

export function listDeletedChats(): HiddenChat[] {
  return listHiddenChats(chats.deletedAt, not(isIncomplete()));
}

function listHiddenChats(
  since: typeof chats.archivedAt | typeof chats.deletedAt,
  condition?: SQL,
): HiddenChat[] {
  const { id, name, sessionNamespace } = chats;
  const isInMode = eq(sessionNamespace, getCurrentSessionNamespace());
  return getDatabase()
    .select({ id, name, since: sql<Date>`${since}`.mapWith(since) })
    .from(chats)
    .where(
      and(
        chatIdentityCondition(),
        nativeChatCondition(chats.ext),
        isInMode,
        isNotNull(since),
        condition,
      ),
    )
    .orderBy(desc(since), desc(id))
    .all();
}

function toSubChatRecord(
  row: Pick<typeof subChats.$inferSelect, keyof typeof subChatColumns>,
): SubChatRecord {
  const feedbacks = parseJson(row.messageFeedbacks ?? '');
  return {
    ...row,
    mode: row.mode === 'plan' ? 'plan' : 'agent',
    messageFeedbacks: isRecord(feedbacks) ? (feedbacks as Record<string, string>) : {},
  };
}
