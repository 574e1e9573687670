import { and, desc, eq, isNotNull, isNull, not, sql, type SQL } from 'drizzle-orm';
import type { ChatRecord, HiddenChat, SubChatRecord } from '#shared/chats/chat-records.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { getDatabase } from '../db/database.ts';
import {
  chatIdentityCondition,
  checkChatIdentityAccess,
  checkSubChatIdentityAccess,
} from '../ownership.ts';
import { readChatDirectories } from '../workspaces/chat-directories.ts';
import { isTaskDirectory } from '../workspaces/private-workspaces.ts';
import { parseExt } from './ext.ts';
import { forkLineageSchema } from './fork-lineage.ts';
import { isIncomplete } from './incomplete-chats.ts';
import { chats, subChats } from './schema.ts';

// Without what only older versions kept there, which may be large.
const subChatColumns = {
  id: subChats.id,
  chatId: subChats.chatId,
  name: subChats.name,
  mode: subChats.mode,
  modelLevel: subChats.modelLevel,
  messageFeedbacks: subChats.messageFeedbacks,
  updatedAt: subChats.updatedAt,
};

/** A task with all its conversations, or null when there is none. It may lie in the trash. */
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
  const fork = forkLineageSchema.safeParse(parseExt(chat.ext).fork).data;
  return {
    id: chat.id,
    name: chat.name,
    localProjectId: chat.localProjectId,
    ...directories,
    hasPrivateWorkspace: worktreePath === null || isTaskDirectory(worktreePath),
    forkedFrom: fork ? { chatId: fork.sourceChatId, name: fork.sourceChatName } : null,
    createdAt: chat.createdAt,
    updatedAt: chat.updatedAt,
    archivedAt: chat.archivedAt,
    deletedAt: chat.deletedAt,
    subChats: conversations.map(toSubChatRecord),
  };
}

/** One conversation with its task, or null when there is none. */
export function getSubChatById(subChatId: string): (SubChatRecord & { chat: ChatRecord }) | null {
  if (!checkSubChatIdentityAccess(subChatId)) return null;
  const isIt = eq(subChats.id, subChatId);
  const row = getDatabase().select(subChatColumns).from(subChats).where(isIt).get()!;
  return { ...toSubChatRecord(row), chat: getChatWithDetails(row.chatId)! };
}

/** What the user has put away, the latest first. */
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
  const isInMode = eq(sessionNamespace, AppProfile.sessionNamespace);
  return getDatabase()
    .select({ id, name, since: sql<Date>`${since}`.mapWith(since) })
    .from(chats)
    .where(and(chatIdentityCondition(), isInMode, isNotNull(since), condition))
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
